import type { WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Folder } from "../../../shared/controls/icons.ts";
import styles from "./EmptyTranscript.module.css";

/** What stands in place of the rows until there are any. */
export function EmptyTranscript({
  text,
  folder,
  onChooseFolder,
}: {
  text: string;
  folder: WorkingFolderView | null;
  onChooseFolder: () => void;
}) {
  return (
    <div className={styles.empty}>
      <p>{text}</p>
      {folder && (
        <div className={styles.folder} data-tone={folder.tone}>
          <Folder size={15} />
          {folder.text}
          <Button onClick={onChooseFolder}>{folder.usable ? "Change folder" : "Choose folder…"}</Button>
        </div>
      )}
    </div>
  );
}
