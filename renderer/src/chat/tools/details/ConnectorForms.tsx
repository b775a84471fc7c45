/** What the user may type in for a connector: a client of their own for its sign-in, and its values. */
import { useEffect, useState } from "react";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { textOf } from "../../../../../common/records.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import rows from "../../settings/rows/SettingRows.module.css";
import { OutsideLink } from "../cards/pieces.tsx";
import styles from "./Details.module.css";

/**
 * Has three faces: a note that the shipped app is used, a note that the user's own is stored, and
 * the form. `isReplacing` opens the form from either note. With "manual" registration and no
 * client yet, the form shows at once, as there is nothing else to sign in with.
 */
export function ConnectorClientBox({
  connector: { id, title, auth },
  onSave,
}: {
  connector: ConnectorListEntry;
  onSave(id: string, clientId: string, clientSecret: string): void;
}) {
  // The state stands above the early returns because React needs the same hooks in the same order
  // on every render.
  const [clientId, setClientId] = useState("");
  const [clientSecret, setClientSecret] = useState("");
  const [isReplacing, setReplacing] = useState(false);
  // Without `auth` all four are undefined, and the next check then shows nothing.
  const { clientRegistration, clientSetup, hasClient, secureStorage } = auth ?? {};
  if (clientRegistration !== "manual" && clientRegistration !== "shipped") return null;
  if (clientRegistration === "shipped" && !hasClient && !isReplacing) {
    return (
      <section className={styles.box} aria-label="OAuth app">
        <p>Mivo signs in with its own app — no client ID or secret to paste.</p>
        <div>
          <Button onClick={() => setReplacing(true)}>Use your own app</Button>
        </div>
      </section>
    );
  }
  // Reached for both kinds of registration, since a user's own client may also take the place of a
  // shipped one.
  if (hasClient && !isReplacing) {
    return (
      <section className={styles.box} aria-label="OAuth app">
        <p>Using your own OAuth app, stored encrypted on this device.</p>
        <div>
          <Button onClick={() => setReplacing(true)}>Replace</Button>
        </div>
      </section>
    );
  }
  // Hands on the trimmed values and then empties both boxes, so the secret doesn't linger in the
  // component's state and "Replace" later opens an empty form. It doesn't wait for the outcome:
  // the note about the stored app appears once an entry with `hasClient` arrives.
  const save = () => {
    onSave(id, clientId.trim(), clientSecret.trim());
    setClientId("");
    setClientSecret("");
    setReplacing(false);
  };
  // Only the ID is required. `secureStorage` must be exactly true, so an undefined value also
  // keeps the button disabled.
  const canSave = clientId.trim() !== "" && secureStorage === true;
  return (
    <section className={styles.box} aria-label="OAuth app">
      {clientSetup && (
        <p>
          {clientSetup.note}{" "}
          {clientSetup.url && <OutsideLink url={clientSetup.url}>Open the console</OutsideLink>}
        </p>
      )}
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          if (canSave) save();
        }}
      >
        <input
          className={rows.field}
          aria-label={`${title} client ID`}
          placeholder="Client ID"
          autoComplete="off"
          spellCheck={false}
          value={clientId}
          onChange={({ target }) => setClientId(target.value)}
        />
        <input
          className={rows.field}
          type="password"
          aria-label={`${title} client secret`}
          placeholder="Client secret"
          autoComplete="off"
          value={clientSecret}
          onChange={({ target }) => setClientSecret(target.value)}
        />
        <Button type="submit" kind="primary" disabled={!canSave}>
          Save app credentials
        </Button>
      </form>
    </section>
  );
}

/**
 * Used when an entry has no saved values; each field then compares with an empty text.
 */
const noValues: Readonly<Record<string, string>> = {};

/**
 * Keeps a draft of the values beside the saved ones and offers to save only while the two differ.
 * Saving leaves the draft as it is; the button goes quiet when the list brings the new values
 * back.
 */
export function ConnectorConfigForm({
  connector: { id, title, config },
  busy,
  onSave,
}: {
  connector: ConnectorListEntry;
  busy: boolean;
  onSave(id: string, values: Record<string, string>): void;
}) {
  const { fields = [], values: saved = noValues } = config ?? {};
  const [values, setValues] = useState(saved);
  // Each list that arrives brings equal values anew, and what is being typed must outlast it.
  const savedText = JSON.stringify(saved);
  // Runs on mount and whenever the content of the saved values changes, and then replaces the
  // whole draft, including fields that are still being edited. With {"REGION":"north"} arriving
  // twice the text is the same, so a typed "south" stays.
  useEffect(() => setValues(JSON.parse(savedText)), [savedText]);
  // Has to come after the hooks, as the number of fields may change between renders.
  if (fields.length === 0) return null;
  // A missing value and an empty one count as equal, so clearing a field that was never set is no
  // change. Going from "north" to "south" is one, and typing "north" again undoes it.
  const isChanged = fields.some(({ key }) => (values[key] ?? "") !== (saved[key] ?? ""));
  return (
    <form
      className={`${styles.box} ${styles.form}`}
      onSubmit={(event) => {
        event.preventDefault();
        // Checked here as well as on the button, so the rule holds however the form is submitted.
        // The copy carries all keys of the draft, also any that no field shows.
        if (isChanged && !busy) onSave(id, { ...values });
      }}
    >
      <h3>Configuration</h3>
      {fields.map(({ key, label, placeholder, description }) => (
        <label key={key}>
          {textOf(label) || key}
          <input
            className={rows.field}
            aria-label={`${title} ${textOf(label) || key}`}
            placeholder={textOf(placeholder)}
            spellCheck={false}
            value={values[key] ?? ""}
            onChange={({ target }) => setValues({ ...values, [key]: target.value })}
          />
          {textOf(description) && <small>{textOf(description)}</small>}
        </label>
      ))}
      <Button type="submit" kind="primary" disabled={busy || !isChanged}>
        {busy ? "Reconnecting…" : "Save and reconnect"}
      </Button>
      <p className={styles.muted}>
        Saving relaunches this connector with these values. Blank leaves the variable unset, so whatever
        Mivo's own environment carries applies.
      </p>
    </form>
  );
}
