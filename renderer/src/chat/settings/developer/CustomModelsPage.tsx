/** Models of a developer's own, each at its own address. */
import { useEffect, useState } from "react";
import type { CustomModel } from "../../../../../common/settings/settings.ts";
import { Button, IconButton } from "../../../../shared/controls/controls.tsx";
import { Plus, Trash2 } from "../../../../shared/controls/icons.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { useSettingsPanel } from "../rows/panelContext.ts";
import { SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./DeveloperPages.module.css";

/**
 * Each entry holds the property of CustomModel, the caption and the placeholder. The const
 * assertion keeps the first one a literal type, which lets model[field] and the computed key in
 * onChange pass the type check.
 */
const fields = [
  ["label", "Label", "my-variant"],
  ["url", "URL", "https://models.example/some-model/v1/chat/completions"],
  ["variant", "Variant", "some-model-h200-fp8-v1"],
] as const;

/**
 * Makes two lists comparable by content. The fields are written as arrays in a fixed order, so
 * neither the order of properties nor an extra property counts: a row with label "a", url "u" and
 * no variant text gives [["a","u",""]].
 */
const textOf = (models: readonly CustomModel[]) =>
  JSON.stringify(models.map(({ label, url, variant }) => [label, url, variant]));

/**
 * What is typed lives in the local state only; the panel learns of it when save hands over the
 * whole list.
 */
export function CustomModelsPage() {
  const panel = useSettingsPanel();
  const saved = useStore(panel.store, (state) => state.customModels);
  const [models, setModels] = useState(saved);
  // A string is compared by value in the dependency list below, where the array would be compared
  // by identity and reset the rows whenever an equal list arrived.
  const savedText = textOf(saved);
  // Any other setting that is saved brings the same list again, and must not undo what is being written.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => setModels(saved), [savedText]);

  // Sends the rows as they stand and lets the panel decide what is kept. After an error the rows
  // are left alone, so the user can correct them and press again.
  async function save() {
    await panel.onSaveCustomModels(models);
    // Read from the store and not from "saved", which in this closure still holds the list of the
    // render in which the button was pressed. Take one saved row and a blank one added: if the
    // blank one is dropped, savedText is what it was, the effect above does not run, and only the
    // setModels below removes the row.
    const { customModels, status } = panel.store.get();
    // Rows that can't be used are gone, also when that leaves the list as it was.
    if (status.kind !== "error") setModels(customModels);
  }

  // The rows are replaced through with, toSpliced and spreading, never changed in place, because
  // the local list starts out as the very array that the store holds. The save button compares
  // texts, so typing a letter and deleting it again disables it once more.
  return (
    <SettingsSection
      id="dev:models"
      bare
      subtitle="Extra models for the chat model switcher, each pointed at its own endpoint. This page exists in local dev builds only, and nothing here changes the endpoint on the Account page."
    >
      <div className={styles.page}>
        {models.length === 0 && (
          <p>
            No custom models. Add one and it appears in the model switcher beside the models this build ships.
          </p>
        )}
        {models.map((model, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing else that stays while it is typed
          <div key={index} className={styles.model}>
            {fields.map(([field, label, placeholder]) => (
              <label key={field}>
                {label}
                <input
                  placeholder={placeholder}
                  spellCheck={false}
                  value={model[field]}
                  onChange={({ target }) =>
                    setModels(models.with(index, { ...model, [field]: target.value }))
                  }
                />
              </label>
            ))}
            <IconButton
              label={`Remove ${model.label || "row"}`}
              onClick={() => setModels(models.toSpliced(index, 1))}
            >
              <Trash2 size={14} />
            </IconButton>
          </div>
        ))}
        <div className={styles.bar}>
          <Button onClick={() => setModels([...models, { label: "", url: "", variant: "" }])}>
            <Plus size={14} /> Add model
          </Button>
          <Button kind="primary" disabled={textOf(models) === savedText} onClick={() => void save()}>
            Save models
          </Button>
        </div>
        <p>
          Requests for a row go to its URL — paste the full completions endpoint or just its base, either
          works — and carry <code>X-Morvane-Variant</code> when a variant is set. The model name sent is the
          first path segment of the URL, so <code>…/some-model/v1/chat/completions</code> sends{" "}
          <code>some-model</code>. A row missing a label or a usable http(s) URL is dropped when you save.
        </p>
      </div>
    </SettingsSection>
  );
}
