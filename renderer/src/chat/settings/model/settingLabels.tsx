/** What the rows of the settings are called; the search looks there as well. */
import { isValidElement, type ReactNode } from "react";
import { readConsentLabels } from "../../../../../common/settings/readConsentLabels.ts";

/**
 * A label is a plain string, or an element where it needs bold or code. Both kinds go through
 * labelText when only the words are wanted, so a label may use nested markup but should keep its
 * words in the children, not in other props. The explicit {" "} after a bold part is needed: JSX
 * drops a line break together with its indentation, and the bold words would run into the dash.
 * The two labels for reads take their opening words from readConsentLabels, so a change of those
 * words belongs there and only the part in brackets is edited here.
 */
export const settingLabels = {
  account: "Morvane account",
  baseUrl: "Base URL",
  apiKey: "API key",
  model: "Default model",
  morvaneReasoning:
    "Let the Morvane model think before it answers — slower replies, better on multi-step work. Turning it off asks the model to answer straight away.",
  toolsEnabled:
    "Let Mivo use tools — run commands, read and edit files, reach connectors. Turning it off leaves Mivo answering in words alone: it is told it has none, and none are offered to the model.",

  remoteEnabled:
    "Let my other devices run tasks on this computer (they use its apps, sign-ins, and tools; anything beyond safe, read-only steps still asks on the device you're driving from)",
  deviceName: "This device's name",
  relayUrl: "Relay URL",

  autoApproveReads:
    "Run verified read-only tools without asking (what they read may be sent to the AI model)",
  allowContentReads: `${readConsentLabels.contents} (cat, grep, git diff and the like stop asking — what they print goes to the AI model)`,
  allowNetworkReads: `${readConsentLabels.network} (gh, kubectl, npm view; turning this off makes them ask every time)`,
  roundBudget: "Tool-use rounds per message",
  allowlist: "Always-allowed commands",
  feedUpdates: "Feeds",
  mcpServer:
    "Let agents on this computer ask Mivo about itself (any program running as you can read your sessions, settings and what Mivo has learned, and start new sessions)",

  speculation:
    "Suggest likely next actions (learns from your past use; only ever proposes, never runs on its own)",
  personalAgentEnabled:
    "Personal agent (reads your personal material — mail and the like — to triage and propose tasks; anything it acts on runs as an ordinary session under the same approvals as everything else)",
  personalSources: "Personal agent event sources",
  ambientOverlay:
    "Float those suggestions over other apps (a small always-on-top panel; shows actions only, never your screen)",

  customInstructions: "Custom instructions",
  includeProjectAgentsMd: (
    <>
      <b>
        Read this project's <code>AGENTS.md</code>
      </b>{" "}
      — the nearest one at or above the working directory of the task, so it changes with the repository you
      are in. It is how Mivo learns the commands this project actually uses instead of guessing at them. That
      file ships with the repository, so whoever wrote it is writing into Mivo's prompt — as data it reads,
      never as permission it grants: every command it suggests still needs the same approval. Turn this off
      for repositories you don't trust.
    </>
  ),
  includeGlobalAgentsMd: (
    <>
      <b>
        Read your global <code>AGENTS.md</code>
      </b>{" "}
      — the single file beside Mivo's own settings on this computer. It is yours, it applies everywhere, and
      no repository can change it.
    </>
  ),

  voiceEnabled:
    "Use voice with Mivo. Off by default: voice opens the microphone and sends what it hears to a speech provider, so it stays an explicit choice.",
  dictationAutoSend:
    "Run each dictated sentence as its own task the moment you finish saying it (off: dictation only fills the box; you press ⏎)",
  voiceReplies: "Speak the result back when a task was started by voice",
  voiceSpeakRate: "Playback speed",
  voiceSpeakVoice: "Voice",
  liveAutoApproveReads:
    "While in Live, run read-only lookups — calendar, mail, files, pull requests — without asking each time. Turning this off means most Live questions will ask for approval first.",
  liveIdleTimeoutMins: "End Live after silence",
  liveAnnounceExternalJobs:
    "During Live, also speak up when work you started somewhere else — another window, another device, or an earlier Live conversation — finishes, fails, or asks a question. Mivo only speaks about work in projects it knows well; everything else still shows in the notification bell.",
  liveAnnounceExternalAgents: "Background agents and tasks started elsewhere",
  liveAnnounceExternalWatches: "Watches set elsewhere (“tell me when CI goes green”)",

  deepgramKey: "Deepgram API key",

  triggerBarHidden:
    "Show the trigger bar above the composer (hiding it only removes the chips — trigger hotkeys keep working)",

  delegationStrategy: "How Mivo picks a model",
  delegationModels: "The model to delegate to",

  hotkey: "Whole screen",
  hotkeyWindow: "Active window",
  hotkeyContext: "Context only",
  hotkeyText: "Text only",

  activityHistoryEnabled: (
    <>
      <b>Activity History</b> — opt in to a local, macOS-only history of foreground app names and scrubbed
      window-title changes. It never captures screenshots, keystrokes, clicks, clipboard contents, browser
      URLs or page bodies, audio, or microphone input. Browser window titles can still reveal page titles,
      including in private browsing; omit browsers from the include-only list if you don't want that metadata
      recorded. Raw observations stay on this device for at most 48 hours; derived spans remain locally until
      cleared, subject to a bounded 10,000-span cap. Only a short relevant slice is attached to a Morvane
      request you initiate. It cannot reinforce memory, approvals, or tool trust, or prove that an action
      happened.
    </>
  ),
  activityHistoryApps: "Include only these applications",
  shareModelImprovement: (
    <>
      <b>Help improve Morvane AI models</b> — allow this session's prompts and responses to be used in model
      development. Synced from your Morvane account; off means Mivo asks the service not to train on your
      sessions.
    </>
  ),
  shareProductAnalytics: (
    <>
      <b>Help improve Morvane Mivo</b> — record anonymous product-usage interactions (views, clicks — never
      your prompts, tasks, or results) so we can see which features get used. Crash reports ride this share:
      if Mivo crashes, it sends the exception and its stack trace, with home paths folded to <code>~</code>,
      to the Morvane team. Turn this off and the next crash goes unreported.
    </>
  ),
  shareToolSafety: (
    <>
      <b>Help keep Morvane Mivo tools safe</b> — contribute anonymous accept/decline signals to the shared
      safety effort. In exchange, Mivo uses the crowd's signal to rank suggestions; off means neither.
    </>
  ),
  useCommunityInstincts: (
    <>
      <b>Use community instincts in turns</b> — after you ask an explicit question, let supported shared tool
      outcomes weakly order the registered tools Mivo presents to the model. It never starts a task, chooses a
      tool, changes approval, or overrides your own history. Turn this off to ignore cached community priors.
    </>
  ),
  sessionRetentionDays: "Session transcript retention",
  personalSessionsEphemeral: (
    <>
      <b>Personal agent sessions store no logs</b> — personal tasks read personal material like your email, so
      their sessions leave no local transcript, job tail, or memory episode. Turn this off and personal-agent
      sessions are retained like any other session, under the retention window above. Regular sessions are
      unaffected either way.
    </>
  ),
  proactiveContentLogging: (
    <>
      <b>Include contents in proactive session logs</b> — by default, proactive scans tell the Morvane service
      not to log request or response bodies at all, since they read personal material before you've seen what
      was ingested. Turn this on to let the service keep contents for proactive sessions like any other
      traffic. Interactive sessions are unaffected either way.
    </>
  ),
  sessionModelTrace: (
    <>
      <b>Keep detailed local model traces</b> — save the bounded, redacted provider requests and responses
      needed for trajectory inspection. These stay on this computer and are never sent to analytics or a
      remote controller. Turn this off to keep only the ordinary chat and tool history.
    </>
  ),
};

/** What the same rows are called at times, or what stands below them. */
export const otherLabels = {
  delegationModels: "Models Mivo may delegate to",
  activityHistoryEnabled: "Activity History status",
};

/** The words of a label, without its bold face and the like. */
export function labelText(label: ReactNode): string {
  // The end of the recursion: a string is returned as it is, with its spaces. This serves the
  // plain labels, which need no further step, and also the pieces of text inside an element. An
  // element with a single child holds that child directly and not in an array, so the code part
  // around "~" arrives here as "~" after one step.
  if (typeof label === "string") return label;
  // Several children of one element come as an array. They are joined without a separator because
  // the spaces are already part of the pieces; adding one would put gaps inside words or before
  // punctuation. For includeGlobalAgentsMd the bold part yields "Read your global " and
  // "AGENTS.md", and the fragment then adds " " and the text from the dash on, which gives "Read
  // your global AGENTS.md — the single file" and so forth. The index that map passes as well is
  // ignored, since labelText takes one argument.
  if (Array.isArray(label)) return label.map(labelText).join("");
  // A fragment is an element too, so the outer wrapper of a label is opened in the same way as the
  // bold part in it. Nothing is rendered: only the children prop is followed, so a component that
  // makes its own words inside would add none of them. An element without children leads to
  // undefined, and that gives an empty string, as do null and booleans. A number gives an empty
  // string as well, so a figure in a label has to be written as text, the way "48 hours" is, to be
  // kept.
  return isValidElement<{ children?: ReactNode }>(label) ? labelText(label.props.children) : "";
}
