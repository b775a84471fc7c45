/** For what is asked for in bursts: one run is under way, and one more follows for all who asked meanwhile. */
export function oneAtATime(run: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let isWanted = false;
  const runAll = async () => {
    do {
      isWanted = false;
      await run();
    } while (isWanted);
  };
  return () => {
    if (running) isWanted = true;
    else {
      running = runAll().finally(() => {
        running = null;
      });
    }
    return running;
  };
}
