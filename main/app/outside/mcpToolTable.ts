/** The tools of programs outside, in the order in which these are told of them. */
import { clamp, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import { clampUsageDays } from "../../context/usage/usageSummary.ts";
import type { ArgumentSchema, InputSchema, McpToolEntry } from "./mcpTool.ts";

/**
 * These four build the schema of one argument. The `type` isn't just told to clients:
 * `checkToolArguments` compares it with the `typeof` of the value, so a number sent as "7" is
 * refused before the tool is called.
 */
const text = (description: string): ArgumentSchema => ({ type: "string", description });
const number = (description: string): ArgumentSchema => ({ type: "number", description });
const flag = (description: string): ArgumentSchema => ({ type: "boolean", description });
/**
 * An array isn't accepted for this type, though its `typeof` is "object": `checkToolArguments`
 * calls it "array" and refuses it.
 */
const record = (description: string): ArgumentSchema => ({ type: "object", description });

/**
 * Without a list of required names the key is left out altogether, and `checkToolArguments` then
 * takes it as an empty list. `additionalProperties: false` tells clients what that check does
 * anyway: a name that isn't in `properties` is refused.
 */
function takes(properties: InputSchema["properties"], required?: readonly string[]): InputSchema {
  return { type: "object", properties, ...(required && { required }), additionalProperties: false };
}

/**
 * One object shared by the tools that take nothing. A call to them with any argument is refused as
 * unknown, even if its value is null.
 */
const emptyInputSchema = takes({});

/**
 * To add a tool, add an entry: `tools/list` and the lookup by name are both built from this table
 * when the line handler's module loads. Names have to be unique. The check before `call` settles
 * names, types and required arguments, but an optional one may still be missing or null, so each
 * `call` has to cope with both. Ranges and the meaning of a text aren't checked there either; they
 * are left to `call` and what it asks.
 */
export const mcpToolTable: readonly McpToolEntry[] = [
  {
    name: "mivo_stats",
    description:
      "Local Mivo usage: turns, latency, tokens and estimated cost over a look-back window, plus per-tool invocation counts and success rates. Never leaves this device.",
    inputSchema: takes({ days: number("Look-back window in whole days, 1-90. Defaults to 7.") }),
    // The second question is asked once the first is answered, and the reply needs both: if either
    // fails, so does the whole call. `days` is passed on raw, as it may be missing; bringing it
    // into range is left to `clampUsageDays`.
    call: async ({ ask }, { days }) => ({
      usage: await ask("usageSummary", { days: clampUsageDays(days) }),
      tools: await ask("toolUsage"),
    }),
  },
  {
    name: "mivo_list_tools",
    description:
      "Every tool in Mivo's registry: name, description, approval tier, whether its classification varies with arguments, whether it is available on this device, and which capabilities it declares it can answer — the coverage a composite tool discovers a peer by.",
    inputSchema: emptyInputSchema,
    // The promise is returned as it is, since `callTool` awaits it and turns a rejection into a
    // failed result. The other entries that only pass on a question rely on the same.
    call: ({ ask }) => ask("listTools"),
  },
  {
    name: "mivo_list_connectors",
    description: "Connectors Mivo knows about and their connection state.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("listConnectors"),
  },
  {
    name: "mivo_configure_connector",
    description:
      "Set the values a connector needs from this user — the environment variables its own catalog entry declares, such as an AWS profile name and region — and relaunch it with them. `mivo_list_connectors` reports the fields each connector offers and the values it already has. Nothing else can be set: an undeclared variable, or a value the field rejects, is dropped. Send a field as an empty string to clear it.",
    inputSchema: takes(
      {
        id: text("Connector id, as mivo_list_connectors reports it."),
        values: record("Values keyed by the connector's declared field keys."),
      },
      ["id", "values"],
    ),
    // This handler takes its two values one after the other, not in one object as
    // `setSessionModel` does. `values` is checked only as far as being an object: the keys and
    // values inside it go on as they were sent.
    call: ({ ask }, { id, values }) => ask("setConnectorConfig", textOf(id), recordOf(values)),
  },
  {
    name: "mivo_suggestions",
    description:
      "What Mivo is proposing on Home right now: one ranked feed of speculations (predicted from the current context) and starters (deterministic, from the local scan and the onboarding role). Each carries the id an accept would be reported under, its source, and where it would run.",
    inputSchema: emptyInputSchema,
    // Answers without a promise, which `call` allows: its type is `unknown`, and awaiting a plain
    // value is harmless.
    call: ({ suggestions }) => suggestions(),
  },
  {
    name: "mivo_list_sessions",
    description: "Session history, newest first, including hook activity groups.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("listSessions"),
  },
  {
    name: "mivo_search_sessions",
    description:
      "Search session history for a literal string: session titles first, then the transcripts of every session whose title did not match. Each hit says whether the title or the transcript matched, and a transcript hit carries the surrounding text. Bounded — it reports how many logs it read and whether it stopped at a limit.",
    inputSchema: takes(
      {
        query: text("Literal text to look for. Case- and punctuation-insensitive; not a regular expression."),
        limit: number("Maximum matches to report. 1 to 200, 200 by default."),
      },
      ["query"],
    ),
    // The limit is never passed on raw. A missing limit and one of 500 both give 200, 0 gives 1,
    // and 12.7 gives 12. Unlike for `mivo_memories`, the default here is the same as the most.
    call: ({ ask }, { query, limit }) =>
      ask("searchSessions", {
        query: textOf(query),
        requestId: "",
        limit: clampCount(limit, { most: 200, otherwise: 200 }),
      }),
  },
  {
    name: "mivo_get_session",
    description: "The full event log of one session, by id.",
    inputSchema: takes({ id: text("Session id, as reported by mivo_list_sessions.") }, ["id"]),
    // `id` is required, so it is a string by now; `textOf` turns the `unknown` of the arguments
    // into the type that `ask` wants. An empty string also passes the check, since only a missing
    // or null value counts as not given.
    call: ({ ask }, { id }) => ask("loadSession", textOf(id)),
  },
  {
    name: "mivo_rewind_file_changes",
    description:
      "Restore the files changed by one completed session turn. Mivo lists the files and line counts in the transcript first, and refuses the rewind if any file changed again after that turn.",
    inputSchema: takes(
      {
        id: text("Session id, as reported by mivo_list_sessions."),
        turn_id: text("Turn id from the file-change row in that session's transcript."),
      },
      ["id", "turn_id"],
    ),
    // Arguments of tools are written with underscores and fields of requests in camel case, so
    // `turn_id` is renamed to `turnId` here. The name in the schema, in the list of required names
    // and in the destructuring has to be the same one.
    call: ({ ask }, { id, turn_id }) => ask("rewindFileChanges", { id: textOf(id), turnId: textOf(turn_id) }),
  },
  {
    name: "mivo_inspect_session",
    description:
      "A bounded, redacted run trajectory for one session: prompts, model envelopes when retained, approvals, tool effects, interruptions and outcomes.",
    inputSchema: takes({ id: text("Session id, as reported by mivo_list_sessions.") }, ["id"]),
    call: ({ ask }, { id }) => ask("inspectSession", textOf(id)),
  },
  {
    name: "mivo_list_triggers",
    description: "Saved triggers, including whether each sends automatically or opens pre-filled.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("listTriggers"),
  },
  {
    name: "mivo_list_toolbelts",
    description: "The user's toolbelts: named, ordered bundles of tool references.",
    inputSchema: emptyInputSchema,
    // Throws at once, without a promise, when the toolbelts' area is null. `callTool` makes the
    // call inside its `try`, so the client still gets a failed result.
    call: ({ listToolbelts }) => listToolbelts(),
  },
  {
    name: "mivo_list_hooks",
    description:
      "The hooks the user has set up: what each one watches — a schedule, or a directory files land in — its status, how many times it has fired, how many runs succeeded or failed, and how the last one ended. This is the Hooks page's own list. It reports no approval a hook holds, and nothing here can give a hook one or take one away.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("listHooks"),
  },
  {
    name: "mivo_hook_activity",
    description:
      "One hook's activity, newest first: each invocation's event, summary, status, outcome text and duration, plus the session it ran in. Archived invocations are left out, exactly as the Hooks page leaves them out. `mivo_list_hooks` reports the ids.",
    inputSchema: takes({ id: text("Hook id, as reported by mivo_list_hooks.") }, ["id"]),
    call: ({ ask }, { id }) => ask("hookInvocations", textOf(id)),
  },
  {
    name: "mivo_list_skills",
    description:
      "The skills installed on this machine: packaged procedures — how to review a branch, how to deploy an app — that Mivo discovers from the user's own `~/.claude/skills` and the chosen folder's `.claude/skills`. Reports each skill's name, description and where it came from, plus any shadowed by a same-named skill in an earlier location. A skill contributes instructions, never operations: listing one grants nothing.",
    inputSchema: emptyInputSchema,
    // Finds its skills in the same places as `mivo_read_skill`, worked out anew on each call. If
    // the user chooses another folder between the two calls, a name listed here may no longer be
    // found there.
    call: ({ listSkills }) => listSkills(),
  },
  {
    name: "mivo_read_skill",
    description:
      "One skill's steps, as Mivo reads them: the body of its SKILL.md under the same framing a Mivo turn gets, which states that a skill cannot approve a tool call, change a tool's risk tier, reclassify an effect, or grant access to anything. `mivo_list_skills` reports the names. This reads a Markdown file the user already has and does nothing else.",
    inputSchema: takes({ name: text("Skill name, as mivo_list_skills reports it.") }, ["name"]),
    // A skill that can't be loaded comes back as `{ ok: false, error }` in a result whose
    // `isError` is false, so a client has to look at `ok` as well.
    call: ({ readSkill }, { name }) => readSkill(textOf(name)),
  },
  {
    name: "mivo_list_routines",
    description:
      "Routines the user has grown: plans over Mivo's own tools, with each one's steps, derived tier and effect, and whether it has graduated into a callable tool.",
    inputSchema: emptyInputSchema,
    // Picks the one field out of the answer and wraps it again, so that whatever else the handler
    // returns doesn't go out. A new field has to be named here to reach the clients.
    call: async ({ ask }) => ({ routines: (await ask("listRoutines")).routines }),
  },
  {
    name: "mivo_routine_catalog",
    description:
      "Routines a catalog is offering: plans this workspace published that are not installed here yet, with what each one needs and the tier it would run at on this device. Reading the catalog installs nothing and runs nothing.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("routineCatalog"),
  },
  {
    name: "mivo_install_catalog_routine",
    description:
      "Install one routine the catalog is offering. It arrives un-graduated with zero clean runs and its tier re-derived from this device's registry, exactly as an imported bundle does, so installing it grants nothing and runs nothing. Tools it names that are missing here come back in the result.",
    inputSchema: takes({ id: text("The catalog id, as mivo_routine_catalog reports it.") }, ["id"]),
    call: ({ ask }, { id }) => ask("installCatalogRoutine", textOf(id)),
  },
  {
    name: "mivo_draft_routine",
    description:
      "Draft and cheaply attempt a runnable routine from a rough sentence. Authoring may use an enabled frontier harness, then falls back to Morvane and finally a deterministic registered-tool plan.",
    inputSchema: takes(
      {
        sentence: text("A rough description of the repeatable task."),
        name: text("Optional routine name."),
        description: text("Optional routine description."),
        cwd: text("Optional absolute working directory selected for the routine."),
      },
      ["sentence"],
    ),
    // Only `sentence` is sure to be there. The other three go through `textOf` even when they are
    // missing, so the request has all four fields each time, and the handler can't tell by a
    // missing key what was left out.
    call: ({ ask }, { sentence, name, description, cwd }) =>
      ask("draftRoutineFromSentence", {
        sentence: textOf(sentence),
        name: textOf(name),
        description: textOf(description),
        cwd: textOf(cwd),
      }),
  },
  {
    name: "mivo_attempt_routine",
    description:
      "Run one attempt at a routine. Dry by default: only its read-only steps run and everything else is reported as skipped. Pass dry_run false to perform it for real, which is also the only kind of run that counts towards graduation. A failed attempt comes back with the step that failed and the patches on offer.",
    inputSchema: takes(
      {
        id: text("The routine's id."),
        dry_run: flag("False to perform the routine's mutating steps. Defaults to true."),
        params: record("Values for the routine's declared parameters."),
        argument_overrides: record(
          "Per-step literal arguments to vary for this attempt only, as {step_id: {arg: value}}. Only an argument the step already has, and only a string or number, is honoured — this cannot add an argument or change the plan. Running with different values is how a routine learns what its parameters are: once two attempts differ, the result carries the parameter proposal and the parameterised routine to save.",
        ),
      },
      ["id"],
    ),
    // Goes through an operation of its own, one of those that `createGuardedOperations` supplies,
    // and not through `ask`.
    call: ({ attemptRoutine }, { id, dry_run, params, argument_overrides }) =>
      attemptRoutine({
        id: textOf(id),
        dryRun: dry_run !== false,
        params: recordOf(params),
        argumentOverrides: recordOf(argument_overrides) as Record<string, UnknownRecord>,
      }),
  },
  {
    name: "mivo_list_jobs",
    description: "Background jobs Mivo is running or has finished.",
    inputSchema: emptyInputSchema,
    // Gives the `job_id` and, for a job that waits for an answer, the `request_id` that
    // `mivo_answer_agent_question` takes, by the descriptions of these two tools.
    call: ({ ask }) => ask("listJobs"),
  },
  {
    name: "mivo_answer_agent_question",
    description:
      "Answer a structured frontier agent question that is still waiting. The request_id must match the current job request.",
    inputSchema: takes(
      {
        job_id: text("Waiting agent job id, as reported by mivo_list_jobs."),
        request_id: text("Durable question request id from that job."),
        answers: record(
          "Answers keyed by the exact question text; values are a string or an array of strings.",
        ),
      },
      ["job_id", "request_id", "answers"],
    ),
    // `answers` needs no conversion: it is required, so a missing or null one has been refused,
    // and an array has been too. What it holds isn't looked at here, neither the questions that
    // are its keys nor whether the values are strings or lists. The extra level of `answer: {
    // answers }` is the shape of the request.
    call: ({ ask }, { job_id, request_id, answers }) =>
      ask("answerAgentQuestion", {
        jobId: textOf(job_id),
        requestId: textOf(request_id),
        answer: { answers },
      }),
  },
  {
    name: "mivo_remote_status",
    description:
      "Remote relay status: whether it is configured and connected, and which devices and executors are known.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("remoteStatus"),
  },
  {
    name: "mivo_memories",
    description:
      "What Mivo has learned on this device: working-directory bindings, remembered destinations, recent episodic precedents, and the passages it captured from documents turns read.",
    inputSchema: takes({ limit: number("Maximum episodes to return, 1-200. Defaults to 25.") }),
    // The most and the default differ here: a missing limit gives 25, while 1000 gives 200 and 0
    // gives 1. A limit that is sent but out of range moves to the nearest end and doesn't fall
    // back to 25.
    call: ({ memories }, { limit }) => memories(clampCount(limit, { most: 200, otherwise: 25 })),
  },
  {
    name: "mivo_personal_brief",
    description:
      "The personal agent's latest scan: when it ran, the signals that stood out and why, and the rendered brief when the delivering session persisted. When personal sessions are ephemeral the full brief is not retained anywhere, and this returns the same bounded summary the notification showed. Reading it runs nothing.",
    inputSchema: emptyInputSchema,
    // Fails when the personal agent is null, as `started` throws then. Having no brief yet is
    // another matter, which is left to the status itself.
    call: ({ personalBrief }) => personalBrief(),
  },
  {
    name: "mivo_get_settings",
    description:
      "Mivo's current settings, as the app itself renders them. Secrets are redacted by the same projection the UI uses.",
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("getSettings"),
  },
  {
    name: "mivo_git_context",
    description:
      "Read-only branch and existing worktree choices for the folder explicitly selected in Mivo, or null when it is not a repository.",
    inputSchema: emptyInputSchema,
    // A null answer, which the description promises for a folder that is no repository, goes out
    // as the text "null" and isn't a failure.
    call: ({ ask }) => ask("gitContext"),
  },
  {
    name: "mivo_feeds",
    description:
      'What Mivo has been shipped as data rather than as a release: each delivery feed, the version and revision installed on it, anything newer that has not been taken, the history of what this install has actually run, and whether it takes updates automatically — per item, per feed, or for everything. Change that with mivo_set_settings: `feedUpdates` is keyed by scope, "*", "<feed>" or "<feed>/<id>", and "inherit" defers to the next scope out.',
    inputSchema: emptyInputSchema,
    call: ({ ask }) => ask("feedsStatus"),
  },
  {
    name: "mivo_update_feed",
    description:
      'Check the delivery feeds for newer data now, or take one offered item. With no `item` this performs the same check Mivo makes on its own; with one ("feed/id", as mivo_feeds reports it) it applies that item. It downloads published data and never installs software.',
    inputSchema: takes({ item: text('The item to take, as "feed/id". Omit to check every feed.') }),
    // One tool for two questions, told apart by whether `item` is truthy: missing, null and "" all
    // check the feeds, while "feed/id" takes that item. A text of blanks counts as an item.
    call: ({ ask }, { item }) => (item ? ask("updateFeedItem", textOf(item)) : ask("checkFeeds")),
  },
  {
    name: "mivo_session_model",
    description:
      "Which model a chat's next request goes to, whether that is the chat's own pin or the app default, every model id the picker offers, which of those the endpoint is actually serving, and the effort levels that model offers.",
    inputSchema: takes({ id: text("Session id. Omit to describe the chat that does not exist yet.") }),
    // `id` is optional, yet `sessionModel` is asked with a text either way. The tools that can
    // also be meant for the chat that doesn't exist yet all pass a left-out id on like this,
    // through `textOf`.
    call: ({ ask }, { id }) => ask("sessionModel", textOf(id)),
  },
  {
    name: "mivo_session_approval",
    description:
      "Read or change a session's approval mode. Modes are default, plan, and accept-edits; accept-edits is limited to the session's selected working folder and is not persisted.",
    inputSchema: takes({
      id: text("Session id. Omit to describe or configure the chat that does not exist yet."),
      mode: text("New mode: default, plan, or accept-edits. Omit to read the current mode."),
    }),
    // The key `mode` is there only when a mode was sent, and that tells a change from a mere look.
    // Passing `textOf(mode)` each time would blur the two. An empty string is still a string, so
    // it goes on as a mode.
    call: ({ sessionApproval }, { id, mode }) =>
      sessionApproval({ id: textOf(id), ...(typeof mode === "string" && { mode }) }),
  },
  {
    name: "mivo_start_session",
    description:
      "Start a Mivo session from a prompt. This runs the ordinary Mivo loop: any tool it calls is classified and approved exactly as if the user had typed the prompt.",
    inputSchema: takes(
      {
        prompt: text("What Mivo should do."),
        background: flag("Run as a background job instead of opening the chat window. Defaults to false."),
        model: text(
          "Model id for this session. Omit to use the app default. The session keeps it for later messages.",
        ),
      },
      ["prompt"],
    ),
    // `=== true` makes a missing or null `background` mean the chat window. A prompt of blanks
    // passes the check of arguments, but `startSession` trims it and answers `ok: false`. It also
    // refuses a run in the chat while that is busy, which a client can get round by sending
    // `background: true`.
    call: ({ startSession }, { prompt, background, model }) =>
      startSession({ prompt: textOf(prompt), background: background === true, model: textOf(model) }),
  },
  {
    name: "mivo_start_investigation",
    description:
      "Start an incident investigation in Mivo. The ordinary loop uses the native investigate tool for independent, read-only probes and follows its cited findings to a root-cause hypothesis in the app.",
    inputSchema: takes({ incident: text("Optional incident description or symptoms to investigate.") }),
    call: ({ ask }, { incident }) => ask("startInvestigation", textOf(incident)),
  },
  {
    name: "mivo_describe_connector_error",
    description:
      "Everything Mivo knows about one connector's current failure: its catalog entry, the installation/runtime facts for the component that ran it, and its most recent connection attempt — including a captured tail of its own recent log lines, which often names the real cause (an expired credential, a refused certificate) behind a generic transport error.",
    inputSchema: takes({ id: text("Connector id, as mivo_list_connectors reports it.") }, ["id"]),
    // Takes the way through `describeConnectorError`, which throws when the connectors' area is
    // null. The tool below only passes its question to `ask`, so that check isn't made for it
    // here.
    call: ({ describeConnectorError }, { id }) => describeConnectorError(textOf(id)),
  },
  {
    name: "mivo_ask_about_connector_error",
    description:
      "Start a Mivo session seeded to diagnose one connector's current failure. The ordinary loop calls mivo_describe_connector_error's native counterpart for full context, then explains the likely cause and a concrete fix.",
    inputSchema: takes({ id: text("Connector id, as mivo_list_connectors reports it.") }, ["id"]),
    call: ({ ask }, { id }) => ask("askAboutConnectorError", textOf(id)),
  },
  {
    name: "mivo_set_session_model",
    description:
      "Pin the model a chat sends to, for this message and every later one in that chat. An empty model clears the pin back to the app default.",
    inputSchema: takes(
      {
        id: text(
          "Session id. Omit to pin the chat that does not exist yet; the next session created takes it.",
        ),
        model: text('Model id, or "" to clear the pin.'),
      },
      ["model"],
    ),
    // "" is let through although `model` is required, since the check refuses only a missing or
    // null value. That is needed here: by the description, an empty model is how a pin is cleared.
    call: ({ ask }, { id, model }) => ask("setSessionModel", { id: textOf(id), model: textOf(model) }),
  },
  {
    name: "mivo_set_session_effort",
    description:
      "Choose how much the Morvane model thinks. The levels depend on the model the chat would use: mivo_session_model reports them, and a level from another model's ladder is refused rather than approximated.",
    inputSchema: takes(
      {
        id: text("Session id. Omit for the chat that does not exist yet."),
        effort: text("An effort level id the session's model offers, as mivo_session_model reports them."),
      },
      ["effort"],
    ),
    // Only that `effort` is a text has been checked by now. Which levels there are depends on the
    // model, so the schema can't list them, and the choice is judged by whoever answers
    // `setSessionEffort`.
    call: ({ ask }, { id, effort }) => ask("setSessionEffort", { id: textOf(id), effort: textOf(effort) }),
  },
  {
    name: "mivo_rename_session",
    description: "Retitle a session in the history.",
    inputSchema: takes({ id: text("Session id."), title: text("New title.") }, ["id", "title"]),
    call: ({ ask }, { id, title }) => ask("renameSession", { id: textOf(id), title: textOf(title) }),
  },
  {
    name: "mivo_archive_session",
    description:
      "Archive a session: it stays on disk and keeps its transcript, but drops out of the default history.",
    inputSchema: takes({ id: text("Session id.") }, ["id"]),
    call: ({ ask }, { id }) => ask("archiveSession", textOf(id)),
  },
  {
    name: "mivo_delete_session",
    description: "Delete a session and everything recorded in it. This cannot be undone.",
    inputSchema: takes({ id: text("Session id.") }, ["id"]),
    call: ({ ask }, { id }) => ask("deleteSession", textOf(id)),
  },
  {
    name: "mivo_export_session_trajectory",
    description:
      "Write a bounded, redacted trajectory incident report for one session to Mivo's private export directory under Documents. The result includes the resolved destination. By default screenshot pixels remain local; set include_artifacts to true for an explicit private bundle export with a manifest and SHA-256 digests.",
    inputSchema: takes(
      {
        id: text("Session id."),
        include_artifacts: flag(
          "Explicitly include referenced local artifacts in a bundle directory. Defaults to false.",
        ),
      },
      ["id"],
    ),
    // `=== true` leaves the artifacts out unless they are asked for in so many words: false, null
    // and a missing value all give false. `dry_run` is read the other way round, with `!== false`,
    // because its default is true.
    call: ({ exportSessionTrajectory }, { id, include_artifacts }) =>
      exportSessionTrajectory({ id: textOf(id), includeArtifacts: include_artifacts === true }),
  },
  {
    name: "mivo_set_settings",
    description:
      "Apply a settings patch. Keys outside Mivo's allowlist are dropped by the same validation the settings pane uses, so this cannot write a shape the UI could not.",
    inputSchema: takes({ patch: record('Partial settings object, e.g. {"speculation": false}.') }, ["patch"]),
    // `patch` goes on just as it was sent. `checkToolArguments` looks at the names of the
    // arguments only, not at the keys inside one, so `{"patch": {"x": 1}}` gets as far as
    // `setSettings`, and what becomes of the key is decided there.
    call: ({ setSettings }, { patch }) => setSettings(patch),
  },
];

/** A whole number from 1 to the most there may be. */
function clampCount(value: unknown, { most, otherwise }: { most: number; otherwise: number }): number {
  // `Number.isFinite` converts nothing, so undefined and null give the default, and so does 1e999,
  // which JSON reads as Infinity. Rounding down comes before the clamp, so that the result stays
  // at 1 or more: 0.5 becomes 0 and then 1.
  return Number.isFinite(value) ? clamp(Math.floor(value as number), 1, most) : otherwise;
}
