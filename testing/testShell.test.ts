import { runShellCases } from "./shellCases.ts";
import { createTestShell } from "./testShell.ts";

runShellCases("test shell", async () => {
  const shell = createTestShell();
  shell.fire("ready");
  const globals: Record<string, unknown> = {};
  return {
    shell,
    // A page's own globals are kept apart from the test's.
    inPage(window, expression) {
      const scope = new Proxy(globals, {
        has: (_, name) => name === "mivo" || name in globals,
        get: (_, name) => (name === "mivo" ? shell.page(window) : globals[name as string]),
      });
      const run = new Function("scope", "globalThis", `with (scope) { return (${expression}); }`);
      return Promise.resolve(run(scope, globals));
    },
    end: async () => {},
  };
});
