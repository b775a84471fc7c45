import { useEffect, useState } from "react";

const refreshMs = 30_000;
const firstMarkMs = 60_000;

/** How long something has been waiting, in steps that are worth showing. */
export function useWaitedTimer(active: boolean): number {
  const [waited, setWaited] = useState(0);
  useEffect(() => {
    setWaited(0);
    if (!active) return;
    const start = Date.now();
    const update = () => setWaited(Date.now() - start);
    const every = setInterval(update, refreshMs);
    const first = setTimeout(update, firstMarkMs);
    return () => {
      clearInterval(every);
      clearTimeout(first);
    };
  }, [active]);
  return waited;
}
