/** What marks a command line as destructive. The first match counts. */

/** Only where a program name may stand: at the start of a line, behind a separator or behind `do`. */
const asProgram = ({ source }: RegExp) =>
  new RegExp(String.raw`(?:^|[;&|(]|\bdo\b)[^\S\n]*(?:${source})`, "im");

type Pattern = Pick<RegExp, "test">;

/** "syntax" is tested on what the shell itself would act on, without quoted text. */
export const destructivePatterns: [pattern: Pattern, reason: string, on?: "syntax"][] = [
  [/\b(?:rm|rmdir|unlink|shred|srm)\b/, "deletes files"],
  [asProgram(/(?:del|erase|rd)\b/), "deletes files"],
  [/\b(?:(?:mv|dd|fdisk|diskutil|truncate)\b|mkfs|newfs)/, "overwrites or moves data"],
  [asProgram(/(?:format|diskpart|move|ren|rename|robocopy|xcopy)\b/), "overwrites or moves data"],
  [/(?:^|[^\d&>])>>?(?!>|\s*&)/, "redirects output into a file", "syntax"],
  [/\btee\b/, "writes to a file", "syntax"],
  [/\bgit\s+(?:push|reset|clean|rebase|revert|restore|rm)\b/, "changes git history or the working tree"],
  [
    /\bgit\s+stash\b(?!\s+(?:list|show)\b)/,
    "writes the stash, which every worktree of this repository shares",
  ],
  [/\bgit\s+checkout\s+(?:--|-f|\.)/, "discards changes"],
  [/\bgit\s+branch\s+-[dD]/, "deletes a branch"],
  [/--(?:force|hard)\b/, "uses a force/hard flag"],
  [forceFlagAfter(/\b(?:rm|rmdir|cp|mv|ln|shred|unlink)\s/), "uses a force flag"],
  [
    forceFlagAfter(
      /\bgit\s+(?:push|clean|checkout|switch|branch|tag|rebase|reset|restore|worktree|submodule|stash)\b/,
    ),
    "uses a force flag",
  ],
  [/\b(?:sudo|su|doas)\b/, "runs as another user"],
  [/\b(?:chmod|chown|chgrp|chflags)\b/, "changes permissions or ownership"],
  [/\b(?:launchctl|defaults\s+write|scutil|systemsetup|csrutil|spctl|nvram)\b/, "changes system settings"],
  [
    /\b(?:takeown|icacls|cacls|attrib|reg\s+(?:add|delete|import|restore)|schtasks|sc\s+(?:create|delete|config|start|stop))\b/i,
    "changes system settings",
  ],
  [asProgram(/(?:net|netsh)\s+\w/), "changes system settings"],
  [/\bcrontab\b/, "changes scheduled jobs"],
  [/\b(?:kill|killall|pkill)\b/, "kills processes"],
  [/\b(?:shutdown|reboot|halt|poweroff)\b/, "controls power state"],
  [/\btaskkill\b/i, "kills processes"],
  [
    /\bbrew\s+(?:install|uninstall|upgrade|reinstall|remove|link|unlink|pin)\b/,
    "installs or removes software",
  ],
  [
    /\b(?:npm|pnpm|yarn)\s+(?:install|i|add|remove|rm|uninstall|publish|link|update|up)\b/,
    "installs or publishes packages",
  ],
  [/\bpip3?\s+(?:install|uninstall)\b/, "installs Python packages"],
  [/\b(?:gem|cargo|go)\s+(?:install|publish)\b/, "installs or publishes packages"],
  [/\b(?:apt|apt-get|yum|dnf|pacman|port)\b/, "changes system packages"],
  [/\b(?:winget|choco|chocolatey)\s+(?:install|uninstall|upgrade|remove)\b/i, "installs or removes software"],
  [
    /\b(?:curl|wget|nc|ncat|netcat|telnet|ssh|scp|rsync|ftp|sftp)\b/,
    "sends or fetches data over the network",
  ],
  [/\b(?:certutil|bitsadmin)\b/i, "sends or fetches data over the network"],
  [/\b(?:eval|exec|source)\b/, "executes arbitrary code"],
  [/\b(?:powershell|pwsh|wmic|rundll32|mshta)\b/i, "executes arbitrary code"],
  [/\$\(|`/, "substitutes a command's output", "syntax"],
  [/\|\s*(?:sh|bash|zsh|fish|python\d?|node|ruby|perl)\b/, "pipes into an interpreter"],
  [/\bgh\s+[\w-]+\s+(?:create|delete|merge|close|edit|rename)\b/, "mutates a remote resource"],
  [
    /\bgh\s+[\w-]+\s+(?:comment|review|ready|lock|unlock|reopen|transfer|pin|unpin|sync|fork|clone|develop|archive|unarchive|set|add|remove|update|upload|download|rerun|cancel|approve|revoke|enable|disable|restore|import)\b/,
    "mutates a remote resource",
  ],
  [/\bgh\s+[\w-]+\s+checkout\b/, "changes the working tree"],
  [/\bgh\s+api\b/, "can call any GitHub API method"],
  [/\bgh\s+(?:repo|secret|release)\s/, "mutates repository state"],
];

/**
 * An option word that ends in f, in the same command as a program that it makes ruthless. Two looks at each command
 * and not one pattern, which would read the rest of the line again from every such program.
 */
function forceFlagAfter(program: RegExp): Pattern {
  const isForced = (command: string) => {
    const found = program.exec(command);
    return found !== null && /\s-[A-Za-z]*f\b/.test(command.slice(found.index + found[0].length - 1));
  };
  return { test: (text) => text.split(/[;&|\n]/).some(isForced) };
}
