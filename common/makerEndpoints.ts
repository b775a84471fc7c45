/**
 * The addresses and public keys of the services that the program is made with. These names belong to nobody: whoever
 * builds the program for users puts their own here. An empty key switches its service off.
 */
import { defaultModel } from "./settings/modelLevels.ts";

export const makerEndpoints = {
  modelService: `https://inference.morvane.example/${defaultModel}`,
  console: "https://console.morvane.example",
  relay: "https://relay.morvane.example",
  usage: "https://usage.morvane.example/v1/usage",
  feeds: "https://feeds.morvane.example/v1/feeds",
  feedback: "https://feedback.morvane.example/v1/feedback",
  /** What the program can be used for, told by examples. */
  useCases: "https://morvane.example/morvane-apps/use-cases",
  updateRepository: "olvan-ai/morvane-mivo",
  analyticsHost: "https://us.i.posthog.com",
  analyticsKey: "",
} as const;
