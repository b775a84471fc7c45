import type { ConnectorAuthState } from "../../../common/connectors/connectorState.ts";
import type { McpAuthProvider } from "../clients/httpClient.ts";

/** Knows whether the user is signed in to a connector; null for connectors that it isn't responsible for. */
export interface ConnectorAuthSource {
  state(connectorId: string): ConnectorAuthState | Pick<ConnectorAuthState, "status"> | null;
  provider(connectorId: string): McpAuthProvider | null | undefined;
}

/** The makers' own connector, which uses the sign-in that the program already has. */
const cloudConnector = "morvane-cloud";

export function createCloudConnectorAuth({
  currentToken,
  refresh,
}: {
  currentToken(): string | null | undefined;
  refresh(): Promise<unknown>;
}) {
  const token = () => {
    try {
      return currentToken() || undefined;
    } catch {
      return undefined;
    }
  };
  return {
    state(connectorId: string): ConnectorAuthState | null {
      if (connectorId !== cloudConnector) return null;
      const status = token() ? "connected" : "disconnected";
      return { status, error: null, secureStorage: true, hasClient: false };
    },
    provider(connectorId: string): McpAuthProvider | null {
      if (connectorId !== cloudConnector) return null;
      return {
        token: async () => token(),
        async onUnauthorized() {
          // The server's next refusal says that it didn't help.
          await refresh().catch(() => {});
        },
      };
    },
  } satisfies ConnectorAuthSource;
}
