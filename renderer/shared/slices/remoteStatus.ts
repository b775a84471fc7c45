/*
 * Gives a component the newest remote status, taken from one request on mount and from the
 * presence events that follow.
 */
import { useEffect, useState } from "react";
import type { RemoteStatus } from "../../../common/remote/remoteStatus.ts";
import { usePageApi } from "../state/pageApi.ts";

/** How the user's other devices are doing; null until it is known. */
export function useRemoteStatus(): RemoteStatus | null {
  const api = usePageApi();
  const [status, setStatus] = useState<RemoteStatus | null>(null);
  useEffect(() => {
    // The request may be answered after an event has already told something newer; such an answer
    // is dropped.
    let isNewer = false;
    const end = api.onRemotePresence((told) => {
      isNewer = true;
      setStatus(told);
    });
    void api
      .remoteStatus()
      .then((told) => isNewer || setStatus(told))
      .catch(() => {});
    return end;
  }, [api]);
  return status;
}
