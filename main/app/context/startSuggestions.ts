/** What the program proposes to the user, from what they did before in the same window and what fits the machine. */
import { join } from "node:path";
import type { SuggestionFeedItem } from "../../../common/pages/pageRecords.ts";
import { isRecord, textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import type { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { type IntentProposal, proposeIntents } from "../../context/suggestions/intentProposals.ts";
import { createPreferenceStore } from "../../context/suggestions/preferenceStore.ts";
import { type StarterSuggestion, starterSuggestions } from "../../context/suggestions/starterSuggestions.ts";
import {
  buildSuggestionFeed,
  findFeedItem,
  speculationOutcome,
} from "../../context/suggestions/suggestionFeed.ts";
import { createPredictionStore } from "../../context/suggestions/toolPredictions.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { AccountArea } from "../account/startAccount.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { InstinctsArea } from "./startInstincts.ts";

const speculationMax = 3;
const maxStarters = 4;
const suggestionFeedMax = speculationMax + maxStarters;
const precedentsLookedAt = 25;

/** Where suggestions are shown. */
export type SuggestionSurface = "chat" | "ambient";

export interface SuggestionsArea {
  /** What the user may ask for next, judged by what they did before. */
  speculateSuggestions(): IntentProposal[];
  /** Shows the chat window what is suggested now. */
  sendSuggestions(): IntentProposal[];
  /** What is suggested now, for readers other than the user, who can only take what they see. */
  feed(): SuggestionFeedItem[];
  /** Runs after each time. */
  onSent(run: () => void): void;
  /** Notes what a place shows, to be compared with what the user asks then. */
  noteShown(surface: SuggestionSurface, shown: IntentProposal[]): void;
  outcome(surface: string, prompt: string): { predicted: boolean; accepted: boolean } | null;
  /** The user took a place that was offered: a locator, or a record with one. */
  noteDestinationOutcome(destination: unknown): void;
  /** Counts the tools that suggestions name. */
  mergePredictions(suggestions: readonly IntentProposal[]): void;
}

export interface SuggestionsOptions {
  settings: SettingsArea;
  telemetry: Pick<TelemetryArea, "record">;
  account: AccountArea | null;
  memory: CrossSessionMemory | null;
  instincts: Pick<InstinctsArea, "ofOthers" | "onChanged">;
  machine: (() => MachineShape) | null;
  captures: Pick<OverlayCaptures, "pendingCapture" | "onCaptured">;
  chat: ChatState;
}

export function startSuggestions(
  { env, home, userDataDir, pages, tell, windows }: Program,
  { settings, telemetry, account, memory, instincts, machine, captures, chat }: SuggestionsOptions,
): SuggestionsArea {
  const preferences = createPreferenceStore({
    path: env.MORVANE_MIVO_LEARNED_PREFERENCES_FILE || join(userDataDir, "learned-preferences.json"),
    consoleUrl: () => account?.consoleUrl() ?? "",
    managementToken: () => (settings.model.client().configured && account?.managementToken()) || "",
    renewToken: account?.renewManagementToken,
  });
  const predictions = createPredictionStore(
    env.MORVANE_MIVO_PREDICTIONS_FILE || join(userDataDir, "predictions.json"),
  );
  const speculativeSuggestions = new Map<string, IntentProposal[]>();
  const followers: (() => void)[] = [];
  let suggestionFeed: SuggestionFeedItem[] = [];

  /** The window that was captured or that the chat is about. */
  const context = (): DesktopContext =>
    captures.pendingCapture()?.context ?? chat.currentSession?.context ?? {};
  const isSpeculating = () => settings.store.load().speculation === true;

  function speculateSuggestions(): IntentProposal[] {
    if (!memory) return [];
    const { frontApp = "", windowTitle = "" } = context();
    const signature = memory.signatureFor({ frontApp, windowTitle, intent: "", home });
    const { precedents } = memory.recall(signature, {
      k: precedentsLookedAt,
      includeCwd: false,
      repeated: true,
    });
    return proposeIntents(precedents, {
      max: speculationMax,
      destination: memory.destinationAnchor(),
      instincts: instincts.ofOthers(signature),
    });
  }

  function currentStarterSuggestions(): StarterSuggestion[] {
    const { role } = settings.store.load();
    return starterSuggestions({ scan: machine?.(), role, context: context() }, { max: maxStarters });
  }

  function currentSuggestionFeed(speculation: IntentProposal[]): SuggestionFeedItem[] {
    return buildSuggestionFeed(
      {
        speculation,
        starters: currentStarterSuggestions(),
        learnedPreferenceLabels: preferences.labels(),
      },
      { max: suggestionFeedMax },
    );
  }
  const feed = () => currentSuggestionFeed(isSpeculating() ? speculateSuggestions() : []);

  function sendSuggestions(): IntentProposal[] {
    const suggestions = memory && windows.get("chat") && isSpeculating() ? speculateSuggestions() : [];
    if (memory && windows.get("chat")) {
      suggestionFeed = currentSuggestionFeed(suggestions);
      tell("suggestions", { suggestions, feed: suggestionFeed });
      speculativeSuggestions.set("chat", suggestions);
    }
    for (const run of followers) run();
    return suggestions;
  }

  pages.handle("suggestionFeed", () => {
    suggestionFeed = feed();
    return suggestionFeed;
  });
  pages.handle("suggestionOutcome", (_, id, accepted) => {
    const item = findFeedItem(suggestionFeed, textOf(id));
    if (!item) return false;
    if (accepted === true) preferences.learnPreference(item.intent);
    telemetry.record("suggestion_outcome", {
      source: item.source,
      accepted: accepted === true,
      anchored: item.destination !== undefined,
      tools: item.tools.length,
    });
    return true;
  });
  pages.handle("toolPredictions", predictions.counts);
  settings.changes.on("suggestions", sendSuggestions);
  instincts.onChanged(sendSuggestions);
  captures.onCaptured(() => {
    if (isSpeculating()) predictions.mergePredictions(speculateSuggestions());
  });
  account?.onSynced(() => {
    void preferences.syncPreferencesWithConsole();
    sendSuggestions();
  });

  return {
    speculateSuggestions,
    sendSuggestions,
    feed,
    onSent: (run) => void followers.push(run),
    noteShown: (surface, shown) => void speculativeSuggestions.set(surface, shown),
    outcome: (surface, prompt) => speculationOutcome(speculativeSuggestions.get(surface) ?? [], prompt),
    noteDestinationOutcome(destination) {
      const locator = textOf(isRecord(destination) ? destination.locator : destination);
      if (locator) memory?.noteDestinationOutcome(locator);
    },
    mergePredictions: predictions.mergePredictions,
  };
}
