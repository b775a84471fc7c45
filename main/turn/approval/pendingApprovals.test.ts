/*
 * Tests the waiting approvals together with the real wait notifier, with a hand-set clock and
 * hand-run reminders in place of timers. Requests are answered directly, by an abort signal or by
 * denying a session or all of them. What was sent and which notices appeared are collected in
 * lists, so their order can be compared too.
 */
import { expect, it } from "vitest";
import { createApprovalWaitNotifier } from "./approvalWaitNotifier.ts";
import { type ApprovalFields, PendingApprovals } from "./pendingApprovals.ts";

const fields: ApprovalFields = {
  sessionId: "chat",
  command: "touch a",
  summary: "touch a",
  shell: true,
  arguments: { shown: [], omitted: 0 },
  tool: "run_command",
  tier: "prompt",
  danger: false,
  reason: null,
  allowlistAction: false,
  curatable: false,
  cost: "moderate",
};

function approvalsAt(clock: { minute: number }) {
  const sent: string[] = [];
  const notices: string[] = [];
  const checks = new Set<() => void>();
  const notifier = createApprovalWaitNotifier({
    notify: ({ title }) => void notices.push(title),
    focused: () => false,
    now: () => clock.minute * 60_000,
    // Holds each repeated check while it is active; ending it removes it, so an empty set means
    // that no reminder is left.
    repeat(check) {
      checks.add(check);
      return () => void checks.delete(check);
    },
  });
  const approvals = new PendingApprovals({
    home: "/home/me",
    notifier,
    send: (message) =>
      void sent.push(
        "approval" in message ? `ask ${message.approval.id}` : `left ${message.approvalResolved.pending}`,
      ),
    ensureWindow: () => {},
    isForeground: (id) => id === "chat",
  });
  return { approvals, sent, notices, checks };
}

it("settles each approval once, by whoever is first", async () => {
  const { approvals, sent } = approvalsAt({ minute: 0 });
  const controller = new AbortController();
  // Each request is registered and sent before its promise is returned, so the ids ap_1 to ap_3
  // follow the order of these lines.
  const [first, second, third] = [
    approvals.requestApproval(fields),
    approvals.requestApproval({ ...fields, sessionId: "task" }, controller.signal),
    approvals.requestApproval(fields),
  ];
  expect(approvals.resolveApproval("ap_1", { verdict: "run" })).toBe(true);
  expect(approvals.resolveApproval("ap_1", { verdict: "deny", source: "human" })).toBe(false);
  // Aborting settles ap_2 at once, which leaves only ap_3 for the chat's denial to count.
  controller.abort();
  expect(approvals.denySessionApprovals("chat")).toBe(1);
  expect(await Promise.all([first, second, third])).toEqual([
    { verdict: "run" },
    { verdict: "deny" },
    { verdict: "deny" },
  ]);
  // The number after "left" is taken once the answered approval is gone. The refused second answer
  // to ap_1 sends nothing.
  expect(sent).toEqual(["ask ap_1", "ask ap_2", "ask ap_3", "left 2", "left 1", "left 0"]);
});

it("reminds the user of what the chat waits for, until it is answered", () => {
  const clock = { minute: 0 };
  const { approvals, notices, checks } = approvalsAt(clock);
  void approvals.requestApproval(fields);
  void approvals.requestApproval({ ...fields, sessionId: "task" });
  // The "task" request is not in the foreground and never registers a check, so each minute adds
  // one notice.
  for (clock.minute of [1, 10]) for (const check of checks) check();
  approvals.denyAll();
  expect(checks.size).toBe(0);
  // The first notice comes at once, at minute 0, and therefore names no waiting time.
  expect(notices).toEqual([
    "Mivo is waiting for you",
    "Mivo is waiting for you — waiting 1 minute",
    "Mivo is waiting for you — waiting 10 minutes",
  ]);
});
