/** A remark plugin: dollars with a blank inside them, or a digit after them, are prices and stay text. */
interface Node {
  type: string;
  value?: string;
  children?: Node[];
  position?: { start: { offset?: number }; end: { offset?: number } };
}

export function moneyIsNoMath() {
  return (tree: unknown, file: { value: unknown }) => restore(tree as Node, String(file.value));
}

function restore(node: Node, source: string): void {
  node.children = node.children?.map((child) => {
    if (child.type !== "inlineMath") {
      restore(child, source);
      return child;
    }
    const [start = 0, end = 0] = [child.position?.start.offset, child.position?.end.offset];
    const raw = source.slice(start, end);
    const isSingle = raw.startsWith("$") && !raw.startsWith("$$");
    const isPrice = /^\$\s|\s\$$/.test(raw) || /^\d/.test(source.slice(end, end + 1));
    return isSingle && isPrice ? { type: "text", value: raw } : child;
  });
}
