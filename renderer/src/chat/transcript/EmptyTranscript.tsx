/*
 * Fills an empty chat with a line of text, the working folder and some suggested requests. It
 * keeps no state: choices go to the parent through callbacks, and the page API is used just to
 * warm up when the pointer comes over a suggestion. A failed warm-up is ignored, since the click
 * doesn't depend on it.
 */
import type { SuggestedIntent } from "../../../../common/pages/pageRecords.ts";
import type { WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Folder } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { suggestionLabel } from "../../../shared/text/suggestionLabel.ts";
import styles from "./EmptyTranscript.module.css";

/** What stands in place of the rows until there are any. */
export function EmptyTranscript({
  text,
  workingDirectory,
  suggestions,
  onSuggest,
  onChooseWorkingDirectory,
}: {
  text: string;
  /**
   * Null leaves the folder line out. A folder that isn't usable is still shown, with a button that
   * asks to choose one.
   */
  workingDirectory: WorkingFolderView | null;
  /**
   * Intents serve as React keys, so they must differ from one another.
   */
  suggestions: readonly SuggestedIntent[];
  /**
   * The destination is the suggestion's locator, and undefined where it has none.
   */
  onSuggest: (intent: string, destination?: string) => void;
  onChooseWorkingDirectory: () => void;
}) {
  const api = usePageApi();
  return (
    <div className={styles.empty}>
      <p>{text}</p>
      {workingDirectory && (
        <div className={styles.folder} data-tone={workingDirectory.tone}>
          <Folder size={15} />
          {workingDirectory.text}
          <Button onClick={onChooseWorkingDirectory}>
            {workingDirectory.usable ? "Change folder" : "Choose folder…"}
          </Button>
        </div>
      )}
      {suggestions.length > 0 && (
        <div className={styles.suggestions}>
          {suggestions.map((suggestion) => (
            <Button
              key={suggestion.intent}
              onPointerEnter={() => void api.warm().catch(() => {})}
              onClick={() => onSuggest(suggestion.intent, suggestion.destination?.locator)}
            >
              {suggestionLabel(suggestion)}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}
