/** The pages of the settings and the search over all of them; in a narrow window, icons only. */
import { Fragment, useEffect, useRef, useState } from "react";
import { IconButton } from "../../../shared/controls/controls.tsx";
import { Search } from "../../../shared/controls/icons.ts";
import { consumeEscape } from "../../../shared/controls/popUps.ts";
import { type SettingsPageId, settingsNav, settingsPageLabels } from "./model/settingsNav.ts";
import { settingsPageIcons } from "./rows/pageIcons.ts";
import { Tooltip } from "./rows/Tooltip.tsx";
import styles from "./SettingsScreen.module.css";

export interface SettingsNavProps {
  activeCat: SettingsPageId;
  search: string;
  /**
   * While a search runs, its results stand in for a page, so no page button is marked as current.
   */
  searching: boolean;
  collapsed: boolean;
  /** Pages that this build doesn't have. */
  missing: readonly SettingsPageId[];
  onSearch(text: string): void;
  onSelect(page: SettingsPageId): void;
}

export function SettingsNav({
  activeCat,
  search,
  searching,
  collapsed,
  missing,
  onSearch,
  onSelect,
}: SettingsNavProps) {
  // Used only in the collapsed form, where the search box hides behind a button; otherwise the box
  // is always there.
  const [isSearchOpen, setSearchOpen] = useState(false);
  // Holds the wrapper rather than the button itself, which closeSearch then looks up inside it. It
  // is null while the navigation isn't collapsed.
  const toggle = useRef<HTMLDivElement>(null);
  // Leaves out the missing pages, and with them any group that has none left: the empty array
  // vanishes in flatMap, so neither a heading nor a dividing line remains for it.
  const groups = Object.entries(settingsNav).flatMap(([group, labels]) => {
    const pages = (Object.keys(labels) as SettingsPageId[]).filter((id) => !missing.includes(id));
    return pages.length > 0 ? [{ group, pages }] : [];
  });
  // Closes the search panel but leaves the search text alone; what becomes of that is up to the
  // owner of onSelect.
  const select = (id: SettingsPageId) => {
    setSearchOpen(false);
    onSelect(id);
  };
  // Leaves the search altogether: the text is cleared as well as the panel closed. Focus goes back
  // to the search button, the first one in the wrapper, because the input that had it is about to
  // be removed.
  const closeSearch = () => {
    onSearch("");
    setSearchOpen(false);
    toggle.current?.querySelector("button")?.focus();
  };
  return (
    <nav className={styles.nav} data-collapsed={collapsed} aria-label="Settings navigation">
      {collapsed ? (
        <div ref={toggle} className={styles.searchToggle}>
          <Tooltip label="Search settings" delay={0} side="right">
            <IconButton
              label="Search settings"
              title=""
              aria-expanded={isSearchOpen}
              onClick={() => setSearchOpen(!isSearchOpen)}
            >
              <Search size={16} />
            </IconButton>
          </Tooltip>
          {isSearchOpen && (
            <div className={styles.searchPanel}>
              <SearchBox search={search} onSearch={onSearch} onEscape={closeSearch} />
            </div>
          )}
        </div>
      ) : (
        <SearchBox search={search} onSearch={onSearch} />
      )}
      <div className={styles.pageList}>
        {groups.map(({ group, pages }, index) => (
          <Fragment key={group}>
            {!collapsed && <p className={styles.group}>{group}</p>}
            {collapsed && index > 0 && <hr />}
            {pages.map((id) => (
              <PageButton
                key={id}
                id={id}
                collapsed={collapsed}
                isActive={id === activeCat && !searching}
                onSelect={select}
              />
            ))}
          </Fragment>
        ))}
      </div>
    </nav>
  );
}

function PageButton({
  id,
  collapsed,
  isActive,
  onSelect,
}: {
  id: SettingsPageId;
  collapsed: boolean;
  isActive: boolean;
  onSelect(id: SettingsPageId): void;
}) {
  const Icon = settingsPageIcons[id];
  // Always given as the accessible name, since the collapsed button shows nothing but an icon.
  const label = settingsPageLabels[id];
  const button = (
    <button
      type="button"
      className={styles.page}
      aria-label={label}
      aria-current={isActive ? "page" : undefined}
      onClick={() => onSelect(id)}
    >
      <Icon size={16} />
      {!collapsed && label}
    </button>
  );
  // Only the collapsed form needs the tooltip; otherwise the label is already in the button.
  return collapsed ? (
    <Tooltip label={label} delay={0} side="right">
      {button}
    </Tooltip>
  ) : (
    button
  );
}

function SearchBox({
  search,
  onSearch,
  onEscape,
}: {
  search: string;
  onSearch(text: string): void;
  /**
   * Given only when the box sits in the panel of the collapsed form. Its presence also decides
   * whether the box takes the focus.
   */
  onEscape?: () => void;
}) {
  const box = useRef<HTMLInputElement>(null);
  // The effect depends on this boolean and not on the function: closeSearch is a new function at
  // each render, which would run the effect, and so take the focus, again and again.
  const isOwnPanel = onEscape !== undefined;
  useEffect(() => {
    // A panel opened by a press should be ready for typing, while the box that is always visible
    // mustn't take the focus when the settings appear.
    if (isOwnPanel) box.current?.focus();
  }, [isOwnPanel]);
  return (
    <span className={styles.search}>
      <Search size={14} aria-hidden />
      <input
        ref={box}
        type="search"
        placeholder="Search settings…"
        aria-label="Search settings"
        spellCheck={false}
        value={search}
        onChange={({ target }) => onSearch(target.value)}
        onKeyDown={({ key, nativeEvent }) => {
          // During composition, Escape belongs to the input method and mustn't close the panel.
          // Without onEscape the key isn't handled here at all.
          if (key !== "Escape" || nativeEvent.isComposing || !onEscape) return;
          consumeEscape(nativeEvent);
          onEscape();
        }}
      />
    </span>
  );
}
