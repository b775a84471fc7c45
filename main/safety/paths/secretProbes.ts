/** Looks into files whose names only suggest a secret. */
import { closeSync, constants, fstatSync, openSync, readSync } from "node:fs";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { isNetworkPath } from "../../core/files/paths.ts";
import type { PathSensitivity } from "./pathSensitivity.ts";

export type ReadProbe = (path: string) => { text: string; eof: boolean };

const maxBytes = 4_194_304;

/** The whole of a small file, byte for byte; nothing of a larger one. */
export const readProbeFile: ReadProbe = (path) => {
  if (isNetworkPath(path)) throw new Error(`not on this machine: ${path}`);
  // A named pipe would otherwise wait for a writer, and the whole program with it.
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stat = fstatSync(file);
    if (!stat.isFile()) throw new Error(`not a regular file: ${path}`);
    if (stat.size > maxBytes) return { text: "", eof: false };
    const bytes = Buffer.allocUnsafe(stat.size);
    const read = readSync(file, bytes, 0, stat.size, 0);
    return { text: bytes.toString("latin1", 0, read), eof: read === stat.size };
  } finally {
    closeSync(file);
  }
};

const privateKeyHeader = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/;
const publicHeader =
  /-----BEGIN (?:CERTIFICATE|TRUSTED CERTIFICATE|(?:[A-Z0-9]+ )?PUBLIC KEY|(?:NEW )?CERTIFICATE REQUEST|X509 CRL|DH PARAMETERS|PGP PUBLIC KEY BLOCK)-----/;

const privateKey: PathSensitivity = { tier: "danger", reason: "This file holds a private key." };
const maybePrivateKey: PathSensitivity = {
  tier: "prompt",
  reason: "This file may hold private key material.",
};
const secretsFile: PathSensitivity = { tier: "danger", reason: "This file holds a secrets file." };

export function probeKeyFile(path: string, read: ReadProbe): PathSensitivity | null {
  const content = attempt(read, path);
  if (!content) {
    const name = path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
    return /(?:^|[._-])(?:private|priv|secret)/i.test(name) ? privateKey : maybePrivateKey;
  }
  if (privateKeyHeader.test(content.text)) return privateKey;
  return content.eof && publicHeader.test(content.text) ? null : maybePrivateKey;
}

/** The settings of a repository often hold the password with which it was cloned. */
export function probeRepositoryFile(path: string, read: ReadProbe): PathSensitivity | null {
  const content = attempt(read, path);
  return content?.eof && !holdsSecret(content.text)
    ? null
    : { tier: "danger", reason: "This file holds the password of a remote repository." };
}

/** Whether there is a secret in a text. An e-mail address isn't one, a login in a URL is. */
export function holdsSecret(text: string): boolean {
  const isLogin = /:\/\/[^/\s:@]*:[^/\s@]+@/.test(text);
  return isLogin || redactSecrets(text).redactions.some(({ label }) => label !== "email");
}

/** A file of placeholders is no secret. */
export function probeSecretsFile(path: string, read: ReadProbe): PathSensitivity | null {
  const content = attempt(read, path);
  if (!content?.eof || liveCredentials.some((form) => form.test(content.text))) return secretsFile;
  return placeholderSecretsOnly(content.text) ? null : secretsFile;
}

const liveCredentials = [
  privateKeyHeader,
  // What follows the run of letters is looked at once for each run, whatever stands in it.
  /(?<![\w-])(?=[\w-]+\.[\w-]{8,}\.)[\w-]*?\beyJ[\w-]{8}/,
  /\b[scp]k-[\w-]{16,}\b/,
  /\bgh[pousr]_[A-Za-z0-9]{20,}/,
  /\bAKIA[A-Z0-9]{16}/,
  /\bxox[bapsr]-[A-Za-z0-9-]{10,}/,
  /\bAIza[\w-]{20,}/,
];

const assignment =
  /(?:^|[,{[])[^\S\n]*["']?([\w.$-]+)["']?[^\S\n]*[:=][^\S\n]*("[^"\n]*"|'[^'\n]*'|[^\s,}\]#]*)/gm;
const sensitiveKey =
  /SECRET|TOKEN|PASSWORD|PASSWD|API[_-]?KEY|PRIVATE[_-]?KEY|ACCESS[_-]?KEY|CREDENTIAL|AUTH|SIGNING|[_.-]KEY$|^KEY$/i;
const noValue = /^(?:|null|nil|none|true|false|[{[]|-?\d+(?:\.\d+)?)$/i;
const placeholder =
  /<[^<>\n]{0,40}>|\$\{[^{}\n]{0,40}\}|(?:change|replace)[ _-]?(?:me|this)|change[ _-]?with|insert[ _-]?your|your[a-z]{0,12}[ _-]?(?:[a-z]{0,12}[ _-]?)?(?:secret|key|token|password)|placeholder|x{5,}|todo/i;

/** Whether there are secret values and none is real. */
export function placeholderSecretsOnly(text: string): boolean {
  let seen = false;
  for (const [, key = "", raw = ""] of text.matchAll(assignment)) {
    const value = raw.replace(/^(["'])(.*)\1$/, "$2").trim();
    if (!sensitiveKey.test(key) || noValue.test(value)) continue;
    if (!placeholder.test(value)) return false;
    seen = true;
  }
  return seen;
}

function attempt(read: ReadProbe, path: string): ReturnType<ReadProbe> | null {
  try {
    return read(path);
  } catch {
    return null;
  }
}
