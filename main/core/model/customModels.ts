/** Model endpoints that a developer typed into the settings. */
import { isRecord, trimmed } from "../../../common/records.ts";
import type { CustomModel } from "../../../common/settings/settings.ts";
import { normalizeEndpointUrl } from "./endpointUrl.ts";

const maxModels = 32;
const maxCharacters = 200;
const variantForm = /^[\w.:@/+-]+$/;

export function normalizeCustomModels(value: unknown): CustomModel[] {
  const models = new Map<string, CustomModel>();
  for (const entry of Array.isArray(value) ? value : []) {
    if (models.size >= maxModels) break;
    if (!isRecord(entry)) continue;
    const label = shortText(entry.label);
    const url = normalizeEndpointUrl(entry.url);
    if (!label || !url || models.has(label)) continue;
    const variant = shortText(entry.variant);
    models.set(label, { label, url, variant: variantForm.test(variant) ? variant : "" });
  }
  return [...models.values()];
}

function shortText(value: unknown): string {
  return trimmed(value).slice(0, maxCharacters);
}
