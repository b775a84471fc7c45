import { createContext, memo, type ReactNode, useCallback, useContext, useEffect, useState } from "react";
import { ChevronDown, ChevronRight, Wrench } from "../../../../shared/controls/icons.ts";
import styles from "../rowParts/Transcript.module.css";

const KeepOpen = createContext<() => void>(() => {});

/** Keeps the group open around something that the user has opened in it. */
export function useKeepGroupOpen(): () => void {
  return useContext(KeepOpen);
}

export interface ToolGroupProps {
  summary: string;
  showToggle: boolean;
  defaultOpen: boolean;
  /** Somebody asks for one of its calls. */
  isWanted: boolean;
  children: ReactNode;
}

/** One run of tool calls. */
export function ToolGroup({ summary, showToggle, defaultOpen, isWanted, children }: ToolGroupProps) {
  const [choice, setChoice] = useState<boolean | null>(null);
  const open = choice ?? defaultOpen;
  const keepOpen = useCallback(() => setChoice(true), []);
  useEffect(() => {
    if (isWanted) setChoice(true);
  }, [isWanted]);
  return (
    <section className={styles.group}>
      {showToggle && <GroupToggle summary={summary} open={open} onToggle={setChoice} />}
      {open && <KeepOpen value={keepOpen}>{children}</KeepOpen>}
    </section>
  );
}

/** Every event draws all groups again; this spares them their icons. */
const GroupToggle = memo(function GroupToggle({
  summary,
  open,
  onToggle,
}: {
  summary: string;
  open: boolean;
  onToggle: (open: boolean) => void;
}) {
  return (
    <button type="button" className={styles.toggle} aria-expanded={open} onClick={() => onToggle(!open)}>
      {open ? <ChevronDown size={14} /> : <ChevronRight size={14} />}
      <Wrench size={14} />
      {summary}
    </button>
  );
});
