import { useEffect, useRef } from "react";
import styles from "./rowParts/Transcript.module.css";

export interface EarlierRowsProps {
  /** A row that isn't there yet is looked for. */
  isWanted: boolean;
  onReadEarlier: () => void;
}

/** Stands above the first rows of a long chat, and has earlier ones read before the user comes there. */
export function EarlierRows({ isWanted, onReadEarlier }: EarlierRowsProps) {
  const reach = useRef<HTMLElement>(null);
  useEffect(() => {
    if (isWanted) onReadEarlier();
    if (isWanted || !reach.current) return;
    // It goes on looking: after a read that failed, the user's next way up is another try.
    const observer = new IntersectionObserver((entries) => {
      if (entries.at(-1)?.isIntersecting) onReadEarlier();
    });
    observer.observe(reach.current);
    return () => observer.disconnect();
  }, [isWanted, onReadEarlier]);
  return (
    <div className={styles.earlier} aria-hidden="true">
      <i ref={reach} />
    </div>
  );
}
