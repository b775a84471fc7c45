/** The sentences with which the gate explains itself. */
import { readConsentLabels } from "../../../common/settings/readConsentLabels.ts";
import { quoteText } from "../../../common/text/text.ts";
import { effectFolderRule } from "./allowlistRules.ts";
import {
  type CommandEffect,
  type Disclosure,
  type EffectRecord,
  effectAllowed,
} from "./commandClassification.ts";
import type { KeyBlocker } from "./commandKeys.ts";

/**
 * Stands on its own as a sentence and also follows "so" in uncoveredReason and askEachTime, so the
 * wording has to read well both ways, and the full stop at its end closes whatever sentence it
 * joins.
 */
export const addsExactLine =
  '"Always allow" adds this exact command line, in this folder, so Mivo stops asking.';

/**
 * withoutAsksEachTime spells this sentence out in its own pattern, so a change of wording here has
 * to be made there as well.
 */
export const asksEachTime = "This asks each time.";

/**
 * Takes the name of the setting from the shared labels, so the text can't drift from what Safety
 * shows.
 */
const contentReadsSettingNote = `If what you want is for Mivo to read files without asking, that is a setting rather than a rule: turn on "${readConsentLabels.contents}" in Safety and every command like this one runs unattended.`;

/** Why no rule can stand for a command that prints files, and which rules `standing` still do on their own. */
export function printerReason(printer: string, standing: readonly string[]): string {
  // With no standing rules this is an empty string, which leaves out the whole sentence about them
  // below; two rules are joined as one "and" the other.
  const rules = standing.map((rule) => quoteText(rule)).join(" and ");
  const still = rules
    ? ` Your rule ${rules} still stands and still runs on its own; it is not consulted for THIS command line, because the line also runs ${quoteText(printer)}.`
    : "";
  // The last part depends on the printer: gitHistoryNote tells git commands that there is no
  // substitute, and points others to the built-in tools.
  return `${quoteText(printer)} prints file contents, and which files it opens is decided by the shell, not by this command's text. It cannot be added to the always-allow list, because one rule would also cover the forms that print whole files.${still} ${contentReadsSettingNote} ${gitHistoryNote(printer)}`;
}

/**
 * Each text is a verb phrase without a full stop, since undisclosedReason puts "it" before it and
 * ", which goes to the model" behind it. The Record type makes a new kind of disclosure fail to
 * compile until it has a text.
 */
const disclosureTexts: Record<Disclosure, string> = {
  contents: "prints the contents of files on this machine",
  network: "sends a request off this machine, and returns what it answers",
};

/**
 * The kind picks both the phrase and the label of the setting to turn on, so the two can't name
 * different things.
 */
export function undisclosedReason(kind: Disclosure): string {
  return `This changes nothing on this machine — it ${disclosureTexts[kind]}, which goes to the model. Mivo asks about that because "${readConsentLabels[kind]}" in Safety is off, not because of anything about this command in particular. Turn it on and commands like this stop asking.`;
}

/**
 * An empty `grant` means that there is no folder to scope a rule to. `canOffer` matters only when
 * there is a grant, as the other answer ends before it is looked at.
 */
export function ungrantedReason(effect: CommandEffect, grant: string, canOffer: boolean): string {
  const what =
    effect === "build"
      ? "runs this project's own build or test scripts, which are whatever the repository says they are"
      : "changes files or repository state here";
  // Has to come before the text below, which would otherwise tell the user to add an empty rule.
  if (!grant)
    return `This ${what}, and Mivo has no folder to scope a standing grant to, so it asks each time.`;
  const instead = canOffer ? ' "Always allow" adds just this one command line instead.' : "";
  return `This ${what}. Mivo does not do that unattended anywhere you have not said so: add ${quoteText(grant)} to your allowed commands and every ${effect} command in that folder stops asking.${instead}`;
}

/**
 * Gives an empty string when the effect already granted covers this one, or when effectFolderRule
 * yields no rule. Otherwise the sentence starts with a space and "Or", so it can only be appended
 * to a text that already offers something.
 */
export function effectRuleHint({ effect }: EffectRecord, granted: CommandEffect, cwd: string): string {
  const grant = effectAllowed(granted, effect) ? "" : effectFolderRule(effect, cwd);
  return grant ? ` Or add ${quoteText(grant)}, and every ${effect} command in that folder stops asking.` : "";
}

/** For commands whose key doesn't say all that they do. */
export function uncoveredReason(
  key: string,
  { ignoredRule, canOffer }: { ignoredRule: boolean; canOffer: boolean },
): string {
  // Ends in a colon and a space because the sentence about the key goes on from it; without an
  // ignored rule, the text simply starts with the key.
  const ignored = ignoredRule ? `Your rule ${quoteText(key)} does not settle this: ` : "";
  const rule = canOffer
    ? `A rule for it would cover every other argument too, so ${addsExactLine}`
    : "A rule would cover every other argument too, so this asks each time.";
  return `${ignored}${quoteText(key)} does not describe this command — its arguments do, and Mivo cannot tell whether they name something to act on or something to run. ${rule}`;
}

/** For keys of which no rule may be made. */
export function askEachTime(key: string, canOffer: boolean): string {
  // For "git remote", the last word is the operation in doubt and the first is the program, while
  // the rule is named by the whole key. A key of one word has no operation at all and gets the
  // answer about programs.
  const words = key.split(" ");
  if (words.length === 1) {
    return `${quoteText(key)} is a program, not one operation — some of what it can do reads, some of it writes. Mivo will not let one rule stand for all of them, so ${canOffer ? addsExactLine : "this asks each time."}`;
  }
  return `Mivo cannot tell whether ${quoteText(words.at(-1))} is one ${quoteText(words[0])} operation or a group of further ones, so a rule for ${quoteText(key)} could cover commands you have never seen. ${canOffer ? addsExactLine : "It asks each time instead."}`;
}

/**
 * The forms listed here are those that worktreeForm in gitMetadata.ts accepts: no arguments or
 * just `--cached` and `--staged`, with no other repository named before the operation. If that
 * check changes, this promise to the user has to change with it.
 */
export function worktreeReason(key: string): string {
  return `This prints the repository's uncommitted changes, which is file contents, so Mivo does not run it unattended until you say so. "Always allow" adds ${quoteText(key)}: it covers \`git diff\`, \`git diff --cached\` and \`git diff --staged\` in any folder, and covers nothing that names a revision, a pathspec, another file (\`--no-index\`) or another repository (\`-C\`) — those keep asking. ${contentReadsSettingNote}`;
}

/** The forms of content printers that keep the contents of files out. */
const metadataForms: Partial<Record<string, string>> = {
  "git log": "`--oneline`, `--stat`, `--pretty` without a patch flag",
  "git diff": "`--stat`, `--name-only`",
};

/**
 * Goes from the special to the general: commands with metadata forms first, then other git
 * commands, then all other programs. "git log" also begins with "git ", so the lookup must stay
 * ahead of that test.
 */
export function gitHistoryNote(printer: string): string {
  const forms = metadataForms[printer];
  if (forms) {
    // Only `git diff` has a form that shows contents and can still be a rule, the one that
    // worktreeReason offers.
    const rule =
      printer === "git diff"
        ? " `git diff` with no revision or pathspec (optionally `--cached`) is a rule you can add once, and it covers only that form."
        : "";
    return `No Mivo tool can read git history — a history is not a file — so there is no substitute for this form; approve it when you want it. The metadata-only forms (${forms}) print no file contents, and those run without asking.${rule}`;
  }
  // The space keeps out programs whose names merely begin with "git". `git show` has no row above
  // and ends here, while `cat` goes on to the advice about tools.
  if (printer.startsWith("git ")) {
    return "No Mivo tool can read git history — a history is not a file — so there is no substitute: this has to be approved each time it runs.";
  }
  return "Mivo's own read_file and grep TOOLS (built in, not the shell programs of the same name) take the path as an argument, so what they open can be checked before they run.";
}

/**
 * The default case also answers for a missing blocker, which is why the token is read with `?.`
 * before the switch. The reasons end in one of the two ways that withoutAsksEachTime can cut off,
 * so a new one should do so too.
 */
export function blockerReason(blocker: KeyBlocker | undefined): string {
  const token = quoteText(blocker?.token);
  switch (blocker?.kind) {
    case "option":
      return `Mivo reads a command as a program and the operation it runs, and it cannot get past ${token} here: an option it does not know may take the next word as its value, hiding the operation behind it. So Mivo cannot say what this command does, and asks each time.`;
    case "value":
      return `${token} sits where this command's operation should be, so Mivo cannot tell which operation it runs — and a command it cannot name is one it cannot vouch for. This asks each time.`;
    case "opaque_group":
      return `${token} is followed by a name rather than an operation, so what this command actually does is decided by that name and not by anything Mivo can read. This asks each time.`;
    default:
      return "Mivo could not find a program name in this command, so it cannot say what would happen. This asks each time.";
  }
}

/** The reason without its end, for lines that needn't ask each time. */
export function withoutAsksEachTime(reason: string): string {
  // The first pattern drops a whole sentence; the second drops only a clause and puts the full
  // stop back, so "what this command does, and asks each time." becomes "what this command does."
  // Both look only at the end, and a text with neither ending comes back unchanged.
  return reason.replace(/ This asks each time\.$/, "").replace(/, and asks each time\.$/, ".");
}
