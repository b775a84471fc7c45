/** Decides whether a command line may run unattended, and tells people why it asks when it doesn't. */
import { quoteText } from "../../../common/text/text.ts";
import {
  effectFolderRule,
  effectGrants,
  grantedEffect,
  grantsIn,
  harmlessFolderRule,
  rulesFor,
  standingRulesOnLine,
  validRuleKey,
} from "./allowlistRules.ts";
import {
  type CommandEffect,
  consentedDisclosures,
  contentPrinter,
  type Disclosure,
  dangerOf,
  effectAllowed,
  harmlessEffect,
  isSuspendedKey,
  type ReadConsent,
  startsNothing,
} from "./commandClassification.ts";
import { type Doubt, doubtOf } from "./commandDoubts.ts";
import { type PlacedCommand, placedSubcommands, startFolder } from "./commandPlaces.ts";
import { commandText, hasOddBlanks, unbalancedQuotes } from "./commandText.ts";
import { isGit, type Repositories, repositoryFolders } from "./folderSettings.ts";
import * as texts from "./gateTexts.ts";
import { namesPlaceOutside, operandsArePlaces } from "./namedPlaces.ts";

export interface CommandGateVerdict {
  decision: "auto" | "ask";
  danger: boolean;
  /** No standing rule can be offered for the line. */
  uncuratable?: true;
  effect?: CommandEffect;
  discloses?: Disclosure[];
  reason: string;
}

export interface GateOptions {
  allowlist?: readonly string[];
  cwd?: string;
  consent?: Partial<ReadConsent> | null;
  platform?: NodeJS.Platform;
  /** What git said about `gatedRepositories` of the line. What it wasn't asked about is doubtful. */
  repositories?: Repositories;
}

/** Longer lines are not looked through but asked about. Nobody writes them by hand, and Windows takes none. */
const maxLineCharacters = 32_768;

const commandsOf = (line: string, cwd: string) =>
  line.length > maxLineCharacters ? [] : placedSubcommands(line, cwd);

/** The folders whose repositories git must be asked about before the line is judged. */
export function gatedRepositories(command: unknown, cwd: string): string[] {
  return repositoryFolders(commandsOf(commandText(command), cwd));
}

export function gateCommand(command: unknown, options: GateOptions = {}): CommandGateVerdict {
  const line = commandText(command);
  const { cwd = "", allowlist = [] } = options;
  const commands = commandsOf(line, cwd);
  const destructive = dangerOf(line, commands);
  if (destructive !== null) return ask(`This command ${destructive}.`, { danger: true });
  const unread = unreadReason(line);
  if (unread) return ask(unread, { uncuratable: true });

  const judged = judge(commands, options);
  const printer = judged.map(({ command }) => contentPrinter(command.key)).find(Boolean);
  if (printer && !judged.every(({ passes }) => passes)) {
    return ask(texts.printerReason(printer, standingRulesOnLine(line, { allowlist, cwd })), {
      uncuratable: true,
    });
  }
  const unsettled = judged.find(({ settled }) => !settled);
  if (judged.length > 0 && !unsettled) {
    return { decision: "auto", danger: false, reason: "On the safe-command allowlist." };
  }
  const grantedIn = (folder: string) => grantedEffect(allowlist, folder);
  // The folder whose grant is missing, which a `cd` may have led to.
  const place =
    unsettled?.command.folders.find((folder) => !effectAllowed(grantedIn(folder), unsettled.effect.effect)) ??
    cwd;
  return explain(unsettled, {
    canOffer: rulesFor(judged).length > 0,
    cwd: place,
    granted: grantedIn(place),
  });
}

/** What "Always allow" would add for a line; empty when it can't be offered. */
export function alwaysAllowRules(
  line: string,
  options: Pick<GateOptions, "cwd" | "repositories"> = {},
): string[] {
  const commands = commandsOf(line, options.cwd ?? "");
  const isJudged = !unreadReason(line) && dangerOf(line, commands) === null;
  return isJudged ? rulesFor(judge(commands, options)) : [];
}

/** Why a line can't be read at all, or empty. */
function unreadReason(line: string): string {
  if (unbalancedQuotes(line)) {
    return "This command's quoting never closes, so Mivo cannot tell which commands it runs — and a shell would reject it with a syntax error anyway. Fix the quoting and it can be judged normally.";
  }
  if (line.length > maxLineCharacters) {
    return "This command line is too long for Mivo to vouch for everything in it. This asks each time.";
  }
  return hasOddBlanks(line)
    ? "This command holds a blank that is neither a space nor a tab nor a line break. A shell takes it for a letter, so the command isn't what it looks like. This asks each time."
    : "";
}

type Judged = ReturnType<typeof judge>[number];

/** Each sub-command with all that is asked of it, looked up once. */
function judge(
  commands: readonly PlacedCommand[],
  { allowlist = [], cwd, consent, platform = process.platform, repositories = new Map() }: GateOptions,
) {
  const rules = new Set(allowlist.map((rule) => rule.trim()));
  const holds = (rule: string) => rules.has(rule) && validRuleKey(rule);
  const grants = effectGrants(allowlist);
  const granted = grantedEffect(allowlist, cwd);
  const consented = consentedDisclosures(consent);
  let wasRuled = false;
  /** Where the user lets the line do more than to look. Hooks may run on such a line, also those of what it looks at. */
  const trusted = commands
    .filter((command) => !startsNothing(command))
    .flatMap((command) => command.folders.map((folder) => startFolder(command, folder)));
  const strays = (command: PlacedCommand) =>
    trusted.length > 0 &&
    isGit(command) &&
    startsNothing(command) &&
    command.folders.some((cwd) => namesPlaceOutside(command, { cwd, folders: trusted, runsFiles: true }));

  /** What a grant allows in its folder, it doesn't allow elsewhere, wherever a `cd` may have led. */
  function isGranted(command: PlacedCommand, wanted: CommandEffect): boolean {
    const { folders, behindLinks } = command;
    const runsFiles = wanted === "build";
    if (wanted === "" || wanted === "read") return wanted === "read";
    if (behindLinks && !runsFiles && operandsArePlaces(command)) return false;
    return folders.every((cwd) => {
      const enough = grantsIn(grants, cwd).filter(({ effect }) => effectAllowed(effect, wanted));
      const places = { cwd, folders: enough.map(({ folder }) => folder), runsFiles };
      return enough.length > 0 && !namesPlaceOutside(command, places);
    });
  }

  return commands.map((command) => {
    const { key, covers, folders, isFed } = command;
    // The whole line was found free of destructive commands before.
    const effect = harmlessEffect(command);
    const undisclosed = effect.discloses.find((kind) => !consented.includes(kind));
    /** The effect is granted where the line begins, and consented to. */
    const passes = !undisclosed && effect.effect !== "" && effectAllowed(granted, effect.effect);
    const doubt =
      doubtOf(command, effect, { repositories, platform }) ?? (strays(command) ? strayDoubt : null);
    const hasRule = key !== "" && holds(key);
    /** A rule of the user's describes it. */
    const ruled =
      doubt?.isRulable !== false &&
      ((!doubt && hasRule && covers) ||
        (rules.size > 0 && folders.every((folder) => holds(harmlessFolderRule(command, folder)))));
    // A rule says nothing of what is piped into the command, which may be all that it acts on.
    const settled =
      (!doubt && !undisclosed && !isSuspendedKey(key) && isGranted(command, effect.effect)) ||
      (ruled && (!isFed || wasRuled));
    wasRuled = ruled;
    // A rule may name the key and not describe the command.
    return { command, effect, undisclosed, passes, doubt, ruled, settled, ignoredRule: hasRule && !settled };
  });
}

const strayDoubt: Doubt = {
  reason:
    "This looks at another repository on a line that does more than look, so that repository may run programs of its own. On a line by itself it may not.",
  isRulable: false,
};

/** Why the first unsettled sub-command needs somebody's word. */
function explain(
  unsettled: Judged | undefined,
  { canOffer, cwd, granted }: { canOffer: boolean; cwd: string; granted: CommandEffect },
): CommandGateVerdict {
  const unlessOffered = canOffer ? {} : ({ uncuratable: true } as const);
  const rest = canOffer ? texts.addsExactLine : texts.asksEachTime;
  if (unsettled?.ruled) {
    return ask(
      `Your rule for ${quoteText(unsettled.command.text)} does not settle this: what is piped into it may be all that it acts on. ${rest}`,
      unlessOffered,
    );
  }
  if (!unsettled?.command.key) {
    const reason = texts.blockerReason(unsettled?.command.blocker);
    return ask(canOffer ? `${texts.withoutAsksEachTime(reason)} ${texts.addsExactLine}` : reason);
  }
  const { command, effect: record, undisclosed, doubt, ignoredRule } = unsettled;
  const { key, covers } = command;
  const { effect } = record;
  const isWorktree = key.endsWith(" (worktree)");
  const unapproved = `${quoteText(key)} is not approved for unattended use yet.`;

  if (doubt?.reason) return ask(`${doubt.reason} ${rest}`, unlessOffered);
  if (!doubt && isSuspendedKey(key)) return ask(unapproved);
  if (!doubt && !ignoredRule && !isWorktree && effect !== "") {
    if (undisclosed) return ask(texts.undisclosedReason(undisclosed), { ...record, ...unlessOffered });
    if (!effectAllowed(granted, effect)) {
      const grant = effectFolderRule(effect, cwd);
      return ask(texts.ungrantedReason(effect, grant, canOffer), { ...record, ...(!grant && unlessOffered) });
    }
  }
  if (doubt || !covers) {
    // No grant settles a command that does more than its key says.
    const hint = doubt ? "" : texts.effectRuleHint(record, granted, cwd);
    return ask(texts.uncoveredReason(key, { ignoredRule, canOffer }) + hint, unlessOffered);
  }
  if (!validRuleKey(key)) return ask(texts.askEachTime(key, canOffer));
  return ask(isWorktree && canOffer ? texts.worktreeReason(key) : unapproved);
}

function ask(reason: string, more: Partial<CommandGateVerdict> = {}): CommandGateVerdict {
  return { decision: "ask", danger: false, ...more, reason };
}
