/*
 * Builds the two kinds of look that a diagnosis may take, one through the AWS client and one
 * through a command line in a repository. Both judge the request first and answer with a refusal,
 * not an exception, when it isn't a read. Only then do they pick the profile and region, or the
 * rewritten line, and hand over to the reader or executor.
 */
import type { Settings } from "../../../common/settings/settings.ts";
import type { AwsReader, DiagnosticProbes } from "../../../common/tools/services.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import { noWorkingFolderText } from "../../core/files/workingFolder.ts";
import { runAwsRead } from "../../core/process/awsRead.ts";
import { execCommand } from "../shell/shellRunner.ts";
import { readingLine } from "./probeLine.ts";
import { isDiagnosticAwsRead } from "./readTests.ts";

export interface DiagnosticProbesOptions {
  /**
   * Called anew for each AWS request, so a profile chosen meanwhile counts from the next one on.
   */
  settings(): Pick<Settings, "awsProfile" | "awsRegion" | "settingsSources">;
  env?: NodeJS.ProcessEnv;
  readAws?: AwsReader;
  exec?: ShellRunner;
}

/** Looks at the user's AWS account and at repositories. It refuses all else, whoever asks. */
export function createDiagnosticProbes({
  settings,
  env = process.env,
  readAws = runAwsRead,
  exec = execCommand,
}: DiagnosticProbesOptions): DiagnosticProbes {
  return {
    async aws(args, { timeoutMs }) {
      if (!isDiagnosticAwsRead(args)) {
        return { ok: false, error: `refused: aws ${args.slice(0, 2).join(" ")} is not a diagnostic read` };
      }
      const { awsProfile, awsRegion, settingsSources } = settings();
      // An empty setting falls through to AWS_PROFILE.
      const profile = awsProfile || env.AWS_PROFILE;
      if (!profile) {
        const error =
          "no AWS profile is selected. Choose one in Settings ▸ Local data ▸ Global, or set AWS_PROFILE.";
        return { ok: false, error };
      }
      // The setting has a value also when nobody chose one.
      const region = (!settingsSources.awsRegion && env.AWS_REGION) || awsRegion;
      // The same test goes along, so the reader can apply it to the arguments too.
      return readAws(args, { profile, region, timeoutMs }, isDiagnosticAwsRead);
    },
    async repo(command, { timeoutMs, cwd = "" }) {
      // A refusal has exit code 1 and no stdout field. runProbe relies on that to tell it from a
      // grep that found nothing, which also exits with 1.
      const refused = (output: string) => ({
        command,
        cwd,
        exitCode: 1,
        timedOut: false,
        aborted: false,
        output: `refused: ${output}`,
      });
      // Without a folder it would run in the home folder.
      if (!cwd) return refused(noWorkingFolderText(""));
      // What runs is the rewritten line that was judged, not the command as given, so the shell
      // has nothing left to expand differently.
      const line = await readingLine(command, cwd);
      return line === null
        ? refused(`\`${command}\` is not a read`)
        : exec({ command: line, cwd }, { timeoutMs, keepStdout: true });
    },
  };
}
