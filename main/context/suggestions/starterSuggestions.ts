/** Things to ask for that fit the window in front, the machine and the user's role. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { MachineShape } from "../../../common/settings/machineShape.ts";

/**
 * The intent also serves as identity: two rows with the same words count as one suggestion, and
 * the heavier one supplies the reason.
 */
export interface StarterSuggestion {
  intent: string;
  reason: string;
  /** None or one. */
  tools: string[];
  /** It needs a picture of the screen. */
  action?: "capture";
}

/**
 * The weight ranks candidates against each other and is taken off before they are returned.
 */
interface Candidate extends StarterSuggestion {
  weight: number;
}

/** Fields of a row: the ask, why, the tool it will use, and whether it needs a picture. */
type Row = [intent: string, reason: string, tool?: string, action?: "capture"];

/**
 * Each pattern is tried on both the app's name and the window's title, and several may match at
 * once. Word boundaries keep short names from matching inside longer words: "Search" isn't Arc,
 * and "Xcode" isn't VS Code. An empty tool only fills its place so that the action can follow.
 */
const byWindow: [pattern: RegExp, ...rows: Row[]][] = [
  [
    /visual studio code|\bcode\b|vscode/i,
    ["Explain the file open in VS Code", "You're working in VS Code", "read_file"],
    ["Run the tests in this project", "You're working in VS Code", "run_command"],
  ],
  [
    /terminal|iterm|warp|alacritty|\b(?:kitty|ghostty|wezterm)\b/i,
    ["Explain the last command's output", "You're in the terminal", "run_command"],
  ],
  [
    /chrome|safari|firefox|\barc\b|microsoft edge|brave/i,
    ["Summarize the page I'm looking at", "You're browsing the web", "read_file", "capture"],
  ],
  [
    /slack/i,
    ["Catch me up on this thread", "You're in Slack", "read_file", "capture"],
    ["Draft a reply to this Slack thread", "You're in Slack", "", "capture"],
  ],
  [/xcode/i, ["Build and run the current Xcode scheme", "You're working in Xcode", "run_command"]],
];

/**
 * These five weigh more than all but the window's rows. With the usual limit of four they fill
 * whatever the window leaves, so rows for tools, shape and designs show only under a higher limit.
 */
const always: Row[] = [
  ["Grab the text on my screen as a table", "Pull clean text off anything on screen", "read_file", "capture"],
  [
    "Turn what's on my screen into a calendar event",
    "From a poster, email, or message",
    "read_file",
    "capture",
  ],
  ["Catch me up on this thread", "The decisions and who owes what", "read_file", "capture"],
  ["Summarize this into a status update", "Ready to paste", "read_file", "capture"],
  ["Tell me what's on my screen", "Or press the mic and just say it", "read_file", "capture"],
];

/**
 * Used only for a machine of the developer shape that has the program. The order here has no
 * effect, since equal weights are sorted by intent.
 */
const byDeveloperTool: [program: string, row: Row][] = [
  ["git", ["Show recent git activity in this project", "You have git set up", "run_command"]],
  ["gh", ["Open a PR for my current changes", "You have GitHub set up", "run_command"]],
  ["docker", ["Show my running containers", "You have Docker set up", "run_command"]],
  ["node", ["Run the tests in this project", "You have Node.js set up", "run_command"]],
  ["kubectl", ["Show pods in the current namespace", "You have Kubernetes set up", "run_command"]],
  ["python3", ["Run this Python script and explain any errors", "You have Python set up", "run_command"]],
];

/**
 * Each key is compared exactly with the shape from the scan; a shape without a row, such as one
 * not listed here, adds nothing.
 */
const byShape = new Map<string, Row>([
  ["developer", ["Raise a PR for my current work", "Based on how you work", "run_command"]],
  ["creative", ["Draft copy for what I'm working on", "Based on how you work"]],
]);

/**
 * Keys must be in lower case, because the role is lowered before the lookup: "Engineer" finds
 * "engineer".
 */
const byRole = new Map<string, Row>([
  ["engineer", ["Review my uncommitted changes", "Based on your role", "run_command"]],
  ["marketing", ["Draft a social post about what I'm working on", "Based on your role"]],
  ["manager", ["Draft an update for my team on this", "Based on your role"]],
]);

/**
 * Offered when Figma is among the apps, except to the creative shape, which has a row of its own.
 */
const forDesigns: Row = ["Turn this design into copy or specs", "Based on the apps you use"];

/**
 * Every part may be missing. With none of them, the rows that fit anywhere still fill the list.
 */
export interface StarterSituation {
  scan?: MachineShape | null;
  role?: string;
  context?: DesktopContext;
}

/** The best first. The role always has its say. */
export function starterSuggestions(
  { scan, role = "", context = {} }: StarterSituation,
  { max = 4 } = {},
): StarterSuggestion[] {
  const { frontApp = "", windowTitle = "" } = context;
  // A scan that is null or left out counts as a machine with no tools, no apps and no shape.
  const { tools = [], apps = [], shape } = scan ?? {};
  const roleRow = byRole.get(role.toLowerCase());
  const toolRows = shape === "developer" ? byDeveloperTool.filter(([tool]) => tools.includes(tool)) : [];
  const shapeRow = byShape.get(shape ?? "");
  const candidates = [
    ...byWindow
      .filter(([pattern]) => pattern.test(frontApp) || pattern.test(windowTitle))
      .flatMap(([, ...rows]) => rows.map((row) => candidate(6, row))),
    ...always.map((row) => candidate(5, row)),
    ...toolRows.map(([, row]) => candidate(3, row)),
    ...(shapeRow ? [candidate(2, shapeRow)] : []),
    ...(roleRow ? [candidate(2, roleRow)] : []),
    ...(apps.includes("Figma") && shape !== "creative" ? [candidate(2, forDesigns)] : []),
  ];
  // Keeps the heaviest candidate for each intent. In Slack, "Catch me up on this thread" comes
  // with weight 6 and again with 5, and the one that names Slack stays. At equal weight the
  // earlier one stays. A missing entry counts as 0, so a weight must be above 0 to get in at all.
  const best = new Map<string, Candidate>();
  for (const next of candidates) {
    if ((best.get(next.intent)?.weight ?? 0) < next.weight) best.set(next.intent, next);
  }
  // Intents are unique by now, so comparing them settles every tie and the same situation gives
  // the same order.
  const taken = [...best.values()]
    .sort((one, other) => other.weight - one.weight || (one.intent < other.intent ? -1 : 1))
    .slice(0, max);
  // Taken from the map, not built anew, because the check below compares objects. If another row
  // with the same intent weighed more, that one stands for the role.
  const fromRole = roleRow && best.get(roleRow[0]);
  // A role row weighs 2 and would seldom get in by itself, so it replaces the last one taken. With
  // a single place, the best suggestion keeps it.
  if (fromRole && taken.length > 1 && !taken.includes(fromRole)) taken.splice(-1, 1, fromRole);
  return taken.map(({ weight: _, ...suggestion }) => suggestion);
}

function candidate(weight: number, [intent, reason, tool, action]: Row): Candidate {
  // Without an action the key is left out altogether, not set to undefined.
  return { weight, intent, reason, tools: tool ? [tool] : [], ...(action && { action }) };
}
