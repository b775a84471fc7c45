import { secretNamePattern } from "../keys/secretNames.ts";

const secretValues = [
  /(?:^|[-_\s])(?:secret|token|password|passwd|credential)(?:[-_\s]|$)/i,
  /^bearer\s/i,
  /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY/i,
  /^(?:sk|ghp|github_pat|xox[abprs])[-_][\w-]{8}/i,
  /^eyJ[\w-]+\.[\w-]+\.[\w-]+$/i,
];

/** Whether a variable of the environment seems to hold a secret. */
export function isSecretVariable(name: string, value: string): boolean {
  const text = value.trim();
  return text !== "" && (secretNamePattern.test(name) || secretValues.some((secret) => secret.test(text)));
}
