/** Which of a repository's own settings make git start programs, or lead it elsewhere, when it only looks. */
import { lstatSync } from "node:fs";
import path from "node:path";

export interface Setting {
  scope: string;
  key: string;
  value: string;
}

/** What `git config --list -z --show-scope` tells. A key without a value means "true". */
export function settingsIn(listed: string): Setting[] {
  const found = listed.matchAll(/([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g);
  return Array.from(found, ([, scope = "", key = "", value = "true"]) => ({ scope, key, value }));
}

/** As the manual of git names it: `diff.command` for `diff.notebook.command`. */
const plainKey = (key: string) => key.replace(/\..*\./s, ".");

/** Programs that git starts only to show what stands in files. */
export const isForContents = ({ key }: Setting) =>
  /^diff\.(?:external|command|textconv)$/.test(plainKey(key));

/**
 * Sections of git, and keys of the other ones, on which no mere look acts or that are looked at for themselves, whatever
 * stands there. Other tools add keys of their own.
 */
const idle = new Set(
  `advice alias am apply author branch browser bundle checkout clean clone color column commit committer completion
   credential credentialcache credentialstore difftool extensions fetch format fsck gitcvs gitweb grep gui guitool help http
   i18n imap include init instaweb interactive log mailinfo mailmap maintenance man merge mergetool notes pack pager pretty
   protocol pull push rebase receive remote remotes rerere safe sendemail sequence showbranch ssh stash status submodule tag
   tar trace2 trailer transfer uploadarchive uploadpack url user versionsort web worktree
   core.abbrev core.askpass core.autocrlf core.checkstat core.commentchar core.commentstring core.createobject core.editor
   core.eol core.excludesfile core.fsync core.fsyncmethod core.gitproxy core.hookspath core.logallrefupdates core.notesref
   core.pager core.safecrlf core.sharedrepository core.sshcommand core.untrackedcache core.whitespace core.worktree
   diff.algorithm diff.colormoved diff.colormovedws diff.dirstat diff.funcname diff.guitool diff.ignoresubmodules
   diff.renames diff.submodule diff.tool diff.wordregex diff.wserrorhighlight diff.xfuncname filter.smudge gpg.format
   gc.logexpiry gc.packrefs gc.pruneexpire gc.reflogexpire gc.reflogexpireunreachable gc.repackfilter gc.repackfilterto
   gc.rerereresolved gc.rerereunresolved gc.worktreepruneexpire`.split(/\s+/),
);

/** Filters that people install for themselves, with nothing in their arguments that a shell would act on. */
const knownFilter =
  /^(?:git-lfs (?:clean|filter-process)|"?git-crypt"? (?:clean|diff))(?: [\w=-]+)*(?: %f)?$/;
/** A file of the repository's own that is meant for this. Git tells the lines that it can't read, such as those of an `.env`. */
const ownFile = /^[\w.-]*(?:attributes|blame|ignore|revs)[\w.-]*$/i;
/** Without "yes", which is a program that never ends. */
const switchOrNumber = /^(?:true|false|no|on|off|[-+]?\d+[kmg]?)?$/i;
const hooksOfLooks = /^hook\..*\.event\n(?:post-index-change|reference-transaction|pre-auto-gc)$/s;

/** Whether a repository's own setting may make git do more at a mere look. */
export function isStrange(
  { key, value }: Setting,
  /** `manual` is what the installed git says of the settings that it reads; null when it doesn't. */
  { settings, manual, top }: { settings: readonly Setting[]; manual: string | null; top: string },
): boolean {
  const [section = ""] = key.split(".", 1);
  // It begins to hold when the branch changes.
  if (section === "includeif") return value !== "";
  // Branches and tags that lie elsewhere.
  if (key === "extensions.refstorage") return value.includes(":");
  if (switchOrNumber.test(value) || idle.has(section) || idle.has(plainKey(key))) return false;
  const isRead =
    manual?.toLowerCase().includes(`\n${section}.`) !== false || key.startsWith("lfs.extension.");
  const isUsers = settings.some(
    (other) => other.scope === "global" && other.key === key && other.value === value,
  );
  if (!isRead || isUsers) return false;
  if (section === "hook") return settings.some((other) => hooksOfLooks.test(`${other.key}\n${other.value}`));
  if (key === "blame.ignorerevsfile" || key === "core.attributesfile") {
    const found = lstatSync(path.join(top, value), { throwIfNoEntry: false });
    return !ownFile.test(value) || found?.isSymbolicLink() === true;
  }
  return !/\.(?:clean|process|textconv)$/.test(key) || !knownFilter.test(value);
}

/** What leads a question to another machine elsewhere, but for these values. Whoever stands in between reads the login. */
const remotePrograms: readonly (readonly [key: RegExp, harmless: RegExp])[] = [
  [/^core\.sshcommand$/, /^ssh(?: -i [\w./~-]+| -o IdentitiesOnly=yes)*$/],
  [/^core\.(?:gitproxy|askpass)$/, /^$/],
  // Git asks itself for a helper that isn't there: `git remote-x` for an address like "x::y".
  [/^alias\.(?:remote|credential)-/, /^$/],
  // What it lacks is fetched from a remote by name, which may be an option: "--upload-pack=…".
  [/^extensions\.partialclone$/, /^[^-]/],
  [/^remote\.-/, /(?!)/],
  [/^credential\.(?:.*\.)?helper$/s, /^[\w-]*$/],
  // Without it, an address can ask some helpers for the login of another machine.
  [/^credential\.(?:.*\.)?protectprotocol$/s, /^true$/i],
  [/^remote\..*\.(?:uploadpack|vcs|proxy)$/s, /^$/],
  [/^protocol\.(?:.*\.)?allow$/s, /^never$/],
  [/^http\.(?:.*\.)?(?:proxy|curloptresolve|savecookies)$/s, /^$/],
  // The other machine would get a ticket with which it can sign in everywhere as the user.
  [/^http\.(?:.*\.)?delegation$/s, /^(?:none|policy)?$/i],
];

export function leadsElsewhere({ key, value }: Setting): boolean {
  return remotePrograms.some(([name, harmless]) => name.test(key) && !harmless.test(value));
}

export function concernAbout(setting: Setting | undefined): string {
  return setting ? `its own setting "${setting.key}" may start a program or lead elsewhere` : "";
}

/** With the way to end the question, unless that would start something else in each folder. */
export function strangeness(setting: Setting | undefined): string {
  const { key = "", value = "" } = setting ?? {};
  const isSame =
    [key, value].every((text) => /^[ -&(-~]{1,200}$/.test(text)) && !/(?<![\w./-])[\w.-]+\//.test(value);
  const hint = `. If you trust it in all repositories, this ends the question: git config --global '${key}' '${value}'`;
  return concernAbout(setting) + (isSame && !/^includeif|file$/.test(key) ? hint : "");
}
