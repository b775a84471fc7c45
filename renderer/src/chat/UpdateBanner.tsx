/*
 * Shows a banner once an update is known, and installs or downloads it on a press. The offer comes
 * from a subscription or from a question asked on mount; a pushed one wins over a later answer.
 * Without an offer nothing is drawn.
 */
import { useEffect, useState } from "react";
import type { UpdateOffer } from "../../../common/updateOffer.ts";
import { Button } from "../../shared/controls/controls.tsx";
import { usePageApi } from "../../shared/state/pageApi.ts";
import styles from "./MainPane.module.css";

/** Offers a newer version of the program. */
export function UpdateBanner() {
  const api = usePageApi();
  const [update, setUpdate] = useState<UpdateOffer | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  useEffect(() => {
    const end = api.onUpdateAvailable(setUpdate);
    // The program looks for one while this page still loads, or long before.
    api.updateOffer().then(
      (offer) => setUpdate((known) => known ?? offer),
      () => {},
    );
    return end;
  }, [api]);
  if (!update) return null;

  async function install() {
    setBusy(true);
    setError("");
    // A rejected call becomes null and is treated like the strategy "none": both show the error
    // and leave the button free for another try.
    const outcome = await api.installUpdate().catch(() => null);
    setBusy(false);
    if (!outcome || outcome.strategy === "none")
      setError("The update couldn't be fetched — try again later.");
  }

  return (
    <div className={styles.offer} role="status">
      Morvane Mivo {update.latestVersion} is available.
      <Button disabled={isBusy} onClick={() => void install()}>
        {update.signed ? "Install and Relaunch" : "Download"}
      </Button>
      {error}
    </div>
  );
}
