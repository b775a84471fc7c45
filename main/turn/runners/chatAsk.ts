/** What a message asks for and where, as the composer tells it while it is written and as the turn then takes it. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { sessionFolder, type TurnPlace, turnFolder } from "./turnFolder.ts";
import type { IntentReading, MemorySignature } from "./turnMemory.ts";
import { askSignature, remembered } from "./turnRecall.ts";
import type { TurnServices } from "./turnServices.ts";

export interface ChatMessageAsk {
  /** Empty for a chat that isn't there yet. */
  sessionId: string;
  context: DesktopContext;
  prompt: string;
  /** The folder that the user chose, already a path. */
  chosen: string | null;
  isFirst: boolean;
  /** What the chat was about until now. */
  before: MemorySignature | null;
  /** Until now nothing was said in it but greetings and the like. */
  hasOnlyGreeted: boolean;
  /** A word means just what it says. */
  isLiteral?: boolean;
  isDraft?: boolean;
}

export interface ChatAsk extends TurnPlace, Meaning {
  /** No task came before it. */
  beginsWork: boolean;
  /** Neither is it one itself. */
  hasOnlyGreeted: boolean;
  signature: MemorySignature | null;
}

interface Meaning {
  /** What a vague ask has always meant here; null when it runs as written. */
  reading: string | null;
  /** What it may mean, when it could be several things. */
  candidates: IntentReading[];
}

export function readChatAsk(services: TurnServices, message: ChatMessageAsk): ChatAsk {
  const { sessionId, context, prompt, chosen, isFirst, before, hasOnlyGreeted, isLiteral, isDraft } = message;
  const isGreeting = (signature: MemorySignature | null) =>
    signature !== null && remembered(services, (memory) => memory.isSmallTalk(signature), false);
  const beginsWork = isFirst || hasOnlyGreeted;
  const written = askSignature(services, context, prompt);
  // In a conversation, too, a word means just what it says, and "deploy?" doesn't ask for it to be done.
  const mayBeShort = isFirst && !isLiteral && !prompt.trimEnd().endsWith("?");
  const meaning = mayBeShort && written ? meaningOf(services, written, chosen) : asWritten;
  const { reading, candidates } = meaning;
  const begun = reading ? askSignature(services, context, reading) : written;
  const signature = before && !isGreeting(before) ? before : begun;
  const place = turnFolder(services, {
    context,
    signature,
    prompt: reading ?? prompt,
    chosen,
    // For a greeting it was only a guess.
    earlier: hasOnlyGreeted ? null : sessionFolder(services, sessionId),
    asksMemory: beginsWork && candidates.length === 0,
    isDraft,
  });
  return {
    ...meaning,
    ...place,
    beginsWork,
    hasOnlyGreeted: beginsWork && isGreeting(signature),
    signature,
  };
}

const asWritten: Meaning = { reading: null, candidates: [] };

function meaningOf(services: TurnServices, signature: MemorySignature, chosen: string | null): Meaning {
  if (!remembered(services, (memory) => memory.isVague(signature), false)) return asWritten;
  // What is always meant elsewhere may be wrong in the folder that the user chose.
  const reading = chosen ? null : remembered(services, (memory) => memory.usualReading(signature), null);
  if (reading) return { reading, candidates: [] };
  const candidates = remembered(
    services,
    (memory) => memory.ambiguity(signature, memory.recall(signature).precedents),
    [],
  );
  return { reading: null, candidates };
}
