/** Past chats by project, with their search. */
import { type KeyboardEvent, useDeferredValue, useEffect, useMemo, useRef, useState } from "react";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { ChevronDown, ChevronRight, Folder, Plus, SquarePen } from "../../../shared/controls/icons.ts";
import { keepInPlace } from "../../../shared/controls/keepInPlace.ts";
import { returnFocus } from "../../../shared/controls/popUps.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { filterSessions } from "../state/sessionSearch.ts";
import { ProfileMenu } from "../titleBar/ProfileMenu.tsx";
import { TitleBar } from "../titleBar/TitleBar.tsx";
import { HookSessionRow } from "./HookSessionRow.tsx";
import { SessionRow, UnreadableSessionRow } from "./SessionRow.tsx";
import styles from "./Sidebar.module.css";
import { groupSessions, type SessionGroup, sessionPageSize, sessionStatus } from "./sessionGroups.ts";

/**
 * The key handler sits on the element around both the search box and the list, so that it hears
 * the keys of either. It is attached only while the search is open.
 */
export function Sidebar({ root }: { root: ChatRoot }) {
  const { showSearch, query, searchScanning } = useStore(root.store, (state) => ({
    showSearch: state.showSearch,
    query: state.query,
    searchScanning: state.search.scanning,
  }));
  return (
    <nav className={styles.sidebar} aria-label="Chats" onKeyDown={showSearch ? moveInSearch : undefined}>
      <TitleBar root={root} />
      <Button className={styles.newChat} onClick={() => void root.startNewChat()}>
        <SquarePen size={15} /> New chat
      </Button>
      {showSearch && <SearchBox root={root} query={query} />}
      {showSearch && searchScanning && query.trim() && (
        <p className={styles.scanning}>Searching transcripts…</p>
      )}
      <SessionList root={root} />
      <ProfileMenu root={root} />
    </nav>
  );
}

/** The arrows lead from the field through the chats below it, and back. */
function moveInSearch(event: KeyboardEvent<HTMLElement>): void {
  // Undefined for any other key, which the check below then lets through untouched.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // In the order of the page: the search field is 0 and the chats follow from 1. Rows without an
  // opening button, such as unreadable ones or one being renamed, are no stops.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(`.${styles.search}, .${styles.open}`)];
  // Stays -1 when the key was pressed elsewhere, such as in the field of a renaming, whose arrows
  // must go on moving its cursor.
  const here = stops.indexOf(event.target as HTMLElement);
  if (!step || here < 0 || event.nativeEvent.isComposing) return;
  event.preventDefault();
  // Past either end there is no element, and the focus stays where it is: from the field at 0, a
  // step up asks for index -1, which is undefined.
  stops[here + step]?.focus();
}

/** What stands first among the found chats. Asked of the state: the list may be a key press behind. */
function openFirstFound({ store, showSession, showHookActivity }: ChatRoot): void {
  const { sessions, query, search } = store.get();
  if (!query.trim()) return;
  // Filtered and grouped just as the list does it, so this is the chat that stands on top once the
  // list has caught up.
  const [first] = groupSessions(filterSessions(sessions, query, search)).flatMap((group) => group.sessions);
  // A hook is opened by its own id, not by that of the row. An unreadable session can come first
  // only if nothing else was found, and then Enter does nothing.
  if (first?.kind === "hook") showHookActivity(first.hookId);
  else if (first && first.kind !== "unreadable") void showSession(first.id);
}

function SearchBox({ root, query }: { root: ChatRoot; query: string }) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Must be read before the focus moves, so that closing the search can give the keyboard back
    // to where it was.
    const opener = document.activeElement;
    field.current?.focus();
    return () => returnFocus(opener);
  }, []);
  return (
    <input
      ref={field}
      className={styles.search}
      type="search"
      dir="auto"
      placeholder="Search sessions…"
      aria-label="Search sessions"
      spellCheck={false}
      value={query}
      onChange={({ target }) => root.setQuery(target.value)}
      onKeyDown={(event) => {
        // Enter here may only confirm a word of an input method, and must not open a chat.
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") openFirstFound(root);
        if (event.key !== "Escape") return;
        event.preventDefault();
        root.toggleSearch();
      }}
    />
  );
}

function SessionList({ root }: { root: ChatRoot }) {
  // With the search box closed the query counts as empty, so text left in the store doesn't filter
  // the list. Outside the session view neither a chat nor a hook is marked as the current one.
  const state = useStore(root.store, (all) => ({
    sessions: all.sessions,
    query: all.showSearch ? all.query : "",
    search: all.search,
    collapsedGroups: all.collapsedGroups,
    currentSession: all.view === "session" ? all.shownSession : null,
    currentHookId: all.view === "session" ? all.hookActivityId : null,
    runningJobs: all.runningJobs,
    approvals: all.approvals,
    editingId: all.editingId,
    editingTitle: all.editingTitle,
  }));
  const {
    sessions,
    query: typed,
    search,
    collapsedGroups,
    currentSession,
    currentHookId,
    runningJobs,
    approvals,
    editingId,
    editingTitle,
  } = state;
  // What is typed stands in its field before thousands of chats are gone through.
  const query = useDeferredValue(typed);
  // How many pages of each group are open, by its key. A group that is missing here shows one
  // page.
  const [pages, setPages] = useState<Record<string, number>>({});
  // Depends on the deferred query, so the costly pass is also skipped when only jobs, approvals or
  // an edited title change.
  const groups = useMemo(
    () => groupSessions(filterSessions(sessions, query, search)),
    [sessions, query, search],
  );
  // An approval without a session adds nothing, since flatMap drops the empty array.
  const pendingApprovalSessions = useMemo(
    () => new Set(approvals.flatMap(({ sessionId }) => sessionId ?? [])),
    [approvals],
  );
  const isSearching = query.trim() !== "";
  // Whatever is found is shown, but of thousands of chats only those that the user comes near to.
  const found = groups.reduce((sum, group) => sum + group.sessions.length, 0);
  // The number is kept together with the query it was reached for. Once the query differs, the
  // line below falls back to the first 50 without an effect to reset anything.
  const [reached, setReached] = useState({ query, rows: foundAtFirst });
  const drawn = reached.query === query ? reached.rows : foundAtFirst;
  // What is left to draw, used up from group to group while they are gone through. With 50 to draw
  // and groups of 30 and 100, the first takes 30 and leaves 20 for the second.
  let room = drawn;
  // The results must belong to the query that is drawn and the scan must be over, else "No chat
  // matches" could show up while there is still something to find.
  const isNothingFound = isSearching && groups.length === 0 && search.query === query && !search.scanning;
  // When no chat has a project, a single header above them would tell nothing, so it is left out.
  // Such a group can't be folded either, as nothing could unfold it.
  const isPlain = groups.length === 1 && groups[0]?.kind === "none";

  return (
    <div id="session-list" className={styles.list}>
      {isNothingFound && (
        <p className={styles.scanning} role="status">
          No chat matches.
        </p>
      )}
      {groups.map((group) => {
        const { key } = group;
        // A search shows what it found, also in a group that is folded otherwise.
        const isFolded = !isPlain && !isSearching && collapsedGroups.includes(key);
        const most = isSearching ? room : (pages[key] ?? 1) * sessionPageSize;
        // Negative when a group doesn't fill its pages: 4 chats on one page of 10 give -6, hence
        // the check for more than 0 below. A search has no such button, as it grows by scrolling.
        const hidden = isSearching ? 0 : group.sessions.length - most;
        // Happens only in a search whose room is used up. Without this, the headers of the
        // remaining groups would stand there with empty lists.
        if (most === 0) return null;
        if (isSearching) room = Math.max(0, room - group.sessions.length);
        return (
          <section key={key}>
            {!isPlain && (
              <ProjectGroupHeader root={root} group={group} isFolded={isFolded} canFold={!isSearching} />
            )}
            {!isFolded && (
              <ul>
                {group.sessions.slice(0, most).map((row) => {
                  const { id } = row;
                  if (row.kind === "hook") {
                    // Compared by the id of the hook, as the state names the hook whose activity
                    // is shown and not a row.
                    const isShown = row.hookId === currentHookId;
                    return <HookSessionRow key={id} root={root} row={row} isShown={isShown} />;
                  }
                  if (row.kind === "unreadable") return <UnreadableSessionRow key={id} row={row} />;
                  return (
                    <SessionRow
                      key={id}
                      root={root}
                      row={row}
                      status={sessionStatus(row, { pendingApprovalSessions, runningJobs })}
                      isShown={id === currentSession}
                      snippet={isSearching ? (search.snippets.get(id) ?? "") : ""}
                      editing={id === editingId ? editingTitle : null}
                    />
                  );
                })}
              </ul>
            )}
            {!isFolded && hidden > 0 && (
              <ShowMoreRow
                hidden={hidden}
                onClick={() => setPages({ ...pages, [key]: (pages[key] ?? 1) + 1 })}
              />
            )}
          </section>
        );
      })}
      {isSearching && found > drawn && (
        <MoreFound onNear={() => setReached({ query, rows: drawn + foundAtFirst })} />
      )}
    </div>
  );
}

/**
 * Both the number of found chats drawn at first and the number added each time.
 */
const foundAtFirst = 50;

/** Stands below the found chats that are drawn, and tells when the user comes near to it. */
function MoreFound({ onNear }: { onNear(): void }) {
  const end = useRef<HTMLDivElement>(null);
  // The callback is a new one each time the list is drawn, so the observer is renewed too. That
  // matters: a fresh observer reports once right away, so if the end is still near after 50 more
  // chats, the next 50 follow without another scroll.
  useEffect(() => {
    if (!end.current) return;
    // Of several reports at once the last tells how things stand now. The margin reaches 1000px
    // beyond the list's visible part, so more chats are drawn before the user gets to the end.
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && onNear(), {
      root: end.current.parentElement,
      rootMargin: "1000px",
    });
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [onNear]);
  return <div ref={end} />;
}

/**
 * With 15 hidden it reads "Show 10 more (15 older)", with 3 hidden "Show 3 more (3 older)".
 */
function ShowMoreRow({ hidden, onClick }: { hidden: number; onClick(): void }) {
  return (
    <button type="button" className={styles.more} onClick={onClick}>
      Show {Math.min(sessionPageSize, hidden)} more ({hidden} older)
    </button>
  );
}

/**
 * The count is that of all chats in the group, also those not drawn yet. Only projects have a
 * button for a new chat, as the other groups have no folder to start it in.
 */
function ProjectGroupHeader({
  root,
  group: { key, kind, name, detail, path, sessions },
  isFolded,
  canFold,
}: {
  root: ChatRoot;
  group: SessionGroup;
  isFolded: boolean;
  /**
   * False during a search, which ignores folding: a click would then change the stored state with
   * nothing to see.
   */
  canFold: boolean;
}) {
  return (
    <header className={styles.group}>
      <button
        type="button"
        title={detail || name}
        aria-expanded={!isFolded}
        disabled={!canFold}
        onClick={({ currentTarget }) => keepInPlace(currentTarget, () => root.toggleGroup(key))}
      >
        {isFolded ? <ChevronRight size={13} /> : <ChevronDown size={13} />}
        <Folder size={13} />
        <span>{name}</span>
        <small>{sessions.length}</small>
      </button>
      {kind === "project" && (
        <IconButton label={`New chat in ${detail || name}`} onClick={() => void root.newChatInProject(path)}>
          <Plus size={14} />
        </IconButton>
      )}
    </header>
  );
}
