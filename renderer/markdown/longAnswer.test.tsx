// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import MarkdownView from "./MarkdownView.tsx";

const list = "- item\n  1. inner\n".repeat(200);
const table = `| A |\n|---|\n${"| cell |\n".repeat(400)}`;
const code = `\`\`\`\n${"some code\n".repeat(1000)}\`\`\``;

test("a long list, table or code comes in steps, and is one all the same", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = createRoot(document.body);
  act(() => page.render(<MarkdownView text={`${list}\n${table}\n${code}`} />));
  const count = (selector: string) => document.querySelectorAll(selector).length;
  const codeLines = () => document.querySelector("pre")?.textContent?.match(/some code/g)?.length;
  await act(() => vi.waitFor(() => expect(codeLines()).toBe(1000), 5000));
  expect([count("div > ul"), count("div > ul > li"), count("ul > li > ol > li")]).toEqual([1, 200, 200]);
  expect([count("table"), count("tbody > tr"), count("pre")]).toEqual([1, 400, 1]);
  act(() => page.unmount());
});
