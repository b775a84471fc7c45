/** The Beads issue tracker, whose issues stand in the project itself. */
import type { UnknownRecord } from "../../../common/records.ts";
import { textOf } from "../../../common/records.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { shellQuoteLine } from "../../tools/shell/toolCommand.ts";
import type { CliConnectorDefinition, CliOperation } from "./cliConnector.ts";

/**
 * Feeds both the schema that the model sees and the check in `beadsType`, so a new type has to be
 * added only here. The error message lists the values in this order.
 */
const issueTypes = ["bug", "feature", "task", "epic", "chore", "decision"];
const issueStatuses = ["open", "in_progress", "blocked", "deferred", "closed"];
const agentProfiles = ["minimal", "full"];
/**
 * Only `beadsEstimate` applies this upper bound; the `estimate` schema states just the minimum.
 * 1000000 passes and 1000001 is refused while the line is built.
 */
const maxMinutes = 1_000_000;

const text = (description: string) => ({ type: "string", description });
const flag = (description: string) => ({ type: "boolean", description });
const oneOf = (values: readonly string[], description: string) => ({
  type: "string",
  enum: values,
  description,
});
/**
 * `operation` puts this into the parameters of every operation. No word builder reads it, since it
 * isn't part of the `bd` line: `runOperation` turns it into the folder in which the command runs.
 */
const cwd = text("Project directory containing .beads; defaults to Mivo's working directory.");
const id = text("Issue ID.");
const ids = { type: "array", items: { type: "string" }, minItems: 1, description: "Issue IDs." };
const type = oneOf(issueTypes, "Issue type.");
/**
 * The bounds are written a second time in `beadsPriority`, which enforces them when the line is
 * built. Change both together.
 */
const priority = {
  type: "integer",
  minimum: 0,
  maximum: 4,
  description: "Priority from 0 (critical) through 4 (backlog).",
};
/**
 * The same object stands in several schemas, and twice in that of `update`, as `add_labels` and
 * `remove_labels`. Treat these shared pieces as read-only.
 */
const labels = { type: "array", items: { type: "string" }, description: "Issue labels." };
const parent = text("Parent issue ID.");
/**
 * `beadsLimit` repeats the range from 1 through 200, so both have to change together.
 */
const limit = { type: "integer", minimum: 1, maximum: 200, description: "Maximum results." };
const estimate = { type: "integer", minimum: 0, description: "Estimate in minutes." };

/**
 * Turns a table row into an operation. `words` gives the parts of the command line and `commandOf`
 * joins them, with `--json` unless the row passes `beadsCommand`, as `init` and `prime` do.
 * Whether a row is curatable follows from its verb alone.
 */
function operation(
  { name, verb, description }: Pick<CliOperation, "name" | "verb" | "description">,
  properties: UnknownRecord,
  required: readonly string[],
  words: (args: ToolArguments) => CommandWords,
  commandOf = beadsJsonCommand,
): CliOperation {
  return {
    name,
    verb,
    description,
    curatable: verb === "read",
    parameters: { type: "object", properties: { cwd, ...properties }, required },
    // The words are built anew on each call, and the checks inside them throw here, before there
    // is any command line. `runOperation` turns that into a failed result, so a refused call
    // starts no program.
    argv: (args) => commandOf(words(args)),
  };
}

/**
 * A string goes into the line as it stands and may hold several words, such as `list --no-pager`.
 * An array lets a helper add no words or several. Nothing is quoted after this point, so a value
 * from the arguments must go through `shellQuoteLine` before it is put in.
 */
type CommandWords = readonly (string | readonly string[])[];

function beadsCommand(words: CommandWords): string {
  // Dropping empty strings lets a row write `""` for a flag that isn't wanted without leaving a
  // double space. An empty value that is meant survives, because quoting has made it the two
  // characters `''`. `flat` opens one level only, so deeper nesting must be flattened before.
  return ["bd", ...words.flat()].filter(Boolean).join(" ");
}

function beadsJsonCommand(words: CommandWords): string {
  return beadsCommand([...words, "--json"]);
}

/**
 * The table is built while the module loads, so the schema pieces it uses must be declared above
 * it. Switches count only when they are exactly `true`: `delete` with the text "true" stays a
 * `--dry-run`. In `list`, given statuses win over `include_closed`, which adds `--all` only when
 * there are none. Ids stand bare in `close`, `reopen` and `delete`, but `show` puts `--id` before
 * each, so two ids give `--id 'a-1' --id 'a-2'`.
 */
export const beadsConnector: CliConnectorDefinition = {
  id: "beads",
  title: "Beads",
  trust: "publisher",
  requires: { bins: ["bd"] },
  catalog: {
    icon: "board",
    summary:
      "Track work as issues in the project itself, through the `bd` CLI you already have: create and claim issues, record dependencies, and keep notes that survive between sessions.",
    unlocks: "Issue tracking and durable project memory in any repository with Beads initialised.",
    provenance: { author: "Steve Yegge", url: "https://github.com/gastownhall/beads" },
    install: {
      command: "",
      note: "Mivo drives the `bd` CLI already on your PATH; it never installs it for you.",
    },
  },
  operations: [
    operation(
      {
        name: "init",
        verb: "create",
        description:
          "Initialize Beads non-interactively, including its standard agent context unless skip_agents is set.",
      },
      {
        prefix: text("Optional issue ID prefix, such as 'mivo'."),
        stealth: flag("Keep Beads local and out of repository tracking."),
        skip_agents: flag("Do not generate agent instructions or integrations."),
        agents_profile: oneOf(agentProfiles, "Agent-instruction detail."),
      },
      [],
      (args) => [
        "init --non-interactive --init-if-missing",
        beadsFlag("--prefix", args.prefix, (value) => beadsId(value, "prefix")),
        args.stealth === true ? "--stealth" : "",
        args.skip_agents === true ? "--skip-agents" : "",
        beadsFlag("--agents-profile", args.agents_profile, (value) =>
          beadsEnum(value, agentProfiles, "agents_profile"),
        ),
      ],
      beadsCommand,
    ),
    operation(
      {
        name: "create",
        verb: "create",
        description: "Create a Beads issue and return its structured details.",
      },
      {
        title: text("Short issue summary."),
        description: text("What needs to be done and why."),
        acceptance: text("Acceptance criteria."),
        type,
        priority,
        assignee: text("Optional assignee."),
        labels,
        parent,
        notes: text("Implementation notes."),
        design: text("Design decisions or constraints."),
        due: text("Due date accepted by bd."),
        estimate,
      },
      ["title"],
      (args) => [
        "create --title",
        shellQuoteLine(beadsRequired(args.title, "title")),
        beadsFlags(args, ["description", "acceptance", "assignee", "notes", "design", "due"]),
        beadsFlag("--type", args.type, beadsType),
        beadsFlag("--priority", args.priority, beadsPriority),
        beadsListFlag("--labels", args.labels),
        beadsFlag("--parent", args.parent, beadsParent),
        beadsFlag("--estimate", args.estimate, beadsEstimate),
      ],
    ),
    operation(
      {
        name: "list",
        verb: "read",
        description: "List Beads issues using common task filters. Returns JSON.",
      },
      {
        statuses: {
          type: "array",
          items: { type: "string", enum: issueStatuses },
          description: "Statuses to include.",
        },
        assignee: text("Only this assignee."),
        type,
        priority,
        labels,
        parent,
        title: text("Case-insensitive title substring."),
        limit,
        include_closed: flag("Include closed issues without a status filter."),
      },
      [],
      (args) => [
        "list --no-pager",
        Array.isArray(args.statuses) && args.statuses.length > 0
          ? beadsListFlag("--status", args.statuses, (value) => beadsEnum(value, issueStatuses, "status"))
          : args.include_closed === true
            ? "--all"
            : "",
        issueFilters(args),
        beadsFlag("--title", args.title),
        beadsFlag("--limit", args.limit, beadsLimit),
      ],
    ),
    operation(
      {
        name: "ready",
        verb: "read",
        description: "Find open, unblocked issues ready to claim. Returns JSON.",
      },
      {
        assignee: text("Only this assignee."),
        unassigned: flag("Only unassigned issues."),
        type,
        priority,
        labels,
        parent,
        limit,
      },
      [],
      (args) => [
        "ready",
        args.unassigned === true ? "--unassigned" : "",
        issueFilters(args),
        beadsFlag("--limit", args.limit, beadsLimit),
      ],
    ),
    operation(
      { name: "show", verb: "read", description: "Show issue details and dependencies. Returns JSON." },
      { ids, include_comments: flag("Include full comments.") },
      ["ids"],
      (args) => [
        "show",
        beadsIdList(args.ids).flatMap((issue) => ["--id", issue]),
        args.include_comments === true ? "--include-comments" : "",
      ],
    ),
    operation(
      {
        name: "prime",
        verb: "read",
        description: "Load Beads' current agent workflow context and memories.",
      },
      {},
      [],
      () => ["prime --full"],
      beadsCommand,
    ),
    operation(
      {
        name: "memories",
        verb: "read",
        description: "List or search persistent Beads memories. Returns JSON.",
      },
      { search: text("Optional search text.") },
      [],
      ({ search }) => ["memories", isGiven(search) ? shellQuoteLine(noOption(textOf(search), "search")) : ""],
    ),
    operation(
      { name: "recall", verb: "read", description: "Retrieve a persistent memory. Returns JSON." },
      { key: text("Memory key.") },
      ["key"],
      ({ key }) => ["recall", shellQuoteLine(beadsMemoryKey(key))],
    ),
    operation(
      {
        name: "remember",
        verb: "update",
        description: "Store durable project knowledge for later sessions.",
      },
      {
        insight: text("Project fact, convention, or lesson."),
        key: text("Optional stable memory key."),
      },
      ["insight"],
      ({ insight, key }) => [
        "remember",
        shellQuoteLine(noOption(beadsRequired(insight, "insight"), "insight")),
        beadsFlag("--key", key, beadsMemoryKey),
      ],
    ),
    operation(
      { name: "forget", verb: "delete", description: "Permanently remove a persistent memory." },
      { key: text("Memory key.") },
      ["key"],
      ({ key }) => ["forget", shellQuoteLine(beadsMemoryKey(key))],
    ),
    operation(
      {
        name: "update",
        verb: "update",
        description: "Update common issue fields. Use beads_claim for atomic claiming.",
      },
      {
        id,
        title: text("Replacement title."),
        description: text("Replacement description."),
        acceptance: text("Replacement acceptance criteria."),
        status: oneOf(issueStatuses, "New status."),
        priority,
        assignee: text("New assignee; empty clears it."),
        type,
        notes: text("Replacement notes."),
        append_notes: text("Notes to append."),
        add_labels: labels,
        remove_labels: labels,
        due: text("New due date; empty clears it."),
        estimate,
      },
      ["id"],
      (args) => {
        // Collected before the line is built so that their number tells whether anything changes.
        // A field that isn't given adds nothing, while `assignee: ""` adds `--assignee` and `''`,
        // which counts as a change.
        const changes = [
          beadsFlags(args, ["title", "description", "acceptance", "notes"]),
          beadsFlag("--append-notes", args.append_notes),
          beadsFlag("--status", args.status, (value) => beadsEnum(value, issueStatuses, "status")),
          beadsFlag("--priority", args.priority, beadsPriority),
          clearableFlag("--assignee", args.assignee),
          beadsFlag("--type", args.type, beadsType),
          beadsListFlag("--add-label", args.add_labels),
          beadsListFlag("--remove-label", args.remove_labels),
          clearableFlag("--due", args.due),
          beadsFlag("--estimate", args.estimate, beadsEstimate),
        ].flat();
        // Checked before the changes are counted, so a call with a bad id and no changes is told
        // about the id.
        const issue = shellQuoteLine(beadsId(args.id));
        // Without this, an id alone would run `bd update 'a-1' --json`, a command that asks for no
        // change.
        if (changes.length === 0) throw new Error("update requires at least one field to change");
        return ["update", issue, changes];
      },
    ),
    operation(
      {
        name: "claim",
        verb: "update",
        description: "Atomically assign an issue to the current actor and start it.",
      },
      { id },
      ["id"],
      (args) => ["update", shellQuoteLine(beadsId(args.id)), "--claim"],
    ),
    operation(
      {
        name: "close",
        verb: "update",
        description: "Close completed issues, optionally recording a reason.",
      },
      { ids, reason: text("Completion reason."), suggest_next: flag("Show newly unblocked work.") },
      ["ids"],
      (args) => [
        "close",
        beadsIdList(args.ids),
        beadsFlag("--reason", args.reason),
        args.suggest_next === true ? "--suggest-next" : "",
      ],
    ),
    operation(
      { name: "reopen", verb: "update", description: "Reopen closed issues." },
      { ids, reason: text("Reason for reopening.") },
      ["ids"],
      (args) => ["reopen", beadsIdList(args.ids), beadsFlag("--reason", args.reason)],
    ),
    operation(
      {
        name: "delete",
        verb: "delete",
        description: "Preview issue deletion, or permanently delete when confirm is true.",
      },
      { ids, confirm: flag("Perform the irreversible deletion.") },
      ["ids"],
      (args) => ["delete", beadsIdList(args.ids), args.confirm === true ? "--force" : "--dry-run"],
    ),
  ],
};

/** What `list` and `ready` choose by. */
function issueFilters(args: ToolArguments): string[] {
  // The flag is `--label` here, but `--labels` in `create` and `--add-label` in `update`, so the
  // three can't share one helper call.
  return [
    beadsFlag("--assignee", args.assignee),
    beadsFlag("--type", args.type, beadsType),
    beadsFlag("--priority", args.priority, beadsPriority),
    beadsListFlag("--label", args.labels),
    beadsFlag("--parent", args.parent, beadsParent),
  ].flat();
}

/**
 * 0 and false count as given, which keeps priority 0 and an estimate of 0. A plain truth test
 * would drop them.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

/**
 * Gives the flag and its quoted value as two words, or no words when the value isn't given.
 * `check` runs only on a given value, so it needn't deal with a missing one, and what it returns
 * is what gets quoted: priority 0 becomes `--priority` and `'0'`.
 */
function beadsFlag(name: string, value: unknown, check: (value: unknown) => string = textOf): string[] {
  return isGiven(value) ? [name, shellQuoteLine(check(value))] : [];
}

/** Flags that are named like their arguments. */
function beadsFlags(args: ToolArguments, names: readonly string[]): string[] {
  // Works only where argument and flag are spelt alike. `append_notes` needs a call of its own
  // because its flag is written with a hyphen.
  return names.flatMap((name) => beadsFlag(`--${name}`, args[name]));
}

/** An empty text is a value as well: it takes the present one away. */
function clearableFlag(name: string, value: unknown): string[] {
  // Differs from `isGiven` in the empty text alone: `""` gives `--assignee ''`, while undefined
  // and null still add nothing.
  return value === undefined || value === null ? [] : [name, shellQuoteLine(value)];
}

/**
 * The default check refuses blank entries and names the flag in its message: `[" "]` for labels
 * throws "--labels is required".
 */
function beadsListFlag(
  name: string,
  values: unknown,
  check: (value: unknown) => string = (value) => beadsRequired(value, name),
): string[] {
  if (!Array.isArray(values) || values.length === 0) return [];
  // Joined first and quoted after, so the list is one word for the shell: `["a", "b c"]` becomes
  // `'a,b c'`. `map` also passes the index, so a check with a second parameter, such as `beadsId`,
  // must be wrapped or it would take the index for its name.
  return [name, shellQuoteLine(values.map(check).join(","))];
}

/**
 * Returns the trimmed text, so outer spaces never reach the command. A text of spaces alone counts
 * as missing.
 */
function beadsRequired(value: unknown, name: string): string {
  const given = textOf(value).trim();
  if (!given) throw new Error(`${name} is required`);
  return given;
}

function beadsId(value: unknown, name = "issue id"): string {
  const given = beadsRequired(value, name);
  // The first character must be a letter or digit, so an id can't be read as an option: `a-1`
  // passes and `--all` is refused. Prefixes, parents and memory keys go through the same pattern.
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(given)) throw new Error(`${name} has an invalid format`);
  return given;
}

function beadsIdList(values: unknown): string[] {
  // Stricter than `beadsListFlag`, which skips an empty list: here the ids are what the command
  // acts on, so having none is an error.
  if (!Array.isArray(values) || values.length === 0) throw new Error("at least one issue id is required");
  return values.map((value) => shellQuoteLine(beadsId(value)));
}

function beadsInt(value: unknown, low: number, high: number, name: string): string {
  // Nothing is converted: the text "2" is refused just like 2.5 or NaN. Both bounds are allowed
  // values.
  if (typeof value !== "number" || !Number.isInteger(value) || value < low || value > high) {
    throw new Error(`${name} must be an integer from ${low} through ${high}`);
  }
  return String(value);
}

function beadsEnum(value: unknown, known: readonly string[], name: string): string {
  // Compared as it comes, without trimming or folding case, so `Bug` is refused where `bug`
  // passes.
  const given = textOf(value);
  if (!known.includes(given)) throw new Error(`${name} must be one of: ${known.join(", ")}`);
  return given;
}

/** A text that stands by itself in the command line and would be taken for an option. */
function noOption(value: string, name: string): string {
  // Quotes don't help here, because the shell removes them and the program still sees the hyphen.
  // Leading spaces are skipped for the test, so ` --help` is refused too, but an accepted text is
  // returned with its spaces.
  if (value.trimStart().startsWith("-")) throw new Error(`${name} must not begin with "-"`);
  return value;
}

/**
 * These constants stand below the table that names them. That works because the table uses them
 * only inside functions that run on a call; using one directly in a row would throw while the
 * module loads.
 */
const beadsType = (value: unknown) => beadsEnum(value, issueTypes, "type");
const beadsPriority = (value: unknown) => beadsInt(value, 0, 4, "priority");
const beadsParent = (value: unknown) => beadsId(value, "parent");
const beadsEstimate = (value: unknown) => beadsInt(value, 0, maxMinutes, "estimate");
const beadsLimit = (value: unknown) => beadsInt(value, 1, 200, "limit");
const beadsMemoryKey = (value: unknown) => beadsId(value, "memory key");
