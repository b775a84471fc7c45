/** The program's one current registry of tools, put together anew whenever a source of tools changes. */
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { buildToolRegistry, type ToolRegistryInputs } from "../../tools/registry/toolAssembly.ts";

/** For whom tools are put together: jobs and watches that they start remember it. */
export interface ToolsRequest {
  origin?: { surface: string; conversationId?: string };
  sessionId?: string;
}

export type ToolSource = (request: ToolsRequest) => Partial<ToolRegistryInputs>;

export interface ToolRegistryService {
  /** Replaced whole: ask each time. */
  current(): ToolRegistry;
  /** Adds what an area of the program offers to tools; it counts from the next `rebuild` on. */
  feed(source: ToolSource): void;
  rebuild(): void;
  /** Runs with the present tools, and again after each rebuild. */
  onRebuild(follow: (registry: ToolRegistry) => void): void;
  /** Tools for one turn whose work is to remember where it came from. */
  buildFor(request: ToolsRequest): ToolRegistry;
}

export function createToolRegistryService(): ToolRegistryService {
  const sources: ToolSource[] = [];
  const buildFor = (request: ToolsRequest) =>
    buildToolRegistry(Object.assign({}, ...sources.map((source) => source(request))));
  const followers: ((registry: ToolRegistry) => void)[] = [];
  let registry = buildFor({});
  return {
    current: () => registry,
    feed: (source) => void sources.push(source),
    rebuild() {
      registry = buildFor({});
      for (const follow of followers) follow(registry);
    },
    onRebuild(follow) {
      followers.push(follow);
      follow(registry);
    },
    buildFor,
  };
}
