/** Asks the user's AWS account what its command-line client can read. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { errorText, isRecord, parseJson, textOf } from "../../../common/records.ts";
import type { AwsReader } from "../../../common/tools/services.ts";
import { isAwsProfileName, isAwsRegion } from "../settings/settingValues.ts";
import { findOnPath } from "./searchPath.ts";
import { childProcessEnv } from "./shellEnvironment.ts";

const defaultTimeoutMs = 20_000;
const maxOutputBytes = 64 * 1024 * 1024;
const maxErrorLines = 4;
const maxErrorCharacters = 600;

/** Never throws, and runs nothing that `isRead` refuses. */
export const runAwsRead: AwsReader = async (
  args,
  { profile, region, timeoutMs = defaultTimeoutMs },
  isRead,
) => {
  const fail = (error: string) => ({ ok: false as const, error });
  if (!isRead(args)) return fail(`refused: ${args.slice(0, 2).join(" ")} is not a read-only command`);
  if (!isAwsProfileName(profile)) return fail("no valid AWS profile selected");
  if (!isAwsRegion(region)) return fail(`not a region: ${region}`);
  const program = findOnPath("aws");
  if (!program) return fail("The `aws` CLI is not on PATH. Install the AWS CLI to read global data.");
  const own = ["--profile", profile, "--region", region, "--output", "json"];
  try {
    const { stdout } = await promisify(execFile)(program, [...own, ...args], {
      timeout: timeoutMs,
      // It only reads, and what wraps the client may not heed a gentler one.
      killSignal: "SIGKILL",
      maxBuffer: maxOutputBytes,
      // Not by an option: version 1 of the client knows none for it.
      env: childProcessEnv({ overrides: { AWS_PAGER: "" } }),
      windowsHide: true,
    });
    if (!stdout.trim()) return { ok: true };
    const value = parseJson(stdout);
    return value === undefined ? fail("aws answered something that is no JSON") : { ok: true, value };
  } catch (error) {
    if (isRecord(error) && error.killed === true && error.code === null) {
      return fail(`aws gave no answer in ${timeoutMs / 1000} seconds`);
    }
    const printed = isRecord(error) ? textOf(error.stderr).trim() : "";
    const told = printed || errorText(error).trim() || "aws failed";
    return fail(told.split("\n").slice(0, maxErrorLines).join("\n").slice(0, maxErrorCharacters));
  }
};
