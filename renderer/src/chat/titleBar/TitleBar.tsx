/** The head of the sidebar, by which the window is moved as well. */
import { IconButton } from "../../../shared/controls/controls.tsx";
import { AudioLines, Menu, PanelLeftClose, Search } from "../../../shared/controls/icons.ts";
import { MorvaneMark } from "../../../shared/controls/MorvaneMark.tsx";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { isLiveActive } from "../voice/voice.ts";
import { hasOwnTitleBar } from "./CaptionButtons.tsx";
import { NotificationBell } from "./NotificationBell.tsx";
import styles from "./TitleBar.module.css";

export function TitleBar({ root }: { root: ChatRoot }) {
  // Both values serve the buttons' ARIA states: which page is current, and whether the search is
  // open.
  const { isHome, showSearch } = useStore(root.store, (state) => ({
    isHome: state.view === "home",
    showSearch: state.showSearch,
  }));
  // React writes a boolean data attribute out as "true" or "false", so it is present on each
  // platform and a style has to test its value. It is true only on macOS without the system's
  // title bar, where the window's own buttons share this corner. The menu button is for the other
  // platforms.
  return (
    <header
      className={styles.bar}
      data-beside-system-buttons={hasOwnTitleBar() && root.api.platform === "darwin"}
    >
      {root.api.platform !== "darwin" && (
        <IconButton
          label="Menu"
          aria-haspopup="menu"
          onClick={({ currentTarget }) => {
            // Left and bottom are the button's lower left corner, measured from the viewport: a
            // button at left 12 and top 8 that is 32 high opens the menu at x 12, y 40. It is
            // measured at the click, so a layout that has shifted since does no harm.
            const { left, bottom } = currentTarget.getBoundingClientRect();
            root.api.popupAppMenu({ x: left, y: bottom });
          }}
        >
          <Menu size={16} />
        </IconButton>
      )}
      <button
        type="button"
        className={styles.home}
        title="Home"
        aria-current={isHome ? "page" : undefined}
        onClick={root.goHome}
      >
        <span aria-hidden="true" className={styles.mark}>
          <MorvaneMark className={styles.shape} />
        </span>
        <span className={styles.word}>Home</span>
      </button>
      <IconButton
        label="Search sessions"
        aria-expanded={showSearch}
        aria-pressed={showSearch}
        onClick={root.toggleSearch}
      >
        <Search size={16} />
      </IconButton>
      <LiveToggle root={root} />
      <NotificationBell root={root} />
      <IconButton
        label="Collapse sidebar"
        aria-expanded
        aria-controls="session-list"
        onClick={() => root.setSidebarCollapsed(true)}
      >
        <PanelLeftClose size={16} />
      </IconButton>
    </header>
  );
}

/**
 * Listens to two stores, the root's for the setting and the voice's own for whether a conversation
 * is running.
 */
function LiveToggle({ root }: { root: ChatRoot }) {
  const hasVoice = useStore(root.store, ({ settings }) => settings?.voiceEnabled === true);
  const liveActive = useStore(root.voice.store, isLiveActive);
  // This return has to stay below both hooks, since React needs the same hooks in the same order
  // on each render, also when the setting is switched.
  if (!hasVoice) return null;
  // Named after what a click will do, while aria-pressed tells how things stand now.
  const label = liveActive ? "End Live" : "Start Live";
  return (
    <IconButton
      label={label}
      title={liveActive ? label : "Start Live — a hands-free voice conversation"}
      className={styles.live}
      aria-pressed={liveActive}
      onClick={() => void root.voice.toggleLive()}
    >
      <AudioLines size={16} />
    </IconButton>
  );
}
