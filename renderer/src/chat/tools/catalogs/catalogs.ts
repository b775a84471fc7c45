/** The catalogs of tools of others: what they list, and the changes that the user makes, one at a time. */
import {
  type CatalogMutationResult,
  type CatalogSourceState,
  type CatalogView,
  emptyCatalogView,
  type InstallProposal,
  type ListedPackage,
  type PackageKey,
} from "../../../../../common/connectors/distribution.ts";
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import { catalogResultText, type ListedInstallation } from "./catalogWords.ts";

export interface CatalogsState {
  /** False until the main process has told what there is. */
  loaded: boolean;
  catalog: CatalogView;
  /** What the user types for a new catalog. */
  form: { label: string; url: string };
  /** The change that runs: "add", "sync", a catalog's id or a package's key; or empty. */
  busy: string;
  /** How the last change went. */
  notice: string;
  /** Why it failed, in the words of whoever refused it. */
  reason: string;
  /** What the user is to agree to. */
  review: InstallProposal | null;
}

export interface Catalogs {
  store: Store<CatalogsState>;
  load(): Promise<void>;
  type(form: Partial<CatalogsState["form"]>): void;
  add(): Promise<void>;
  sync(): Promise<void>;
  remove(sourceId: string): Promise<void>;
  /** Asks what an installation or a removal would mean. */
  plan(kind: InstallProposal["kind"], target: { key: PackageKey; keyId: string }): Promise<void>;
  confirm(): Promise<void>;
  cancel(): void;
  setConfinementOverride(keyId: string, isGranted: boolean): Promise<void>;
}

/** `onInstalled` runs when other tools and connectors may be there than before. */
export function createCatalogs(api: PageApi, onInstalled: () => void): Catalogs {
  const store = createStore<CatalogsState>({
    loaded: false,
    catalog: emptyCatalogView,
    form: { label: "", url: "" },
    busy: "",
    notice: "",
    reason: "",
    review: null,
  });

  async function change(
    busy: string,
    done: string,
    request: () => Promise<CatalogMutationResult>,
  ): Promise<CatalogMutationResult | null> {
    if (store.get().busy) return null;
    store.set({ busy, notice: "", reason: "" });
    try {
      const result = await request();
      store.set({
        loaded: true,
        catalog: result.snapshot,
        notice: catalogResultText(result, done),
        reason: result.ok ? "" : result.error.message,
      });
      return result;
    } catch {
      store.set({ notice: "Catalogs could not be updated." });
      return null;
    } finally {
      store.set({ busy: "" });
    }
  }

  return {
    store,
    async load() {
      const catalog = await api.catalogList().catch(() => emptyCatalogView);
      // A change that was made meanwhile knows more.
      store.set((state) => (state.loaded ? {} : { loaded: true, catalog }));
    },
    type: (typed) => store.set(({ form }) => ({ form: { ...form, ...typed } })),
    async add() {
      const { form } = store.get();
      const [label, url] = [form.label.trim(), form.url.trim()];
      if (!url) return;
      const result = await change("add", "Catalog added and synced.", () =>
        api.catalogAdd({ ...(label && { label }), url }),
      );
      if (result?.ok) store.set({ form: { label: "", url: "" } });
    },
    async sync() {
      await change("sync", "Catalogs synced.", api.catalogSync);
    },
    async remove(sourceId) {
      await change(sourceId, "Catalog removed.", () => api.catalogRemove(sourceId));
    },
    async plan(kind, { key, keyId }) {
      const ask = kind === "install" ? api.catalogPlanInstall : api.catalogPlanRemove;
      const result = await change(keyId, "Review ready.", () => ask(key));
      if (result?.ok && result.applied?.kind === "plan") store.set({ review: result.applied.plan });
    },
    async confirm() {
      const { review } = store.get();
      if (!review) return;
      const isRemoval = review.kind === "remove";
      const result = await change(
        review.keyId,
        isRemoval ? "Tool removed." : "Tool installed and connected.",
        () => (isRemoval ? api.catalogUninstall(review) : api.catalogInstall(review)),
      );
      if (!result?.ok) return;
      store.set({ review: null });
      onInstalled();
    },
    cancel: () => store.set({ review: null, notice: "", reason: "" }),
    async setConfinementOverride(keyId, isGranted) {
      const result = await change(
        keyId,
        isGranted ? "Confinement override applied." : "Confinement override revoked.",
        () =>
          isGranted
            ? api.catalogGrantConfinementOverride(keyId)
            : api.catalogRevokeConfinementOverride(keyId),
      );
      if (result?.ok) onInstalled();
    },
  };
}

export interface ShownCatalogs {
  sources: CatalogSourceState[];
  packages: ListedPackage[];
  /** Installed, and in no catalog any more. */
  orphans: ListedInstallation[];
}

/** What the page lists; the program's own connectors have pages of their own. */
export function shownCatalogs(
  { sources, packages, installations }: CatalogView,
  search: string,
): ShownCatalogs {
  const wanted = search.trim().toLowerCase();
  const holds = (...texts: (string | undefined)[]) =>
    texts.some((text) => text?.toLowerCase().includes(wanted));
  const listed = new Set(packages.map(({ keyId }) => keyId));
  return {
    sources: sources.filter(
      ({ type, label, url, error }) => type === "generic-registry" && holds(label, url, error?.code),
    ),
    packages: packages.filter(
      ({ source, key, title, description }) =>
        source.type === "generic-registry" && holds(key.name, title, description),
    ),
    orphans: installations.filter(
      ({ keyId, title, key, source }) => !listed.has(keyId) && holds(title, key.name, source.label),
    ),
  };
}
