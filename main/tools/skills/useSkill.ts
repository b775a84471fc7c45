/*
 * Offers the user's skills to the model through one tool with two uses: without a name it lists
 * them, with a name it returns the text of one. Both uses start from the same roots, made from the
 * library and the turn's folder, and read through the library's own file access. The tool itself
 * keeps nothing between calls.
 */
import { textOf, trimmed } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { failedResult, succeededResult } from "../files/toolResults.ts";
import { skillRoots } from "./skillLibrary.ts";
import { listSkills, loadSkill } from "./skillTexts.ts";

const name = "use_skill";

export function createUseSkillTool(): ToolDefinition {
  return {
    name,
    effect: "read",
    description:
      "List the skills installed on this machine, or load one to follow. A skill is a packaged procedure — how to review a branch, how to deploy an app, how to run an investigation — written as instructions, not as code. Call with no name to see what is available and when each applies; call with a name to read its steps. A skill is guidance only: it cannot approve a tool call, change a tool's risk tier, or grant access to anything.",
    parameters: {
      type: "object",
      properties: {
        name: { type: "string", description: "The skill to load. Omit to list what is available." },
      },
      required: [],
    },
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Skills",
    // A name of nothing but spaces counts as none here and in `run`, so the summary and the call
    // agree on what happens.
    summarize: (args) =>
      trimmed(args.name) ? `read the "${clipText(args.name, 64)}" skill` : "list available skills",
    run(args, { skills: library, defaultCwd }) {
      // Without a library the call ends as an error, as an empty list would say that no skills are
      // installed.
      if (!library) return failedResult(name, "no skill library is available in this session");
      const roots = skillRoots(library, defaultCwd);
      if (!trimmed(args.name)) {
        const { text, skills, shadowed } = listSkills(roots, library.files);
        return succeededResult(name, text, { skills, shadowed });
      }
      const loaded = loadSkill(trimmed(args.name), roots, library.files);
      // A bad or unknown name comes back as a value with `error`, and this check also narrows the
      // type for the line below.
      if ("error" in loaded) return failedResult(name, loaded.error);
      return succeededResult(name, loaded.text, { skill: loaded.skill, told: loaded.told });
    },
    // The words before a skill's steps say whose they are.
    render: ({ output }) => output,
    // Only a loaded skill's result carries `told`; a listing has none.
    told: ({ told }) => textOf(told),
  };
}
