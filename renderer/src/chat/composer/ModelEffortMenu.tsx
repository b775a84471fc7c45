/** The model and how long it may think, for this chat. */
import { type ReactNode, useState } from "react";
import type { SessionModelView } from "../../../../common/sessions/sessionRecords.ts";
import { Brain, ChevronDown, ChevronRight } from "../../../shared/controls/icons.ts";
import { MenuItem, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import styles from "./Composer.module.css";
import { appDefaultLabel, modelChoices, modelLabel, modelServingState } from "./pickerChoices.ts";

export interface ModelEffortMenuProps {
  view: SessionModelView;
  /** The empty text is the program's own choice. */
  onChooseModel: (id: string) => void;
  /**
   * Gets an id out of view.efforts. Unlike the model, effort has no entry here that passes the
   * empty text.
   */
  onChooseEffort: (id: string) => void;
}

/** What is open: the menu, and perhaps one of its submenus. */
type OpenMenu = "menu" | Submenu;
/**
 * These names double as the open state, so each SubmenuRow finds out whether it is open by
 * comparing its own name.
 */
type Submenu = "model" | "effort";

/**
 * Choosing only reports an id to the caller; the labels and check marks change when a new view
 * comes in.
 */
export function ModelEffortMenu({ view, onChooseModel, onChooseEffort }: ModelEffortMenuProps) {
  // One value holds the whole state: null is closed, "menu" is open without a submenu, and a
  // submenu's name is open with that one. Two submenus can therefore not be open at once.
  const [open, setOpen] = useState<OpenMenu | null>(null);
  // A pinned model goes before the effective one. If both are empty, modelLabel gives an empty
  // text and the button reads "Model".
  const model = modelLabel(view.pinned || view.effective) || "Model";
  // An effort that is not among those on offer gives an empty text, and the button then leaves the
  // effort out.
  const effort = view.efforts.find(({ id }) => id === view.effort)?.label ?? "";
  const submenu = { open, onOpen: setOpen };

  return (
    <div className={styles.modelMenu}>
      <button
        type="button"
        className={styles.picker}
        title="Model and effort for this chat. Delegated-agent effort levels remain in Settings."
        aria-haspopup="menu"
        aria-expanded={open !== null}
        onClick={() => setOpen(open ? null : "menu")}
      >
        <Brain size={14} />
        <span>{model}</span>
        {effort && <small>{effort}</small>}
        <ChevronDown size={13} />
      </button>
      {open && (
        <PopUpMenu label="Model and effort" at={above} onClose={() => setOpen(null)}>
          <SubmenuRow {...submenu} name="model" label="Model" value={model}>
            <MenuItem checked={!view.pinned} onChoose={() => onChooseModel("")}>
              {appDefaultLabel(view.effective)}
            </MenuItem>
            {modelChoices(view).map((id) => (
              <MenuItem
                key={id}
                checked={id === view.pinned}
                note={modelServingState(view, id) === "unserved" ? "Not available yet" : undefined}
                onChoose={() => onChooseModel(id)}
              >
                {modelLabel(id)}
              </MenuItem>
            ))}
          </SubmenuRow>
          {view.efforts.length > 0 && (
            <SubmenuRow {...submenu} name="effort" label="Effort" value={effort}>
              {view.efforts.map(({ id, label }) => (
                <MenuItem key={id} checked={id === view.effort} onChoose={() => onChooseEffort(id)}>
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

/**
 * Puts the menu's lower edge 6 pixels above the positioned box it stands in, so that it grows
 * upwards, with the right edges in line.
 */
const above = { position: "absolute", right: 0, bottom: "calc(100% + 6px)" } as const;

/**
 * The parent holds the open state, so opening one row closes the other. The children are mounted
 * only while their row is open.
 */
function SubmenuRow({
  name,
  label,
  value,
  open,
  onOpen,
  children,
}: {
  name: Submenu;
  label: string;
  value: string;
  open: OpenMenu | null;
  /**
   * Called with "menu" to close the submenu and yet keep the menu around it.
   */
  onOpen: (menu: OpenMenu) => void;
  children: ReactNode;
}) {
  // A click made by the keyboard has detail 0, so it toggles: an open row goes back to "menu". A
  // mouse click has detail 1 or more and keeps the row open, since toggling would at once undo
  // what pointing did.
  const isOpen = open === name;
  // The submenu lies inside the element that listens for the pointer, so moving from the button
  // into it stays within the row. Nothing listens for the pointer leaving; the submenu stays until
  // another row or the menu changes the state.
  return (
    <div className={styles.submenuRow} onPointerEnter={() => onOpen(name)}>
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // A mouse has opened it by pointing already.
        onClick={({ detail }) => onOpen(isOpen && detail === 0 ? "menu" : name)}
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
