/** Which commands only look, so that an investigation may run them unasked. */
import { readLine } from "../../safety/commands/commandText.ts";

/** What may be asked of AWS: the operations of each service. */
const awsReads: Record<string, string> = {
  sts: "get-caller-identity",
  ecs: "describe-services describe-tasks list-tasks list-services describe-clusters",
  ec2: "describe-instances describe-instance-status describe-security-groups",
  elbv2: "describe-target-health describe-load-balancers describe-target-groups",
  autoscaling: "describe-auto-scaling-groups describe-scaling-activities",
  lambda: "get-function-configuration list-functions",
  rds: "describe-db-instances describe-events",
  eks: "describe-cluster list-clusters",
  logs: "filter-log-events describe-log-groups describe-log-streams",
  cloudwatch: "get-metric-statistics describe-alarms get-metric-data",
  cloudtrail: "lookup-events",
  deploy: "list-deployments get-deployment",
  cloudformation: "describe-stacks describe-stack-events",
  ssm: "describe-instance-information",
};
/** They lead to another account, another place or another program, or change what the answer looks like. */
const bannedAwsOptions = [
  "--endpoint-url",
  "--profile",
  "--region",
  "--ca-bundle",
  "--no-verify-ssl",
  "--plugin-path",
  "--cli-input-json",
  "--cli-input-yaml",
  "--output",
];

/** The arguments of `aws`, beginning with the service. */
export function isDiagnosticAwsRead(args: readonly string[]): boolean {
  const [service = "", operation = ""] = args;
  const operations = Object.hasOwn(awsReads, service) ? awsReads[service]?.split(" ") : undefined;
  return operations?.includes(operation) === true && !args.some((arg) => isBanned(arg) || isFetched(arg));
}

/** The client also takes the beginnings of options. */
function isBanned(arg: string): boolean {
  const [option = ""] = arg.split("=", 1);
  const leads = (longer: string, shorter: string) => longer.startsWith(shorter);
  return (
    option.startsWith("--") &&
    option.length >= 3 &&
    bannedAwsOptions.some((banned) => leads(banned, option) || leads(option, banned))
  );
}

/** The client replaces such a value by what it finds there. */
function isFetched(arg: string): boolean {
  return /(?:^|=)(?:fileb?|https?):\/\//i.test(arg);
}

/** What may be asked of programs: the beginnings of their command lines. */
const repositoryReads: Record<string, string[]> = {
  git: ["log", "show", "diff", "status", "blame", "describe", "rev-parse", "remote -v", "shortlog"],
  gh: ["pr list", "pr view", "pr diff", "pr checks", "run list", "run view", "release list", "release view"],
  kubectl: ["get", "describe", "logs", "top"],
  ...Object.fromEntries(["rg", "grep", "ls", "cat", "head", "tail", "wc", "jq"].map((name) => [name, [""]])),
};

/** A first look at a command line; what its arguments do is looked at again where it would run. */
export function repoProbeAllowed(line: string): boolean {
  const [command, ...others] = readLine(line.trim());
  if (!command || command.separator || others.length > 0) return false;
  // Between quotes these are letters, but for what double ones still have the shell put in.
  if (command.words.some(({ bare, variables }) => /[&<>`$(]/.test(bare) || variables.length > 0))
    return false;
  const [program = "", ...args] = command.words.map(({ value }) => value);
  const reads = Object.hasOwn(repositoryReads, program) ? repositoryReads[program] : undefined;
  const has = (option: string) => args.some((arg) => arg.split("=", 1)[0] === option);
  // What follows would be an operation, and those change remotes.
  if (program === "git" && args[0] === "remote") return args.length === 2 && args[1] === "-v";
  const given = `${args.join(" ")} `;
  return (
    reads?.some((read) => read === "" || given.startsWith(`${read} `)) === true &&
    !(program === "git" && has("--output")) &&
    !has("--pre")
  );
}
