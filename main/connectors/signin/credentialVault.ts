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

/**
 * All of it is synchronous, and fails where credentials can't be kept safely. What fails only because the file can't be
 * written holds for as long as the program runs, and is saved with the next change.
 */
export interface CredentialVault {
  read(connectorId: string): ConnectorCredentialRecord | null;
  write(connectorId: string, record: ConnectorCredentialRecord): void;
  /** Whether there was anything. */
  delete(connectorId: string): boolean;
  /** False where nothing can be kept. */
  available(): boolean;
  /**
   * The same, but waits for the system's answer, which may need the user. Before that, there seem to be no credentials,
   * and none can be written.
   */
  ready(): Promise<boolean>;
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
  onOpened = () => {},
}: {
  file: string;
  secretBox?: SecretBox | null;
  /** Runs when credentials can be read that had to wait for the user. */
  onOpened?: () => void;
}): CredentialVault {
  if (!file) throw new Error("connector credential vault: file is required");

  function box(): SecretBox {
    if (!secretBox?.available) throw secureStorageError();
    return secretBox;
  }

  let isAwaited = false;
  function awaitAnswer(): void {
    if (isAwaited) return;
    isAwaited = true;
    void secretBox?.ask().then(onOpened);
  }

  /**
   * What the file lacks, by connector, since it couldn't be written; null where an entry is to go. Services give some
   * tokens only once: a disk that is full for a while must not sign the user out.
   */
  const unsaved = new Map<string, string | null>();

  /** Null for a file that this program can't have written so. */
  function inFile(): Map<string, string> | null {
    let text: string;
    try {
      text = fs.readFileSync(file, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return new Map();
      throw new ConnectorAuthError("credential-store-corrupt", "Connector credentials could not be read.");
    }
    const document = parseJson(text);
    if (!isRecord(document) || document.version !== version || !isRecord(document.records)) return null;
    const entries = Object.entries(document.records);
    return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
  }

  function stored(): Map<string, string> {
    const records = inFile() ?? new Map<string, string>();
    for (const [id, sealed] of unsaved) {
      if (sealed === null) records.delete(id);
      else records.set(id, sealed);
    }
    return records;
  }

  function change(connectorId: string, sealed: string | null): void {
    unsaved.set(connectorId, sealed);
    // It may be a newer program's, or worth mending by hand.
    if (!inFile()) fs.renameSync(file, `${file}.unreadable-${Date.now()}`);
    fs.mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(file, `${JSON.stringify({ version, records: Object.fromEntries(stored()) })}\n`);
    unsaved.clear();
  }

  return {
    read(connectorId) {
      const isUnasked = secretBox?.available === null;
      if (!isUnasked) box();
      const sealed = stored().get(connectorId);
      if (sealed === undefined) return null;
      if (isUnasked) {
        awaitAnswer();
        return null;
      }
      try {
        const record = parseJson(box().decrypt(sealed));
        return isRecord(record) ? record : {};
      } catch {
        // Sealed by another user or on another machine: of no use here, and replaced by the next sign-in.
        return null;
      }
    },
    write(connectorId, record) {
      change(connectorId, box().encrypt(JSON.stringify(record)));
    },
    delete(connectorId) {
      box();
      if (!stored().has(connectorId)) return false;
      change(connectorId, null);
      return true;
    },
    available: () => secretBox !== null && secretBox.available !== false,
    ready: async () => (await secretBox?.ask()) === true,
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
    ready: async () => true,
  };
}
