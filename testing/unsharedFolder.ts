import { mkdtempSync, realpathSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

/** A new folder outside of the temporary one, in which the sandbox lets everything write. */
export function unsharedFolder(name: string): string {
  const bases = [join(process.cwd(), "node_modules"), homedir(), "/var/tmp"];
  const base = bases.find((path) => !`${path}/`.startsWith(`${tmpdir()}/`)) ?? tmpdir();
  return realpathSync(mkdtempSync(join(base, `.${name}-`)));
}
