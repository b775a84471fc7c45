import type { DistributionCode, SyncFailure } from "../../../../common/connectors/distribution.ts";
import { isRecord } from "../../../../common/records.ts";

/** The one error of everything about catalogs and installed bundles; its message tells why, beside the words for its code. */
export class DistributionError extends Error {
  override readonly name = "DistributionError";
  readonly code: DistributionCode;
  /** The catalog that it is about. */
  readonly sourceId: string | null;
  /** Only when no catalog could be read. */
  readonly failures?: SyncFailure[];

  constructor(
    code: DistributionCode,
    message: string,
    { sourceId = null, failures }: { sourceId?: string | null; failures?: SyncFailure[] } = {},
  ) {
    super(message);
    this.code = code;
    this.sourceId = sourceId;
    if (failures) this.failures = failures;
  }
}

/** The code of whatever was thrown, or the given one. */
export function codeOf(error: unknown, otherwise: string): string {
  const code = error instanceof Error || isRecord(error) ? (error as { code?: unknown }).code : undefined;
  return typeof code === "string" ? code : otherwise;
}
