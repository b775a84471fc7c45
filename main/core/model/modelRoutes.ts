/** Where a model is asked that isn't served at the connection's own address. */
import type { CustomModel, StoredSettings } from "../../../common/settings/settings.ts";
import { type Audience, registryModels } from "./modelRegistry.ts";

export interface ModelRoute {
  /** The model id that the user picks. */
  id: string;
  /** Without "/v1". */
  baseUrl: string;
  /** Sent as a header, or empty. */
  variant: string;
  /** The id in the request, or empty for the picked one. */
  wireModel: string;
}

/** Only developers have models of their own. */
export function availableCustomModelRoutes(
  { customModels }: Pick<StoredSettings, "customModels">,
  isUnpackagedBuild: boolean,
): ModelRoute[] {
  return isUnpackagedBuild ? customModelRoutes(customModels) : [];
}

export function customModelRoutes(models: readonly CustomModel[]): ModelRoute[] {
  return models.map(({ label, url, variant }) => ({
    id: label,
    baseUrl: url,
    variant,
    wireModel: new URL(url).pathname.split("/")[1] ?? "",
  }));
}

/** Routes of the delivered models, each beside the connection's own address. */
export function registryRoutes(
  audience: Audience,
  connectionUrl: string,
  connectionModel: string,
): ModelRoute[] {
  const base = URL.canParse(connectionUrl) ? new URL(connectionUrl) : null;
  if (base?.protocol !== "http:" && base?.protocol !== "https:") return [];
  return registryModels(audience, [connectionModel]).map(({ id, variant }) => ({
    id,
    baseUrl: `${base.origin}/${id}`,
    variant,
    wireModel: id,
  }));
}
