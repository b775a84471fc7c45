/** The pages of the settings and the search over all of them; in a narrow window, icons only. */
import { Fragment, useEffect, useRef, useState } from "react";
import { IconButton } from "../../../shared/controls/controls.tsx";
import {
  Archive,
  Bot,
  Boxes,
  CircleUserRound,
  Database,
  Download,
  Keyboard,
  Library,
  Lightbulb,
  LockKeyhole,
  Mic,
  MonitorSmartphone,
  Pencil,
  Plug,
  Search,
  ShieldCheck,
  Sparkles,
  Webhook,
  Wrench,
  Zap,
} from "../../../shared/controls/icons.ts";
import { consumeEscape } from "../../../shared/controls/popUps.ts";
import { developerPages, type SettingsPageId, settingsPageLabels } from "./model/settingsSearch.ts";
import { Tooltip } from "./rows/Tooltip.tsx";
import styles from "./SettingsScreen.module.css";

const icons: Record<SettingsPageId, typeof Search> = {
  account: CircleUserRound,
  remote: MonitorSmartphone,
  safety: ShieldCheck,
  proactive: Lightbulb,
  customization: Pencil,
  voice: Mic,
  shortcuts: Keyboard,
  archive: Archive,
  privacy: LockKeyhole,
  "tools:installed": Wrench,
  "tools:hooks": Webhook,
  "tools:connectors": Plug,
  "tools:browse": Download,
  "tools:catalogs": Library,
  routines: Sparkles,
  triggers: Zap,
  delegation: Bot,
  "dev:models": Boxes,
  "dev:data": Database,
};

const otherToolPages: readonly string[] = ["routines", "triggers", "delegation"];
const isAboutTools = (id: string) => id.startsWith("tools:") || otherToolPages.includes(id);
const isForDevelopers = (id: string) => (developerPages as readonly string[]).includes(id);
const groups = {
  Settings: (id: string) => !isAboutTools(id) && !isForDevelopers(id),
  Tools: isAboutTools,
  Developer: isForDevelopers,
};

export interface SettingsNavProps {
  page: SettingsPageId;
  search: string;
  collapsed: boolean;
  /** Pages that this build doesn't have. */
  missing: readonly SettingsPageId[];
  onSearch(text: string): void;
  onSelect(page: SettingsPageId): void;
}

export function SettingsNav({ page, search, collapsed, missing, onSearch, onSelect }: SettingsNavProps) {
  const [isSearchOpen, setSearchOpen] = useState(false);
  const toggle = useRef<HTMLDivElement>(null);
  const isSearching = search.trim() !== "";
  const pages = Object.entries(settingsPageLabels).filter(([id]) => !missing.includes(id as SettingsPageId));
  const select = (id: SettingsPageId) => {
    setSearchOpen(false);
    onSelect(id);
  };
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
      {Object.entries(groups)
        .filter(([, holds]) => pages.some(([id]) => holds(id)))
        .map(([group, holds], index) => (
          <Fragment key={group}>
            {!collapsed && <p className={styles.group}>{group}</p>}
            {collapsed && index > 0 && <hr />}
            {pages
              .filter(([id]) => holds(id))
              .map(([id, label]) => (
                <PageButton
                  key={id}
                  id={id as SettingsPageId}
                  label={label}
                  collapsed={collapsed}
                  isActive={id === page && !isSearching}
                  onSelect={select}
                />
              ))}
          </Fragment>
        ))}
    </nav>
  );
}

function PageButton({
  id,
  label,
  collapsed,
  isActive,
  onSelect,
}: {
  id: SettingsPageId;
  label: string;
  collapsed: boolean;
  isActive: boolean;
  onSelect(id: SettingsPageId): void;
}) {
  const Icon = icons[id];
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
  onEscape?: () => void;
}) {
  const box = useRef<HTMLInputElement>(null);
  const isOwnPanel = onEscape !== undefined;
  useEffect(() => {
    if (isOwnPanel) box.current?.focus();
  }, [isOwnPanel]);
  return (
    <input
      ref={box}
      className={styles.search}
      type="search"
      placeholder="Search settings…"
      aria-label="Search settings"
      spellCheck={false}
      value={search}
      onChange={({ target }) => onSearch(target.value)}
      onKeyDown={({ key, nativeEvent }) => {
        if (key !== "Escape" || nativeEvent.isComposing || !onEscape) return;
        consumeEscape(nativeEvent);
        onEscape();
      }}
    />
  );
}
