/** Marks the results of calls that ran side by side; the last of them says how long all took together. */
export interface BatchStamp {
  stamp(): { batch: string; batchMs?: number };
}

export function createBatchStamp(batch: string, size: number, now: () => number): BatchStamp {
  const startedAt = now();
  let stamped = 0;
  return {
    stamp() {
      stamped++;
      return stamped < size ? { batch } : { batch, batchMs: Math.max(0, now() - startedAt) };
    },
  };
}
