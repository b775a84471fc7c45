/** Addresses of the maker's services when nothing else is set. */
import { defaultModel } from "../../../common/settings/modelLevels.ts";

export const defaultBaseUrl = `https://inference.morvane.ai/${defaultModel}`;
export const defaultRelayUrl = "https://relay.morvane.ai";
