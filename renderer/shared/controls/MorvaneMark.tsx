import styles from "./MorvaneMark.module.css";

/** The brand mark; the caller's class sets its size. */
export function MorvaneMark({ className = "" }: { className?: string }) {
  return <span role="img" aria-label="Morvane" className={`${styles.mark} ${className}`} />;
}
