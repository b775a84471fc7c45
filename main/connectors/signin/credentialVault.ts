/** Keeps the credentials of connectors, each sealed by the system's secure storage, in one file. */
import fs from "node:fs";
import { dirname } from "node:path";
import { isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";
import { atomicWriteFileSync } from "../../core/files/atomicWrite.ts";
import type { SecretBox } from "../../core/settings/settingsStore.ts";

/** What is kept for one connector; the fields are those of the OAuth library. */
export interface ConnectorCredentialRecord {
  /** As the service registered the program. */
  clientInformation?: UnknownRecord;
  tokens?: UnknownRecord;
  /** Milliseconds since 1970. */
  tokenSavedAt?: number;
  discoveryState?: UnknownRecord;
  /** The user's own client. */
  manualClient?: { client_id: string; client_secret?: string };
  /** Where the last sign-in came back to. */
  redirectUri?: string;
}

/** All of it is synchronous, and fails where credentials can't be kept safely. */
export interface CredentialVault {
  read(connectorId: string): ConnectorCredentialRecord | null;
  write(connectorId: string, record: ConnectorCredentialRecord): void;
  /** Whether there was anything. */
  delete(connectorId: string): boolean;
  available(): boolean;
}

export class ConnectorAuthError extends Error {
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export function secureStorageError(): ConnectorAuthError {
  return new ConnectorAuthError(
    "secure-storage-unavailable",
    "Secure credential storage is unavailable on this device.",
  );
}

const version = 1;

export function createCredentialVault({
  file,
  secretBox = null,
}: {
  file: string;
  secretBox?: SecretBox | null;
}): CredentialVault {
  if (!file) throw new Error("connector credential vault: file is required");

  function box(): SecretBox {
    if (!secretBox?.available) throw secureStorageError();
    return secretBox;
  }

  /** Null for a file that this program can't have written so. */
  function stored(): Record<string, string> | null {
    let text: string;
    try {
      text = fs.readFileSync(file, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
      throw new ConnectorAuthError("credential-store-corrupt", "Connector credentials could not be read.");
    }
    const document = parseJson(text);
    if (!isRecord(document) || document.version !== version || !isRecord(document.records)) return null;
    const entries = Object.entries(document.records);
    return Object.fromEntries(
      entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    );
  }

  function store(change: (records: Map<string, string>) => void): void {
    const known = stored();
    // It may be a newer program's, or worth mending by hand.
    if (!known) fs.renameSync(file, `${file}.unreadable-${Date.now()}`);
    const records = new Map(Object.entries(known ?? {}));
    change(records);
    fs.mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(file, `${JSON.stringify({ version, records: Object.fromEntries(records) })}\n`);
  }

  return {
    read(connectorId) {
      const { decrypt } = box();
      const sealed = new Map(Object.entries(stored() ?? {})).get(connectorId);
      if (sealed === undefined) return null;
      try {
        const record = parseJson(decrypt(sealed));
        return isRecord(record) ? record : {};
      } catch {
        // Sealed by another user or on another machine: of no use here, and replaced by the next sign-in.
        return null;
      }
    },
    write(connectorId, record) {
      const sealed = box().encrypt(JSON.stringify(record));
      store((records) => records.set(connectorId, sealed));
    },
    delete(connectorId) {
      box();
      if (!Object.hasOwn(stored() ?? {}, connectorId)) return false;
      store((records) => records.delete(connectorId));
      return true;
    },
    available: () => secretBox?.available === true,
  };
}

/** Forgets everything with the program; for tests of the whole program. */
export function createMemoryVault(initial: Record<string, ConnectorCredentialRecord> = {}): CredentialVault {
  const records = new Map(Object.entries(initial));
  return {
    read: (connectorId) => records.get(connectorId) ?? null,
    write: (connectorId, record) => void records.set(connectorId, structuredClone(record)),
    delete: (connectorId) => records.delete(connectorId),
    available: () => true,
  };
}
