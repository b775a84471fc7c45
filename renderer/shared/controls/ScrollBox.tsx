import { type ComponentProps, type ElementType, useEffect, useRef, useState } from "react";

/** Something that may be larger than its place: whoever has no mouse reaches and scrolls it with the keyboard. */
export function ScrollBox({
  as: Box = "div",
  label,
  ...props
}: ComponentProps<"div"> & { as?: "div" | "pre"; label: string }) {
  const box = useRef<HTMLDivElement>(null);
  const [isScrolled, setScrolled] = useState(false);
  useEffect(() => {
    const element = box.current;
    if (!element || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(() =>
      setScrolled(
        element.scrollWidth > element.clientWidth + 1 || element.scrollHeight > element.clientHeight + 1,
      ),
    );
    observer.observe(element);
    // What it holds may grow without it.
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    return () => observer.disconnect();
  }, []);
  const Tag = Box as ElementType;
  return (
    <Tag ref={box} {...(isScrolled && { tabIndex: 0, role: "group", "aria-label": label })} {...props} />
  );
}
