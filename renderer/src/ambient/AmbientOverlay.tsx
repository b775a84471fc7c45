/*
 * Draws the suggested intents in one of two forms: as bubbles at given places when the layout has
 * a placement for each suggestion, or else as a panel with a heading and a button that turns the
 * suggestions off. Both forms use the same chip, whose click runs the intent. The view arrives
 * from the page API, pushed through a subscription and asked for once on mount. Without
 * suggestions nothing is drawn.
 */
import { useEffect, useState } from "react";
import type { AmbientView, SuggestedIntent } from "../../../common/pages/pageRecords.ts";
import { IconButton } from "../../shared/controls/controls.tsx";
import { X } from "../../shared/controls/icons.ts";
import { MorvaneMark } from "../../shared/controls/MorvaneMark.tsx";
import { pageApi } from "../../shared/state/pageApi.ts";
import { suggestionLabel } from "../../shared/text/suggestionLabel.ts";
import styles from "./AmbientOverlay.module.css";

const nothing: AmbientView = { suggestions: [], layout: null };

/** What the user may want to do next, drawn over other programs; around it, the window is see-through. */
export function AmbientOverlay() {
  const api = pageApi();
  const [{ suggestions, layout }, setView] = useState(nothing);
  useEffect(() => {
    // Listening starts before the question is asked, so a view pushed in between isn't missed.
    const end = api.onAmbient(setView);
    // The answer brings the suggestions but no layout of its own to the state: a layout that was
    // pushed meanwhile is kept.
    api.ambientSuggestions().then(
      (answer) => setView(({ layout }) => ({ ...answer, layout })),
      () => {},
    );
    return end;
  }, [api]);

  if (suggestions.length === 0) return null;
  // Placements that don't match the suggestions in number are not used: 3 suggestions with 2
  // placements are drawn as the panel, so none is left out.
  if (layout?.placements.length === suggestions.length) {
    return layout.placements.map(({ index, x, y, side, anchored }) => {
      // The index comes from the layout and may point past the list; such a placement draws
      // nothing.
      const suggestion = suggestions[index];
      return (
        suggestion && (
          <div
            key={index}
            className={styles.bubble}
            style={{ ...layout.bubble, left: x, top: y }}
            data-side={side ?? undefined}
            data-anchored={anchored}
            onPointerEnter={() => void api.ambientInteractive(true)}
            onPointerLeave={() => void api.ambientInteractive(false)}
          >
            <SuggestionChip suggestion={suggestion} />
          </div>
        )
      );
    });
  }
  return (
    <section className={styles.panel} aria-label="Suggested">
      <header>
        <MorvaneMark className={styles.mark} />
        <h1>Suggested</h1>
        <IconButton label="Turn off ambient suggestions" onClick={() => void api.setAmbient(false)}>
          <X size={14} />
        </IconButton>
      </header>
      {suggestions.map((suggestion) => (
        <SuggestionChip key={suggestion.intent} suggestion={suggestion} />
      ))}
    </section>
  );
}

function SuggestionChip({ suggestion }: { suggestion: SuggestedIntent }) {
  // The pointer's arrival already warms the program up, before a click. A failure there is
  // swallowed, as the click doesn't depend on it.
  const api = pageApi();
  const label = suggestionLabel(suggestion);
  return (
    <button
      type="button"
      className={styles.chip}
      title={label}
      onPointerEnter={() => void api.warm().catch(() => {})}
      onClick={() => void api.ambientRun(suggestion.intent, suggestion.destination?.locator)}
    >
      {label}
    </button>
  );
}
