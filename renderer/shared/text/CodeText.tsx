/** A plain text in which `commands` stand out as code. */
export function CodeText({ children }: { children: string }) {
  return (
    children
      .split(/`([^`\n]+)`/)
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have nothing else to be told apart by
      .map((piece, index) => (index % 2 === 1 ? <code key={index}>{piece}</code> : piece))
  );
}
