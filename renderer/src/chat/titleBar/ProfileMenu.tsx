/** Who is signed in, at the foot of the sidebar, with what concerns them. */
import {
  CreditCard,
  LogOut,
  MessageSquareWarning,
  Minimize2,
  Settings,
  Wrench,
} from "../../../shared/controls/icons.ts";
import { MenuItem, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import styles from "./ProfileMenu.module.css";
import { creditText, profileInitials } from "./profileText.ts";

export function ProfileMenu({ root }: { root: ChatRoot }) {
  // While there are no settings yet, configured counts as true; only an explicit false says
  // otherwise, so "Not connected" doesn't flash up during loading. The shortcut falls back to an
  // empty text, on which the replacements below still work.
  const { configured, account, miniKeys, credit, isOpen } = useStore(
    root.store,
    ({ settings, ...state }) => ({
      configured: settings?.configured !== false,
      account: settings?.account,
      miniKeys: settings?.hotkeyMini ?? "",
      credit: state.credit,
      isOpen: state.showProfileMenu,
    }),
  );
  // The empty object covers an account that is null or undefined. The defaults cover fields that
  // are undefined, so the trims below have a text to work on.
  const { name = "", email = "", workspace = "", avatar = "" } = account ?? {};
  // A workspace of blanks trims to an empty text and gives way to the email address. If both are
  // empty, the second line is left out.
  const second = workspace.trim() || email.trim();
  return (
    <div className={styles.profile}>
      <button
        type="button"
        title="Account"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => root.toggleProfileMenu(!isOpen)}
      >
        {avatar.trim() ? (
          <img src={avatar} alt="" />
        ) : (
          <i aria-hidden="true">{profileInitials(name.trim() || email) || "M"}</i>
        )}
        <b>{name.trim() || (configured ? "Morvane account" : "Not connected")}</b>
        {second && <small>{second}</small>}
      </button>
      {isOpen && (
        <PopUpMenu
          label="Account menu"
          at={{
            position: "absolute",
            bottom: "calc(100% + 4px)",
            left: 0,
            width: "max-content",
            minWidth: "100%",
          }}
          onClose={() => root.toggleProfileMenu(false)}
        >
          <MenuItem icon={<Settings size={14} />} onChoose={() => root.openSettingsAt()}>
            Settings
          </MenuItem>
          <MenuItem icon={<Wrench size={14} />} onChoose={() => root.openSettingsAt("tools:installed")}>
            Tools
          </MenuItem>
          <MenuItem
            icon={<CreditCard size={14} />}
            note={creditText(configured, credit)}
            onChoose={root.openBilling}
          >
            Credit remaining
          </MenuItem>
          <MenuItem
            icon={<Minimize2 size={14} />}
            keys={
              root.api.platform === "darwin" ? miniKeys.replace("Alt+", "⌥").replace("Shift+", "⇧") : miniKeys
            }
            onChoose={() => void root.api.enterMini()}
          >
            Mini mode
          </MenuItem>
          <MenuItem
            icon={<MessageSquareWarning size={14} />}
            keys={root.api.platform === "darwin" ? "⌥⇧F" : "Alt+Shift+F"}
            onChoose={root.openFeedback}
          >
            Send feedback
          </MenuItem>
          <hr />
          <MenuItem icon={<LogOut size={14} />} onChoose={() => void root.logOut()}>
            Log out
          </MenuItem>
        </PopUpMenu>
      )}
    </div>
  );
}
