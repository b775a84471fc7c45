/** Tools that the user grows: plans over the tools that there are. */
import { useEffect } from "react";
import type { CatalogRoutine } from "../../../../common/routines/routine.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { useStore } from "../../../shared/state/store.ts";
import { Badge, OutsideLink, SectionHeading } from "../tools/cards/pieces.tsx";
import { SkillCard } from "./SkillCard.tsx";
import styles from "./Skills.module.css";
import type { SkillsPanel } from "./skillsPanel.ts";

export function SkillsPage({ panel }: { panel: SkillsPanel }) {
  // The function that show() answers is the effect's cleanup, so the subscription ends when the
  // page goes or is given another panel.
  useEffect(() => panel.show(), [panel]);
  // While skills is null neither the list nor the text for an empty one is drawn, so the page
  // doesn't claim that there are no skills before they have been read.
  const { skills, catalog, error, busy, sentence } = useStore(panel.store, (state) => state);
  // The busy set mixes kinds of keys: this word for the draft, bare ids for skills, and ids behind
  // "catalog:" for entries being installed.
  const isDrafting = busy.has("sentence");
  return (
    <section aria-label="Skills" className={styles.page}>
      <SectionHeading sub="Tools you grew. A skill is a plan over tools Mivo already has: its caution is derived from those tools, and being yours grants it nothing." />
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <form
        className={styles.draft}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // The text needs no trimming here, as draft() does that and ignores a blank sentence. It
          // also empties the box, but only after a skill was drafted, so a failure leaves the
          // words to try again.
          void panel.draft();
        }}
      >
        <input
          aria-label="Describe a repeatable task"
          placeholder="Describe a repeatable task…"
          value={sentence}
          disabled={isDrafting}
          onChange={({ target }) => panel.setSentence(target.value)}
        />
        <Button type="submit" kind="primary" disabled={isDrafting || !sentence.trim()}>
          {isDrafting ? "Drafting…" : "Draft skill"}
        </Button>
      </form>
      {catalog.length > 0 && (
        <section aria-label="Shared with you">
          <SectionHeading
            title="Shared with you"
            sub="Skills a catalog is offering. Nothing here has run or been installed. Take one and it arrives un-graduated, at the caution this device derives from its own tools."
          />
          {catalog.map((entry) => (
            <CatalogCard
              key={entry.id}
              entry={entry}
              isBusy={busy.has(`catalog:${entry.id}`)}
              onInstall={() => void panel.install(entry)}
            />
          ))}
        </section>
      )}
      {skills?.length === 0 && (
        <p>No skills yet. Ask Mivo to make a session repeatable, and it drafts one from what actually ran.</p>
      )}
      {skills?.map((skill) => (
        <SkillCard key={skill.id} panel={panel} skill={skill} />
      ))}
    </section>
  );
}

/**
 * Shows an offer by what the entry tells and by what was derived for it. Tools that are missing
 * bring a warning but leave the button enabled, since such a skill can be installed all the same.
 */
function CatalogCard({
  entry: { title, summary, provenance, requires, derived },
  isBusy,
  onInstall,
}: {
  entry: CatalogRoutine;
  /**
   * Busy under the entry's own "catalog:" key, so installing one entry leaves the buttons of the
   * others enabled.
   */
  isBusy: boolean;
  onInstall(): void;
}) {
  const { author, license, url, registries } = provenance;
  // Takes an author and a place to look them up. An author with a url, or with at least one
  // registry, passes; an author with neither gets the badge, and so does a url without an author.
  const isVerifiable = author && (url || registries.length > 0);
  return (
    <article aria-label={title} className={styles.card}>
      <header>
        <b dir="auto">{title}</b>
        {derived && (
          <Badge>
            would run as {derived.tier} · {derived.effect}
          </Badge>
        )}
        {author && <small>from {author}</small>}
        {license && <small>· {license}</small>}
        {!isVerifiable && <Badge tone="warn">publisher unverified</Badge>}
        {url && <OutsideLink url={url}>source</OutsideLink>}
      </header>
      <p dir="auto">{summary}</p>
      <small>needs {requires.join(", ")}</small>
      {derived && derived.missing.length > 0 && (
        <p className={styles.error}>
          This device does not have {derived.missing.join(", ")}. It installs, and stays unavailable.
        </p>
      )}
      <Button disabled={isBusy} onClick={onInstall}>
        {isBusy ? "Installing…" : "Install"}
      </Button>
    </article>
  );
}
