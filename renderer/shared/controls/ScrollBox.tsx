import { type ComponentProps, type ElementType, useEffect, useRef, useState } from "react";
import { countOf } from "../../../common/text/text.ts";

/**
 * Something that may be larger than its place: whoever has no mouse reaches and scrolls it with the keyboard. What must
 * be read whole tells that there is more, since some systems hide the bar beside it.
 */
export function ScrollBox({
  as: Box = "div",
  label,
  tellsMore = false,
  ...props
}: ComponentProps<"div"> & { as?: "div" | "pre"; label: string; tellsMore?: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  const [isScrolled, setScrolled] = useState(false);
  const [lines, setLines] = useState(0);
  useEffect(() => {
    const element = box.current;
    if (!element || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(() => {
      setScrolled(
        element.scrollWidth > element.clientWidth + 1 || element.scrollHeight > element.clientHeight + 1,
      );
      if (tellsMore) setLines(element.textContent.trimEnd().split("\n").length);
    });
    observer.observe(element);
    // What it holds may grow without it.
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    return () => observer.disconnect();
  }, [tellsMore]);
  const Tag = Box as ElementType;
  return (
    <>
      <Tag ref={box} {...(isScrolled && { tabIndex: 0, role: "group", "aria-label": label })} {...props} />
      {isScrolled && tellsMore && (
        <small>{`${countOf(lines, "line")}, scroll to read ${lines === 1 ? "it" : "them"} all`}</small>
      )}
    </>
  );
}
