/*
 * Lets the model record its plan for the current message. Each call hands the whole list of steps
 * to the turn's plan board; the tool then compares how many were sent with how many were kept and
 * tells the model of the difference. The plan lives on the board in the context and not in the
 * tool, and the limits told to the model come from the board's own constants.
 */
import {
  maxPlanStepLength,
  maxPlanSteps,
  planStatuses,
  renderPlan,
} from "../../common/sessions/planBoard.ts";
import { countOf } from "../../common/text/text.ts";
import type { ToolArguments, ToolDefinition } from "../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./files/toolResults.ts";

const name = "update_plan";

/**
 * Counts what was sent, before the board has looked at it. Anything but an array counts as 0, so a
 * summary can be made of malformed arguments too.
 */
const stepsIn = ({ steps }: ToolArguments) => (Array.isArray(steps) ? steps.length : 0);

export function createUpdatePlanTool(): ToolDefinition {
  return {
    name,
    effect: "write",
    description: `State or revise your plan for this message: the ordered steps you intend to take, each with its status. Call it once early for anything that needs more than a couple of tool calls, and again whenever a step's status changes or the plan itself changes. Keep steps short and checkable, at most ${maxPlanSteps} of them. The plan is shown to the user and is what Mivo reports against if this message runs out of room, so an honest 'not started' is worth more than an optimistic 'done'. It does not buy you extra tool calls.`,
    parameters: {
      type: "object",
      properties: {
        steps: {
          type: "array",
          description:
            "The whole plan, in order. Each call replaces the previous plan rather than appending to it.",
          items: {
            type: "object",
            properties: {
              step: { type: "string", description: "What this step does, in a few words." },
              status: {
                type: "string",
                enum: planStatuses,
                description: "pending, active, done or dropped.",
              },
            },
            required: ["step"],
          },
        },
      },
      required: ["steps"],
    },
    tier: "safe",
    stop: "cancel",
    surface: "any",
    effects: [],
    cost: "cheap",
    category: "Plan",
    summarize: (args) => `update plan (${countOf(stepsIn(args), "step")})`,
    run(args, context) {
      // This comes before the board is touched, so a cancelled call leaves the plan as it was.
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      if (!context.plan) return failedResult(name, "no plan board on this turn — carry on without one");
      // From here `steps` means what the board kept, which can be fewer than the arguments held.
      const { revision, steps } = context.plan.update(args.steps);
      // If 9 steps are sent and 7 kept, 2 were dropped. The floor keeps the number from falling
      // below 0 where the arguments were no array and counted as none.
      const dropped = Math.max(0, stepsIn(args) - steps.length);
      // An empty rendering is told in words, so that the model doesn't get a blank answer.
      const kept = renderPlan(steps, "Plan recorded") || "Plan cleared.";
      const lost = `(${countOf(dropped, "step")} not kept: a plan holds at most ${maxPlanSteps} steps of ${maxPlanStepLength} characters, and a step with no text is not one.)`;
      // The loss is spelled out so that the model doesn't take the shortened plan for the one it
      // sent.
      const output = dropped > 0 ? `${kept}\n${lost}` : kept;
      return succeededResult(name, output, { aborted: false, revision, steps, dropped });
    },
    // Results that didn't finish have their own rendering; only when that gives nothing is the
    // plan shown under the tool's name.
    render: (result) => renderUnfinished(result, name) ?? `[${name}]\n${result.output || "(no plan)"}`,
  };
}
