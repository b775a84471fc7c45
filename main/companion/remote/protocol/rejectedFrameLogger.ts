const maxLines = 5;
const windowMs = 60_000;

/** Notes frames that were refused or repaired; a stranger's frames can't fill the log. */
export function rejectedFrameLogger(log: (text: string) => void, now = Date.now): (detail: object) => void {
  let since = 0;
  let count = 0;
  let suppressed = 0;
  return (detail) => {
    if (now() - since >= windowMs) {
      since = now();
      count = 0;
    }
    if (++count > maxLines) {
      suppressed++;
      return;
    }
    const told = { ...detail, ...(suppressed > 0 && { suppressed }) };
    log(`morvane-mivo: rejected a remote frame ${JSON.stringify(told)}`);
    suppressed = 0;
  };
}
