/** The program's current client of the model service, made anew whenever the connection or the choice of models changes. */
import type { StoredSettings } from "../../../common/settings/settings.ts";
import { ModelClient } from "../../core/model/modelClient.ts";
import type { Audience } from "../../core/model/modelRegistry.ts";
import { availableCustomModelRoutes, registryRoutes } from "../../core/model/modelRoutes.ts";
import { type ConnectionInfo, resolveConnection } from "../../core/settings/serviceConnection.ts";

const modelWarmIntervalMs = 240_000;

export interface ModelConnectionOptions {
  settings(): StoredSettings;
  env: NodeJS.ProcessEnv;
  home: string;
  audience(): Audience;
  /** Whether the user may name endpoints of their own. */
  isUnpackagedBuild: boolean;
  /** One of the program's windows has the focus. */
  hasFocus(): boolean;
  onModelsChanged(): void;
}

export interface ModelConnection {
  client(): ModelClient;
  rebuildModelClient(): ConnectionInfo;
  /** Prepares for the next message; where no key was known, it looks for one again. */
  warm(): void;
  /** Keeps the connection ready while the user is at the program. */
  startModelWarmTimer(): () => void;
}

export function createModelConnection(options: ModelConnectionOptions): ModelConnection {
  let modelClient = new ModelClient({ env: {} });

  function warm(): void {
    void modelClient.warm();
    void modelClient.refreshCapabilities();
  }

  const resolve = (saved: StoredSettings) =>
    resolveConnection({ saved, env: options.env, home: options.home });

  const connection: ModelConnection = {
    client: () => modelClient,
    warm() {
      if (modelClient.configured) return warm();
      // The user may have put a key into the credentials file meanwhile.
      if (!resolve(options.settings()).apiKey) return;
      connection.rebuildModelClient();
      options.onModelsChanged();
    },
    rebuildModelClient() {
      const saved = options.settings();
      const resolved = resolve(saved);
      const { baseUrl, apiKey, model } = resolved;
      const next = new ModelClient({
        baseUrl,
        apiKey,
        model,
        env: options.env,
        allowModelTraining: saved.shareModelImprovement === true,
        reasoning: saved.morvaneReasoning,
        routes: [
          ...availableCustomModelRoutes(saved, options.isUnpackagedBuild),
          ...registryRoutes(options.audience(), baseUrl, model),
        ],
      });
      modelClient = next;
      warm();
      const known = next.servedModels().join("\n");
      void next.refreshServedModels().then((models) => {
        if (next === modelClient && models.join("\n") !== known) options.onModelsChanged();
      });
      return resolved;
    },
    startModelWarmTimer() {
      const timer = setInterval(() => {
        if (options.hasFocus()) warm();
      }, modelWarmIntervalMs);
      timer.unref();
      return () => clearInterval(timer);
    },
  };
  return connection;
}
