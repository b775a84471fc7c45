/*
 * Builds the tool with which the model reports a capability that no tool has. A call brings the
 * signature and the resources into a normal form, hashes them, hands the gap to the request
 * function, and turns the answer into a text and fields for the caller. Cancellation, bad input
 * and a failing store come back as results rather than exceptions. Each result states that nothing
 * was registered or trusted.
 */
import { errorText, trimmed } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";
import { gapHash, isEmptySignature, normalizedResources, normalizedSignature } from "./gapHash.ts";
import type { ToolRequestAnswer, ToolRequestStore } from "./toolRequestStore.ts";

const name = "request_tool";
/** Nothing that the call does gives the agent more than it had. */
const nothingGranted = { registered: false, trustGranted: false };

/**
 * With both given, request wins over the store. With neither, the tool can still be built, but its
 * calls fail with a message.
 */
export interface RequestToolOptions {
  /**
   * Gets the signature and resources in their normal form and the reason as the model wrote it.
   * The answer may leave out fields; run fills in what it needs.
   */
  request?: (gap: {
    capability_signature: unknown;
    touched_resources: unknown[];
    reason: unknown;
    gap_hash: string;
  }) => Partial<ToolRequestAnswer> | Promise<Partial<ToolRequestAnswer>>;
  store?: ToolRequestStore;
}

/** Lets the agent say what it lacks, instead of making do with the shell. */
export function createRequestToolTool({
  store,
  request = store && ((gap) => store.request(gap)),
}: RequestToolOptions): ToolDefinition {
  return {
    name,
    effect: "write",
    description:
      "Record a missing-capability request when no installed tool can perform the user's task. This only logs and deduplicates the gap for external authoring and validation; it does not create, install, register, enable, or trust a tool. Schedules (every Monday at 9:00) and work on files that arrive in a folder aren't missing: the user sets them up on the Hooks page of the settings, so tell them that instead.",
    parameters: {
      type: "object",
      properties: {
        capability_signature: {
          type: "string",
          description: "Concise capability needed, phrased generically rather than for one scenario.",
        },
        touched_resources: {
          type: "array",
          items: { type: "string" },
          description:
            "Resource classes or concrete targets the capability would touch (files, services, domains, processes).",
        },
        reason: {
          type: "string",
          description: "Short explanation of why the installed tools cannot complete this request.",
        },
      },
      required: ["capability_signature"],
    },
    tier: "prompt",
    stop: "cancel",
    surface: "desktop",
    effects: ["filesystem"],
    cost: "cheap",
    category: "Tools",
    // Works on the raw arguments, before run has checked them, so a missing signature needs words
    // of its own.
    summarize: ({ capability_signature }) =>
      `request tool capability: ${trimmed(capability_signature) || "(missing capability)"}`,
    async run({ capability_signature, touched_resources, reason }, context) {
      // Checked before anything else, so a cancelled call writes nothing and isn't counted.
      const cancelled = cancelledResult(name, context);
      if (cancelled) {
        return { ...cancelled, ...nothingGranted, output: "(cancelled before the request was recorded)" };
      }
      // The extra fields come last; the failed request uses them to pass on its hash.
      const fail = (message: string, more = {}) =>
        failedResult(name, message, { ...nothingGranted, ...more });
      const signature = normalizedSignature(capability_signature);
      // Blank text, an empty list and an empty record all count as missing. Without this check all
      // such calls would be counted together as one gap.
      if (isEmptySignature(signature)) {
        return fail("capability_signature is required; no request was recorded");
      }
      if (!request) return fail("tool-request persistence is unavailable; no request was recorded");
      // This must come before the hash, which is taken of the JSON text, where order and
      // repetition matter: "desk", "Paper", "desk" becomes "Paper", "desk".
      const resources = normalizedResources(touched_resources);
      const hash = gapHash(signature, resources);
      let answer: Partial<ToolRequestAnswer>;
      try {
        // The await has to stand inside the try, or the rejection of an asynchronous request would
        // escape the catch.
        answer = await request({
          capability_signature: signature,
          touched_resources: resources,
          reason,
          gap_hash: hash,
        });
      } catch (error) {
        // The hash is known by now, so the caller can still tell which gap wasn't recorded.
        return fail(`tool request was not recorded: ${errorText(error)}`, { gap_hash: hash });
      }
      const { hits, offerRoutine = false } = answer;
      // Either field is enough to show that the gap was known. If the answer has neither, the
      // request counts as new.
      const reused = answer.reused === true || answer.created === false;
      // The offer names the number of requests, so without hits there is none, even if
      // offerRoutine is true.
      const invitesNaming = offerRoutine && hits !== undefined;
      const state = reused
        ? "already existed; reused the persistent request"
        : "recorded for external authoring and validation";
      const offer = invitesNaming
        ? ` This exact capability has now been asked for ${hits} times — it may be worth growing a routine for the parts of it Mivo already has tools for. If the user takes the offer, ask what they would like to name the skill; left unnamed, it keeps the name the draft gives it.`
        : "";
      // hits and invitesNaming are left out when there is nothing to say, instead of being set to
      // undefined or false. On the third request for a gap the store's answer brings hits 3 and
      // the offer becomes part of the text.
      return succeededResult(
        name,
        `Tool gap ${hash} ${state}.${offer} No tool was installed or registered, and no trust was granted.`,
        {
          gap_hash: hash,
          requested: true,
          reused,
          ...nothingGranted,
          ...(hits !== undefined && { hits }),
          offerRoutine,
          ...(invitesNaming && { invitesNaming }),
        },
      );
    },
    // Unfinished results have a text of their own; for the others renderUnfinished gives nothing
    // and the output is shown as it is, without a fence.
    render: (result) => renderUnfinished(result, name) ?? result.output,
    // It may ask the model to offer a routine.
    told: (result) => (renderUnfinished(result, name) ? "" : result.output),
  };
}
