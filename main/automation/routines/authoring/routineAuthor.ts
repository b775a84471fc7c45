/** Has routines written and mended by models, one after the other until one has something usable. */
import type { Routine, RoutineDraftNote, RoutinePatch } from "../../../../common/routines/routine.ts";
import {
  fallbackDraft,
  parseAuthorReply,
  patchesFromReply,
  routineFromAuthorReply,
} from "./authorReplies.ts";
import {
  type DraftRequest,
  draftRequestText,
  type PatchRequest,
  patchRequestText,
  routineAuthorPrompt,
  routinePatchPrompt,
} from "./authorRequest.ts";

/** Returns an empty text when it has nothing. */
export type AuthorFunction = (request: {
  system: string;
  user: string;
  cwd?: string;
  signal?: AbortSignal;
}) => Promise<string>;

export interface AuthoredDraft {
  routine: Routine | null;
  /**
   * Is "fallback" too when there is no routine at all.
   */
  source: "frontier" | "morvane" | "fallback";
  /**
   * One for each author that was passed over, and a last one when it came to the fallback.
   */
  notes: RoutineDraftNote[];
}

export interface RoutineAuthor {
  draft(request: DraftRequest): Promise<AuthoredDraft>;
  patch(request: PatchRequest): Promise<RoutinePatch[]>;
}

export interface RoutineAuthorOptions {
  frontier?: AuthorFunction;
  morvane?: AuthorFunction;
  now?: () => number;
}

export function createRoutineAuthor({
  frontier,
  morvane,
  now = Date.now,
}: RoutineAuthorOptions): RoutineAuthor {
  // The frontier author goes first unless the request says false outright; leaving preferFrontier
  // out counts as wanting it. Authors that weren't supplied are left out, so they cause no notes.
  const authorsFor = ({ preferFrontier }: { preferFrontier?: boolean }) => {
    const authors = [
      ["frontier", frontier],
      ["morvane", morvane],
    ] as const;
    const inOrder = preferFrontier === false ? authors.toReversed() : authors;
    return inOrder.flatMap(([name, write]) => (write ? [{ name, write }] : []));
  };

  return {
    async draft(request) {
      const notes: RoutineDraftNote[] = [];
      const { cwd, signal, tools } = request;
      for (const { name, write } of authorsFor(request)) {
        // Covers reading the reply as well as getting it, so an error in either moves on to the
        // next author instead of rejecting the draft.
        try {
          const asked = { system: routineAuthorPrompt(tools), user: draftRequestText(request), cwd, signal };
          // The reply is parsed, then checked against the request, and null from that check means
          // that the next author is asked.
          const routine = routineFromAuthorReply(parseAuthorReply(await write(asked)), request, now());
          if (routine) return { routine, source: name, notes };
          notes.push({ message: `${name} author returned no usable routine data` });
        } catch {
          notes.push({ message: `${name} author was unavailable; trying the next author` });
        }
      }
      // Reached only when no author gave a usable routine. The notes gathered so far are kept, so
      // the user can see why.
      const routine = fallbackDraft(request, now());
      const message = routine
        ? "authoring was unavailable; this lower-quality draft uses a deterministic registered-tool fallback"
        : "no registered tool could form a runnable fallback draft";
      return { routine, source: "fallback", notes: [...notes, { message }] };
    },
    // Takes the patches of the first author that has any and doesn't mix authors. There is no
    // fallback here, only an empty list; patchCandidates has offers of its own.
    async patch(request) {
      const { cwd, signal, tools } = request;
      for (const { name, write } of authorsFor(request)) {
        const asked = { system: routinePatchPrompt(tools), user: patchRequestText(request), cwd, signal };
        // A rejected call becomes an empty reply, which parses to null and yields no patches, so
        // the loop goes on.
        const reply = await write(asked).catch(() => "");
        const patches = patchesFromReply(parseAuthorReply(reply), request);
        if (patches.length > 0) {
          // The prefix becomes part of the label by which patchCandidates recognises what was
          // passed over.
          return patches.map((patch) => ({ ...patch, label: `${name}: ${patch.label}` }));
        }
      }
      return [];
    },
  };
}
