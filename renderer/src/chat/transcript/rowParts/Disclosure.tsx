import { type ReactNode, useState } from "react";
import { ChevronDown, ChevronRight } from "../../../../shared/controls/icons.ts";
import styles from "./Transcript.module.css";

/** A button that shows and hides what follows it. */
export function Disclosure({
  closed,
  opened = closed,
  defaultOpen = false,
  onOpen,
  children,
}: {
  closed: string;
  opened?: string;
  defaultOpen?: boolean;
  onOpen?: () => void;
  children: ReactNode;
}) {
  /** Null until it is first open; from then on the content stays, at the most hidden. */
  const [open, setOpen] = useState<boolean | null>(defaultOpen || null);
  return (
    <div>
      <button
        type="button"
        className={styles.toggle}
        aria-expanded={open === true}
        onClick={() => {
          if (!open) onOpen?.();
          setOpen(!open);
        }}
      >
        {open ? <ChevronDown size={14} /> : <ChevronRight size={14} />}
        {open ? opened : closed}
      </button>
      {open !== null && <div hidden={!open}>{children}</div>}
    </div>
  );
}
