/** Decides whether a command line may run unattended, and tells people why it asks when it doesn't. */
import { quoteText } from "../../../common/text/text.ts";
import {
  alwaysAllowRules,
  effectFolderRule,
  folderGrants,
  folderRule,
  grantedEffect,
  mostLineCharacters,
  standingRulesOnLine,
  validRuleKey,
} from "./allowlistRules.ts";
import {
  type CommandEffect,
  consentedDisclosures,
  contentPrinter,
  type Disclosure,
  destructiveReason,
  type EffectRecord,
  effectAllowed,
  harmlessEffect,
  type ReadConsent,
  safeCommandKeys,
} from "./commandClassification.ts";
import { isDoubtful } from "./commandDoubts.ts";
import { type CommandReading, readCommandKey } from "./commandKeys.ts";
import { type PlacedCommand, placedSubcommands } from "./commandPlaces.ts";
import { commandText, hasOddBlanks, unbalancedQuotes } from "./commandText.ts";
import {
  addsExactLine,
  askEachTime,
  blockerReason,
  contentReadsSettingNote,
  effectRuleHint,
  gitHistoryNote,
  undisclosedReason,
  ungrantedReason,
  withoutAsksEachTime,
  worktreeReason,
} from "./gateTexts.ts";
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
}

/** A sub-command with all that the gate asks of it, looked up once. */
interface Judged extends PlacedCommand {
  reading: CommandReading;
  effect: EffectRecord;
  /** Does more than its key says, so only a rule for exactly this line can settle it. */
  doubtful: boolean;
  /** A rule of the user's describes it. */
  ruled: boolean;
  settled: boolean;
  /** A rule of the user's that names the key but doesn't describe the command. */
  ignoredRule: string;
}

export function gateCommand(command: unknown, options: GateOptions = {}): CommandGateVerdict {
  const line = commandText(command);
  const { allowlist = [], cwd = "", consent, platform } = options;
  const destructive = destructiveReason(line);
  if (destructive !== null) return { decision: "ask", danger: true, reason: `This command ${destructive}.` };
  if (unbalancedQuotes(line)) {
    return uncuratable(
      "This command's quoting never closes, so Mivo cannot tell which commands it runs — and a shell would reject it with a syntax error anyway. Fix the quoting and it can be judged normally.",
    );
  }
  if (line.length > mostLineCharacters) {
    return uncuratable(
      "This command line is too long for Mivo to vouch for everything in it. This asks each time.",
    );
  }
  if (hasOddBlanks(line)) {
    return uncuratable(
      "This command holds a blank that is neither a space nor a tab nor a line break. A shell takes it for a letter, so the command isn't what it looks like. This asks each time.",
    );
  }

  const rules = new Set(allowlist.map((rule) => String(rule).trim()).filter(validRuleKey));
  const judge = createJudge({ rules, cwd, consent, platform });
  const subcommands: Judged[] = [];
  for (const placed of placedSubcommands(line, cwd)) {
    subcommands.push(judge.look(placed, subcommands.at(-1)));
  }
  const [printer] = subcommands.map(({ reading }) => contentPrinter(reading.key)).filter(Boolean);
  if (printer && !subcommands.every(({ effect }) => judge.passes(effect))) {
    const standing = standingRulesOnLine(line, { allowlist: rules, cwd }).map((rule) => quoteText(rule));
    const still =
      standing.length > 0
        ? ` Your rule ${standing.join(" and ")} still stands and still runs on its own; it is not consulted for THIS command line, because the line also runs ${quoteText(printer)}.`
        : "";
    return uncuratable(
      `${quoteText(printer)} prints file contents, and which files it opens is decided by the shell, not by this command's text. It cannot be added to the always-allow list, because one rule would also cover the forms that print whole files.${still} ${contentReadsSettingNote} ${gitHistoryNote(printer)}`,
    );
  }
  if (subcommands.length > 0 && subcommands.every(({ settled }) => settled)) {
    return { decision: "auto", danger: false, reason: "On the safe-command allowlist." };
  }
  const unsettled = subcommands.find(({ settled }) => !settled);
  const offered = alwaysAllowRules(line, { cwd });
  const grantedIn = (folder: string) => grantedEffect([...rules], folder);
  // The folder whose grant is missing, which a `cd` may have led to.
  const place =
    unsettled?.folders.find((folder) => !effectAllowed(grantedIn(folder), unsettled.effect.effect)) ?? cwd;
  return explain(unsettled, { offered, cwd: place, judge, granted: grantedIn(place) });
}

type Judge = ReturnType<typeof createJudge>;

function createJudge({
  rules,
  cwd,
  consent,
  platform,
}: GateOptions & { rules: ReadonlySet<string>; cwd: string }) {
  const consented = consentedDisclosures(consent);
  const granted = grantedEffect([...rules], cwd);
  const grants = new Map<string, ReturnType<typeof folderGrants>>();
  const safe = safeCommandKeys();
  const undisclosed = ({ discloses }: EffectRecord) =>
    discloses.find((kind) => !consented.includes(kind)) ?? null;
  const passes = (record: EffectRecord) =>
    record.effect !== "" && effectAllowed(granted, record.effect) && undisclosed(record) === null;

  function grantsIn(folder: string) {
    const found = grants.get(folder) ?? folderGrants([...rules], folder);
    grants.set(folder, found);
    return found;
  }

  /** What a grant allows in its folder, it doesn't allow elsewhere, wherever a `cd` may have led. */
  function isGranted(placed: PlacedCommand, reading: CommandReading, record: EffectRecord): boolean {
    const { text, folders, behindLinks } = placed;
    const runsFiles = record.effect === "build";
    const isGrantedIn = (cwd: string) => {
      const enough = grantsIn(cwd).filter(({ effect }) => effectAllowed(effect, record.effect));
      const places = { cwd, folders: enough.map(({ folder }) => folder), runsFiles };
      return enough.length > 0 && !namesPlaceOutside(text, reading, places);
    };
    if (record.effect === "" || undisclosed(record)) return false;
    if (record.effect === "read") return true;
    return !(behindLinks && !runsFiles && operandsArePlaces(reading)) && folders.every(isGrantedIn);
  }

  function look(placed: PlacedCommand, previous: Judged | undefined): Judged {
    const { text, folders, isFed } = placed;
    const reading = readCommandKey(text);
    const { key, covers } = reading;
    // The whole line was found free of destructive commands before.
    const effect = harmlessEffect(text, reading);
    const doubtful = isDoubtful(text, reading, platform, folders);
    const hasRule = key !== "" && rules.has(key);
    const isKnown = (safe.has(key) && undisclosed(effect) === null) || isGranted(placed, reading, effect);
    const ruled =
      (!doubtful && hasRule && covers) || folders.every((folder) => rules.has(folderRule(text, folder)));
    // A rule says nothing of what is piped into the command, which may be all that it acts on.
    const isRuledWithInput = ruled && (!isFed || previous?.ruled === true);
    const settled = (!doubtful && isKnown) || isRuledWithInput;
    return {
      ...placed,
      reading,
      effect,
      doubtful,
      ruled,
      settled,
      ignoredRule: hasRule && !settled ? key : "",
    };
  }
  return { look, passes, undisclosed };
}

interface Context {
  offered: string[];
  cwd: string;
  judge: Judge;
  granted: CommandEffect;
}

/** Why the first unsettled sub-command needs somebody's word. */
function explain(
  unsettled: Judged | undefined,
  { offered, cwd, judge, granted }: Context,
): CommandGateVerdict {
  const canOffer = offered.length > 0;
  const ask = (reason: string, more: Partial<CommandGateVerdict> = {}): CommandGateVerdict => ({
    decision: "ask",
    danger: false,
    ...more,
    reason,
  });
  const unlessOffered = canOffer ? {} : ({ uncuratable: true } as const);
  if (unsettled?.ruled) {
    const rest = canOffer ? addsExactLine : "This asks each time.";
    return ask(
      `Your rule for ${quoteText(unsettled.text)} does not settle this: what is piped into it may be all that it acts on. ${rest}`,
      unlessOffered,
    );
  }
  if (!unsettled?.reading.key) {
    const reason = blockerReason(unsettled?.reading.blocker);
    return ask(canOffer ? `${withoutAsksEachTime(reason)} ${addsExactLine}` : reason);
  }
  const { reading, effect: record, doubtful, ignoredRule } = unsettled;
  const { key } = reading;
  const { effect, discloses } = record;
  const isWorktree = key.endsWith(" (worktree)");

  if (!doubtful && !ignoredRule && !isWorktree && effect !== "" && effect !== "destructive") {
    const kind = judge.undisclosed(record);
    if (kind) return ask(undisclosedReason(kind), { effect, discloses, ...unlessOffered });
    if (!effectAllowed(granted, effect)) {
      const grant = effectFolderRule(effect, cwd);
      return ask(ungrantedReason(effect, grant, canOffer), {
        effect,
        discloses,
        ...(!grant && unlessOffered),
      });
    }
  }
  if (doubtful || !reading.covers) {
    const ignored = ignoredRule ? `Your rule ${quoteText(ignoredRule)} does not settle this: ` : "";
    const rule = canOffer
      ? ` A rule for it would cover every other argument too, so ${addsExactLine}`
      : " A rule would cover every other argument too, so this asks each time.";
    // No grant settles a command that does more than its key says.
    const hint = doubtful ? "" : effectRuleHint(record, granted, cwd);
    return ask(
      `${ignored}${quoteText(key)} does not describe this command — its arguments do, and Mivo cannot tell whether they name something to act on or something to run.${rule}${hint}`,
      unlessOffered,
    );
  }
  if (!validRuleKey(key)) return ask(askEachTime(key, canOffer));
  if (isWorktree && canOffer) return ask(worktreeReason(key));
  return ask(`${quoteText(key)} is not approved for unattended use yet.`);
}

function uncuratable(reason: string): CommandGateVerdict {
  return { decision: "ask", danger: false, uncuratable: true, reason };
}
