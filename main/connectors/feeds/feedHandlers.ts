/** Who understands the documents of each feed. */

import { parseModelRegistry, setRegistryEntries } from "../../core/model/modelRegistry.ts";
import { installSafetyPack, parseSafetyPack } from "../../safety/pack/safetyPack.ts";
import { parseCatalogFeedDocument, setDeliveredConnectors } from "./deliveredConnectors.ts";
import type { FeedHandler } from "./deliveryFeeds.ts";
import { gather } from "./feedFields.ts";

const intelligenceFeedHandler: FeedHandler = {
  feed: "intelligence",
  title: "Tool intelligence",
  summary:
    "What Mivo knows about its tools: when to reach for one, what a particular failure means, and which commands turned out to deserve asking.",
  // Gives "" on success and otherwise the text of an error.
  apply(installed, about) {
    // Parses each installed document, including those after the first that turns out usable.
    const read = installed.map(({ document }) => parseSafetyPack(document, about));
    // Takes the first document that yields a pack, so the order of the installed list decides
    // between several.
    const pack = read.find(({ pack }) => pack)?.pack ?? null;
    // Runs with null as well when no document gave a pack.
    installSafetyPack(pack);
    // An error counts only when there is no pack at all: a broken document followed by a good one
    // gives "". With several broken ones the first error is told, and with nothing installed there
    // is none.
    return pack ? "" : (read[0]?.error ?? "");
  },
};

const connectorsFeedHandler: FeedHandler = {
  feed: "connectors",
  title: "Connector catalog",
  summary: "The connectors and tools Mivo can offer, so a new one reaches you without waiting for a release.",
  // Leaves the reading and the joining to gather, where the handler above settles on a single
  // document itself.
  apply: (installed) => gather(installed, parseCatalogFeedDocument, setDeliveredConnectors),
};

const modelsFeedHandler: FeedHandler = {
  feed: "models",
  title: "Model registry",
  summary:
    "Served models Mivo could not otherwise discover — a deployment behind a variant gateway answers no model listing — and what has been established about each. Nothing here changes the endpoint your requests go to.",
  apply: (installed) => gather(installed, parseModelRegistry, setRegistryEntries),
};

/** In the order in which the user sees them. Routines are known to others than the connectors. */
export const feedHandlers = (routinesFeedHandler: FeedHandler): readonly FeedHandler[] => [
  intelligenceFeedHandler,
  connectorsFeedHandler,
  routinesFeedHandler,
  modelsFeedHandler,
];
