/** The models that write routines: the coding agent that the user chose, and the program's own. Neither ever throws. */
import { isAbsolute } from "node:path";
import type { FrontierConfig } from "../../../../common/tools/services.ts";
import type { ModelClient } from "../../../core/model/modelClient.ts";
import { getDelegationTarget } from "../../../safety/agents/delegationTargets.ts";
import { authorizeFrontierDispatch } from "../../../safety/agents/frontierDispatch.ts";
import type { AuthorFunction } from "./routineAuthor.ts";

const authorization = { id: "routine-authoring", source: "user-routine-authoring" };

/** The agent only reads, and only in the given folder. */
export function frontierRoutineAuthor(chosen: () => FrontierConfig | undefined): AuthorFunction {
  // Each way of failing ends in an empty text, upon which createRoutineAuthor turns to its next
  // author.
  return async ({ system, user, cwd = "", signal }) => {
    try {
      // Asked anew for each request and inside the try, so a lookup that throws counts as having
      // no agent.
      const { target = "", runner, model, effort } = chosen() ?? {};
      const credential = getDelegationTarget(target)?.credential;
      // A relative folder, a missing runner or a target without a known credential ends the
      // attempt before anything is dispatched.
      if (!isAbsolute(cwd) || !runner || !credential) return "";
      const { effective } = authorizeFrontierDispatch({
        requested: {
          version: 1,
          operations: ["filesystem.read", "process.execute"],
          destinations: [cwd],
          credentials: [credential],
          network: true,
          delegationDepth: 0,
        },
        target,
        cwd,
        authorization,
      });
      // The run carries the contract that came back from authorization, not the one that was
      // requested.
      const run = { cwd, signal, model, effort, capabilityContract: effective };
      const { exitCode, aborted, output } = await runner(target, `${system}\n\n${user}`, run);
      // Output of a failed or aborted run is discarded, as it may hold only part of a plan.
      return exitCode === 0 && !aborted ? output : "";
    } catch {
      return "";
    }
  };
}

export function inferenceRoutineAuthor(client: () => Pick<ModelClient, "chat">): AuthorFunction {
  return async ({ system, user, signal }) => {
    try {
      const messages = [
        { role: "system" as const, content: system },
        { role: "user" as const, content: user },
      ];
      // Temperature 0 keeps answers to the same request as alike as the model allows. A reply that
      // reaches the token limit is cut there and may no longer parse.
      const reply = await client().chat(messages, [], {
        signal,
        request: { max_tokens: 1536, temperature: 0 },
      });
      // Content can be something other than text, which counts as no answer.
      return typeof reply.content === "string" ? reply.content : "";
    } catch {
      return "";
    }
  };
}
