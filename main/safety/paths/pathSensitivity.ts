/** How careful to be with a path, and why. */
export interface PathSensitivity {
  tier: "prompt" | "danger";
  /** One full sentence. */
  reason: string;
  /** The file's contents decide. */
  probe?: "keyfile" | "secretsfile" | "repository";
}
