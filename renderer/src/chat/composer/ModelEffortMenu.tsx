/** The model and how long it may think, for this chat. */
import { type ReactNode, useState } from "react";
import type { SessionModelView } from "../../../../common/sessionRecords.ts";
import { Brain, ChevronDown, ChevronRight } from "../../../icons.ts";
import { MenuItem, PopUpMenu } from "../../../PopUpMenu.tsx";
import styles from "./Composer.module.css";
import { appDefaultLabel, modelChoices, modelLabel, modelServingState } from "./pickerChoices.ts";

export interface ModelEffortMenuProps {
  view: SessionModelView;
  /** The empty text is the program's own choice. */
  onChooseModel: (id: string) => void;
  onChooseEffort: (id: string) => void;
}

type SubMenu = "model" | "effort";

export function ModelEffortMenu({ view, onChooseModel, onChooseEffort }: ModelEffortMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const [sub, setSub] = useState<SubMenu | null>(null);
  const model = modelLabel(view.pinned || view.effective) || "Model";
  const effort = view.efforts.find(({ id }) => id === view.effort)?.label ?? "";
  const close = () => {
    setOpen(false);
    setSub(null);
  };
  const choose = (report: (id: string) => void, id: string) => () => {
    close();
    report(id);
  };
  const row = { open: sub, onOpen: setSub };

  return (
    <div className={styles.modelMenu}>
      <button
        type="button"
        className={styles.picker}
        title="Model and effort for this chat. Delegated-agent effort levels remain in Settings."
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => (isOpen ? close() : setOpen(true))}
      >
        <Brain size={14} />
        <span>{model}</span>
        {effort && <small>{effort}</small>}
        <ChevronDown size={13} />
      </button>
      {isOpen && (
        <PopUpMenu label="Model and effort" at={above} onClose={close}>
          <SubmenuRow {...row} name="model" label="Model" value={model}>
            <MenuItem checked={!view.pinned} onChoose={choose(onChooseModel, "")}>
              {appDefaultLabel(view.effective)}
            </MenuItem>
            {modelChoices(view).map((id) => (
              <MenuItem
                key={id}
                checked={id === view.pinned}
                note={modelServingState(view, id) === "unserved" ? "Not available yet" : undefined}
                onChoose={choose(onChooseModel, id)}
              >
                {modelLabel(id)}
              </MenuItem>
            ))}
          </SubmenuRow>
          {view.efforts.length > 0 && (
            <SubmenuRow {...row} name="effort" label="Effort" value={effort}>
              {view.efforts.map(({ id, label }) => (
                <MenuItem key={id} checked={id === view.effort} onChoose={choose(onChooseEffort, id)}>
                  {label}
                </MenuItem>
              ))}
            </SubmenuRow>
          )}
        </PopUpMenu>
      )}
    </div>
  );
}

const above = { position: "absolute", right: 0, bottom: "calc(100% + 6px)" } as const;

function SubmenuRow({
  name,
  label,
  value,
  open,
  onOpen,
  children,
}: {
  name: SubMenu;
  label: string;
  value: string;
  open: SubMenu | null;
  onOpen: (name: SubMenu | null) => void;
  children: ReactNode;
}) {
  const isOpen = open === name;
  return (
    <div className={styles.submenuRow} onPointerEnter={() => onOpen(name)}>
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // A mouse has opened it by pointing already.
        onClick={({ detail }) => onOpen(isOpen && detail === 0 ? null : name)}
      >
        {label}
        <small>{value}</small>
        <ChevronRight size={13} />
      </button>
      {isOpen && (
        <div role="menu" aria-label={label} className={styles.submenu}>
          {children}
        </div>
      )}
    </div>
  );
}
