/** Runs the OAuth library's part of a sign-in or a renewal. */
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type { ConnectorAuth } from "../../../common/connectors/connectorEntry.ts";
import { isNetworkFailure } from "../clients/networkFailure.ts";
import type { createCheckedFetch } from "./checkedFetch.ts";

export interface SignInEntry {
  id: string;
  serverUrl: string;
  auth: ConnectorAuth;
}

export interface SignInFlowOptions {
  fetch: ReturnType<typeof createCheckedFetch>;
  /** What the browser came back with. */
  authorizationCode?: string;
}

export const unreachable = "Connector sign-in service could not be reached. Try again later.";

/** "REDIRECT": the user has to go on in the browser. */
export async function runSignInFlow(
  { auth: signIn, serverUrl }: SignInEntry,
  provider: OAuthClientProvider,
  { fetch, authorizationCode }: SignInFlowOptions,
): Promise<"AUTHORIZED" | "REDIRECT"> {
  const { auth } = await import("@modelcontextprotocol/sdk/client/auth.js");
  /** The last failure of each address that didn't answer. */
  const unanswered = new Map<string, unknown>();
  const redirectToAuthorization: typeof provider.redirectToAuthorization = async (url) => {
    // Where the service can't be asked for its addresses, the library makes some up.
    for (const failure of unanswered.values()) throw failure;
    await provider.redirectToAuthorization(url);
  };
  const flow = auth(
    { ...provider, redirectToAuthorization },
    {
      serverUrl,
      authorizationCode,
      scope: scopeOf(signIn),
      resourceMetadataUrl: signIn.resourceMetadataUrl ? new URL(signIn.resourceMetadataUrl) : undefined,
      async fetchFn(url, init) {
        try {
          const response = await fetch(url, init);
          unanswered.delete(String(url));
          return response;
        } catch (error) {
          if (isNetworkFailure(error)) unanswered.set(String(url), error);
          throw error;
        }
      },
    },
  );
  return flow.catch((cause) => {
    throw isNetworkFailure(cause) ? new Error(unreachable, { cause }) : cause;
  });
}

export function scopeOf({ scopes = [] }: ConnectorAuth): string | undefined {
  return scopes.join(" ") || undefined;
}
