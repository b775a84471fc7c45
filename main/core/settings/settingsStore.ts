/** The user's settings: complete records to read, and patches to save, with secrets sealed where that can be had. */
import { join } from "node:path";
import { deepFreeze, isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { boolSetting } from "../../../common/settings/settingReaders.ts";
import type { Settings, SettingsRecovery, StoredSettings } from "../../../common/settings/settings.ts";
import { canonicalJson } from "../../../common/text/canonicalJson.ts";
import { type ConfigurableConnector, sanitizeConnectorConfig } from "./connectorConfig.ts";
import { SettingsFile } from "./settingsFile.ts";
import {
  cachedScopeReader,
  fingerprintOf,
  loadSettingsLayers,
  type ScopeOptions,
  type ScopeRecord,
  type SettingsLayers,
  settingsPaths,
} from "./settingsScopes.ts";
import { normalizeSettings, settingRow } from "./settingsTable.ts";
import { readAutoApproveReads } from "./settingValues.ts";

/** The system's secure storage, over base64 text. */
export interface SecretBox {
  /** Null until the system has answered. Only when it is true can anything be sealed or opened. */
  readonly available: boolean | null;
  /** Asks the system, which may answer only when the user has unlocked it. */
  ask(): Promise<boolean>;
  encrypt(text: string): string;
  /** Throws for a text that it didn't make. */
  decrypt(sealed: string): string;
}

export interface SettingsStoreOptions extends Omit<ScopeOptions, "userDataDir" | "userValues"> {
  secretBox?: SecretBox | null;
  connectorCatalog?: readonly ConfigurableConnector[];
}

/** What changes: null deletes a key, and null in a record that is merged takes an entry out. */
export type SettingsPatch = { [Key in keyof StoredSettings]?: PatchValue<StoredSettings[Key]> | null } & {
  /** Keys of older versions can only go. */
  profile?: null;
  apiKeySource?: null;
};

type PatchValue<Value> = Value extends unknown[] | string | number | boolean | null
  ? Value
  : { [Entry in keyof Value]: Value[Entry] | null };

const secretKeys = ["apiKey", "managementToken", "managementRefreshToken", "deepgramApiKey"] as const;
type SecretKey = (typeof secretKeys)[number];

/** Whether the user's own file holds sealed secrets. Unlike a store, it leaves a damaged one where it is. */
export function holdsSealedSecrets(userDataDir: string): boolean {
  const values = cachedScopeReader()(join(userDataDir, "settings.json"));
  return secretKeys.some((key) => Object.hasOwn(values, `${key}Enc`));
}

export class SettingsStore {
  readonly #userDataDir: string;
  readonly #file: SettingsFile;
  readonly #secretBox: SecretBox | null;
  readonly #connectors: readonly ConfigurableConnector[];
  readonly #scopes: Omit<ScopeOptions, "userDataDir">;
  /** What each secret was last opened from, since opening may ask the system every time. */
  readonly #opened = new Map<SecretKey, { sealed: string; text: string }>();
  #loaded: { state: string; settings: Settings } | null = null;

  constructor(
    userDataDir: string,
    { secretBox = null, connectorCatalog = [], ...scopes }: SettingsStoreOptions = {},
  ) {
    this.#userDataDir = userDataDir;
    this.#file = new SettingsFile(userDataDir);
    this.#secretBox = secretBox;
    this.#connectors = connectorCatalog;
    this.#scopes = { readScope: cachedScopeReader(), ...scopes };
  }

  /**
   * What holds now, the same frozen record as long as no scope's file changes. Never fails: see `settingsRecovery` for
   * what went wrong.
   */
  load(): Settings {
    // Looked at before they are read, so that a change in between is seen the next time.
    const files = this.#fingerprints();
    const userValues = this.#file.read();
    const state = JSON.stringify([files, this.#file.recovery, this.#secretBox?.available]);
    if (this.#loaded?.state === state) return this.#loaded.settings;
    const { settings, isWhole } = this.#read(userValues);
    this.#loaded = isWhole ? { state, settings } : null;
    return settings;
  }

  /** Of each scope's file; one that isn't there counts as well. */
  #fingerprints(): unknown[] {
    const paths = Object.values(settingsPaths({ ...this.#scopes, userDataDir: this.#userDataDir }));
    return paths.map((path) => [path, path && fingerprintOf(path)]);
  }

  /** Not whole when the system didn't open a secret: it may the next time, as when the user unlocks it. */
  #read(userValues: UnknownRecord): { settings: Settings; isWhole: boolean } {
    const { values, sourceByKey } = this.#layers(userValues);
    const secrets = Object.fromEntries(secretKeys.map((key) => [key, this.#openSecret(values, key)]));
    const fromSealed = (key: SecretKey) => !trimmed(values[key]) && Boolean(secrets[key]);
    const isSealed = (key: SecretKey) => Object.hasOwn(values, `${key}Enc`);
    const isUnanswered = this.#secretBox?.available === null;
    // Whoever reads the settings gets the same record.
    const settings = deepFreeze({
      ...normalizeSettings({ ...values, ...secrets }),
      connectorConfig: sanitizeConnectorConfig(values.connectorConfig, this.#connectors),
      credentialsSealed:
        !isUnanswered &&
        !this.#secretBox?.available &&
        (["apiKey", "managementToken", "managementRefreshToken"] as const).some(isSealed),
      lockedSecrets: secretKeys.filter((key) => isUnanswered && isSealed(key) && !trimmed(values[key])),
      apiKeyEncrypted: fromSealed("apiKey"),
      managementTokenEncrypted: fromSealed("managementToken"),
      settingsRecovery: this.recovery(),
      settingsSources: sourceByKey,
    });
    return { settings, isWhole: !Object.values(secrets).includes(null) };
  }

  /** Completes when all secrets can be read, or none of those that are sealed will be in this run. */
  async opened(): Promise<void> {
    if (this.load().lockedSecrets.length > 0) await this.#secretBox?.ask();
  }

  /** What a patch with secrets has to wait for before it can be saved; null for nothing. */
  beforeSave(patch: SettingsPatch): Promise<unknown> | null {
    const box = this.#secretBox;
    if (box?.available !== null || !secretKeys.some((key) => trimmed(patch[key]))) return null;
    const mode = patch.credentialsStore ?? this.#file.read().credentialsStore;
    return trimmed(mode) === "file" ? null : box.ask();
  }

  /** Writes the patch: null deletes a key, an empty secret clears it. Secrets first wait for `beforeSave`. */
  save(patch: SettingsPatch): Settings {
    const values = new Map(Object.entries(this.#file.read()));
    for (const [key, value] of Object.entries(patch)) {
      if ((secretKeys as readonly string[]).includes(key)) continue;
      if (value === null) values.delete(key);
      else if (Array.isArray(value)) values.set(key, this.#ownEntries(key, value));
      else if (value !== undefined)
        values.set(key, settingRow(key)?.merged ? mergeEntries(values.get(key), value) : value);
    }
    this.#storeSecrets(values, patch);
    this.#file.write(normalizeForStorage(Object.fromEntries(values), patch));
    return this.load();
  }

  recovery(): SettingsRecovery | null {
    return this.#file.recovery && { ...this.#file.recovery };
  }

  /** The scopes and what they add up to, as a copy. */
  sources(): SettingsLayers {
    return structuredClone(this.#layers(this.#file.read()));
  }

  /** Whether the user's own file holds a key. */
  hasStored(key: string): boolean {
    return Object.hasOwn(this.#file.read(), key);
  }

  /** Adds rules to the user's own; rules of other scopes are never copied. */
  addAllowlistRules(rules: readonly unknown[]): Settings {
    return this.save({
      allowlist: [...this.ownAllowlist(), ...rules.filter((rule) => typeof rule === "string")],
    });
  }

  /** The user's own rules, without those of other scopes. */
  ownAllowlist(): string[] {
    return this.#ownList("allowlist").filter((rule) => typeof rule === "string");
  }

  /** The user's own tools as they stand in the file, also those that are none, without those of other scopes. */
  ownUserTools(): unknown[] {
    return this.#ownList("userTools");
  }

  /** Pages save a list as they show it. What other scopes add to it never becomes the user's own. */
  #ownEntries(key: string, list: readonly unknown[]): unknown[] {
    const entriesOf = ({ values }: ScopeRecord) => {
      const entries = Object.hasOwn(values, key) && (settingRow(key)?.stored?.(values[key]) ?? values[key]);
      return Array.isArray(entries) ? entries.map(canonicalJson) : [];
    };
    const [user, ...others] = this.#layers(this.#file.read()).sources;
    const own = new Set(user && entriesOf(user));
    const added = new Set(others.flatMap(entriesOf));
    return list.filter((entry) => own.has(canonicalJson(entry)) || !added.has(canonicalJson(entry)));
  }

  #ownList(key: keyof StoredSettings): unknown[] {
    const stored = this.#file.read()[key];
    return Array.isArray(stored) ? stored : [];
  }

  replaceUserTriggers(triggers: unknown[]): Settings {
    return this.save({ triggers });
  }

  #layers(userValues: UnknownRecord): SettingsLayers {
    return loadSettingsLayers({ ...this.#scopes, userDataDir: this.#userDataDir, userValues });
  }

  /** Null when the system doesn't open it. */
  #openSecret(values: UnknownRecord, key: SecretKey): string | null {
    const plain = trimmed(values[key]);
    const sealed = values[`${key}Enc`];
    const last = this.#opened.get(key);
    if (last && last.sealed === sealed && !plain) return last.text;
    this.#opened.delete(key);
    if (plain || typeof sealed !== "string" || !this.#secretBox) return plain;
    if (this.#secretBox.available === null) void this.#secretBox.ask();
    if (!this.#secretBox.available) return plain;
    try {
      const text = this.#secretBox.decrypt(sealed).trim();
      this.#opened.set(key, { sealed, text });
      return text;
    } catch {
      return null;
    }
  }

  #storeSecrets(values: Map<string, unknown>, patch: UnknownRecord): void {
    const mode = trimmed(values.get("credentialsStore"));
    const box = mode !== "file" && this.#secretBox?.available !== false ? this.#secretBox : null;
    for (const key of secretKeys) {
      if (!Object.hasOwn(patch, key)) continue;
      values.delete(key);
      values.delete(`${key}Enc`);
      const text = trimmed(patch[key]);
      if (!text) continue;
      if (box) values.set(`${key}Enc`, box.encrypt(text));
      else if (key === "managementRefreshToken" && mode === "keyring") {
        throw new Error("Secure credential storage is required for the management refresh token.");
      } else values.set(key, text);
    }
  }
}

/** Entries of the patch over the stored ones; null takes one out. */
function mergeEntries(stored: unknown, patch: unknown): unknown {
  if (!isRecord(patch)) return patch;
  const entries = new Map([...Object.entries(isRecord(stored) ? stored : {}), ...Object.entries(patch)]);
  return Object.fromEntries([...entries].filter(([, value]) => value !== null));
}

function normalizeForStorage(values: UnknownRecord, patch: UnknownRecord): UnknownRecord {
  const stored = Object.fromEntries(
    Object.entries(values).map(([key, value]) => [key, settingRow(key)?.stored?.(value) ?? value]),
  );
  if (!Object.hasOwn(stored, "autoApprove")) return stored;
  const { autoApprove: _, ...rest } = stored;
  const autoApproveReads = Object.hasOwn(patch, "autoApproveReads")
    ? boolSetting(patch, "autoApproveReads", false)
    : readAutoApproveReads(stored);
  return { ...rest, autoApproveReads };
}
