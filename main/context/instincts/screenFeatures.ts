/** A few fixed words for what a picture of the screen shows, which may be told where the picture may not. */
import { isRecord, trimmed } from "../../../common/records.ts";

/**
 * The whole vocabulary that may leave here; a word missing from these lists is dropped, not passed
 * on.
 */
const screens = ["ci-failure", "error", "diff", "terminal-output", "none", "other"] as const;
const entities = ["code", "config", "logs", "table", "prose", "media", "chat", "none", "other"] as const;
const confidences = ["low", "medium", "high"] as const;

export interface ScreenFeatures {
  screen?: (typeof screens)[number];
  screenEntity?: (typeof entities)[number];
  screenConfidence?: (typeof confidences)[number];
  screenError?: boolean;
}

export interface ScreenFeatureOptions {
  describe?: (image: unknown) => Promise<unknown> | unknown;
  extract?: (description: unknown) => Promise<unknown> | unknown;
}

export interface ScreenFeatureExtractor {
  enabled: boolean;
  /** Empty when nothing can be told; never fails. */
  features(of: { image?: unknown; description?: unknown }): Promise<ScreenFeatures>;
}

export function createScreenFeatures({
  describe,
  extract,
}: ScreenFeatureOptions = {}): ScreenFeatureExtractor {
  const enabled = Boolean(describe || extract);
  return {
    enabled,
    async features({ image, description }) {
      if (!enabled) return {};
      try {
        // A description that is given spares the call to describe.
        const told = description ?? (await describe?.(image)) ?? null;
        // Both calls are awaited inside the try, so that a rejected promise ends as no features
        // and not as a failure of the caller.
        return normalizeScreenFeatures(await extract?.(told));
      } catch {
        return {};
      }
    },
  };
}

function normalizeScreenFeatures(value: unknown): ScreenFeatures {
  if (!isRecord(value)) return {};
  // Returns the word from the list, never the given text: " Diff " gives "diff", and "secret
  // plans" gives undefined.
  const oneOf = <Word extends string>(words: readonly Word[], given: unknown) =>
    words.find((word) => word === trimmed(given).toLowerCase());
  const [screen, screenEntity, screenConfidence] = [
    oneOf(screens, value.screen),
    oneOf(entities, value.screenEntity),
    oneOf(confidences, value.screenConfidence),
  ];
  // Unknown features are left out rather than set to undefined. The type check on screenError
  // keeps false, which a test for truth would lose.
  return {
    ...(screen && { screen }),
    ...(screenEntity && { screenEntity }),
    ...(screenConfidence && { screenConfidence }),
    ...(typeof value.screenError === "boolean" && { screenError: value.screenError }),
  };
}
