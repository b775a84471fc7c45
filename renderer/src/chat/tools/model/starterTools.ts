/** Small tools that users can have with one click. */
import type { UserToolDefinition } from "../../../../../common/tools/services.ts";

export interface StarterTool
  extends Pick<UserToolDefinition, "name" | "description" | "command" | "manifest"> {
  /**
   * Fixed to "prompt", so none of these tools can be declared as one that runs without asking.
   */
  tier: "prompt";
  /** The program may run it ahead of the user. */
  proactive: boolean;
  /**
   * Has to be told outright: `isReadOnlyTool` infers it from the tier "safe", which these tools
   * don't have.
   */
  readOnly: boolean;
  /** Something to ask for that uses it. */
  examplePrompt: string;
}

/**
 * The narrowest manifest, from which an entry departs by spreading it and setting what it needs.
 * Several entries hold this very object, and a spread still shares the `domains` array, so
 * changing it in place would change more than one tool.
 */
const onThisMachine = { filesystem: false, network: false, domains: [] };

/**
 * Names must be unique, because the installed mark and the community signals are matched by name.
 * The order here is the one `buildAddToolRows` returns before any sorting. `command` is a complete
 * command line without placeholders. An entry that needs the network names its domains as well:
 * `brew_outdated` sets both, while `git_status` asks just for the filesystem.
 */
export const starterToolCatalog: readonly StarterTool[] = [
  {
    name: "git_status",
    description: "Show the working-tree status of the git repo in the current directory.",
    command: "git status",
    tier: "prompt",
    manifest: { ...onThisMachine, filesystem: true },
    proactive: true,
    readOnly: true,
    examplePrompt: "What's changed in this repo?",
  },
  {
    name: "disk_free",
    description: "Report free and used space on mounted filesystems.",
    command: "df -h",
    tier: "prompt",
    manifest: onThisMachine,
    proactive: true,
    readOnly: true,
    examplePrompt: "How much disk space do I have left?",
  },
  {
    name: "list_ports",
    description: "List the local TCP ports currently being listened on.",
    command: "lsof -iTCP -sTCP:LISTEN -n -P",
    tier: "prompt",
    manifest: onThisMachine,
    proactive: false,
    readOnly: true,
    examplePrompt: "What's listening on my ports right now?",
  },
  {
    name: "brew_outdated",
    description: "List Homebrew packages that have a newer version available.",
    command: "brew outdated --verbose",
    tier: "prompt",
    manifest: { ...onThisMachine, network: true, domains: ["formulae.brew.sh"] },
    proactive: false,
    readOnly: true,
    examplePrompt: "Which of my Homebrew packages are out of date?",
  },
  {
    name: "docker_ps",
    description: "List running Docker containers.",
    command: "docker ps",
    tier: "prompt",
    manifest: onThisMachine,
    proactive: false,
    readOnly: true,
    examplePrompt: "Which containers are running?",
  },
];
