import { medianMs, report } from "../../../testing/bench.ts";
import { harmlessRepositories } from "../../../testing/harmlessRepositories.ts";
import { gateCommand, gatedRepositories } from "./commandGate.ts";

const pieces = {
  "many harmless commands": "git log --oneline -5 && ls -la src | wc -l; ",
  "one command with many words": "src/components/part.ts ",
  "many quotes": `echo "a 'b' c" 'd' `,
};
const allowlist = ["npm test", "python a.py (in /p)", "build commands (in /p)", "write commands (in /p)"];
for (const [name, piece] of Object.entries(pieces)) {
  const line = `ls ${piece.repeat(1000 / piece.length)}`;
  const repositories = harmlessRepositories(gatedRepositories(line, "/p"));
  const judge = () => gateCommand(line, { cwd: "/p", allowlist, repositories });
  report(`a line of 1,000 characters, ${name}`, await medianMs(judge, 200), "ms");
}
