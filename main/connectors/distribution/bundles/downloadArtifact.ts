/** Downloads a bundle, following it only to addresses as safe as the first. */
import type { DistributionCode } from "../../../../common/connectors/distribution.ts";
import { BodyTooLongError, readBody } from "../../../core/http/responseBody.ts";
import { isLoopbackHost, secureUrlWithoutUser } from "../../../core/http/secureUrl.ts";
import { DistributionError } from "../keys/distributionError.ts";

const maxBytes = 80 * 1024 ** 2;
const maxRedirects = 5;
const redirectStatuses = [301, 302, 303, 307, 308];

/**
 * Every address, the first and each redirect's, passes `checkArtifactUrl` before it is fetched.
 * Failures leave as a `DistributionError` with a code.
 */
export async function downloadArtifact(
  address: string,
  { fetch, timeoutMs }: { fetch: typeof globalThis.fetch; timeoutMs: number },
): Promise<Buffer> {
  let url = checkArtifactUrl(address);
  const isLocal = isLoopbackHost(url.hostname);
  // One time limit for all redirects and the body together.
  const signal = AbortSignal.timeout(timeoutMs);
  const headers = { accept: "application/vnd.mcpb+zip, application/zip" };
  try {
    for (let redirects = 0; ; redirects++) {
      const response = await fetch(url, { headers, redirect: "manual", signal });
      // The `await` keeps a failure while reading the body inside this `try`, where it gets its
      // code.
      if (!redirectStatuses.includes(response.status)) return await bodyOf(response);
      void response.body?.cancel().catch(() => {});
      // Counting starts at 0, so five redirects are followed and the sixth is refused.
      if (redirects === maxRedirects) throw unreachable("The MCPB artifact redirected too many times");
      const location = response.headers.get("location");
      if (!location) throw unreachable("The MCPB artifact redirect had no destination");
      // A relative destination is resolved against the address that sent it, not against the
      // first.
      url = checkArtifactUrl(location, url);
      // Loopback passes the URL check, even over HTTP, so a remote start has to be kept from it
      // separately.
      if (isLoopbackHost(url.hostname) && !isLocal) {
        throw refusal("unsupported-artifact", "A remote MCPB artifact cannot redirect to a loopback service");
      }
    }
  } catch (error) {
    if (error instanceof DistributionError) throw error;
    if (error instanceof BodyTooLongError) throw tooLarge();
    throw unreachable("The MCPB artifact could not be downloaded");
  }
}

function checkArtifactUrl(address: string, base?: URL): URL {
  if (!URL.canParse(address, base)) throw refusal("unsupported-artifact", "MCPB artifact URL is invalid");
  const url = secureUrlWithoutUser(new URL(address, base).href);
  if (url) return url;
  const message = "MCPB artifacts require HTTPS (or loopback HTTP) without embedded credentials";
  throw refusal("unsupported-artifact", message);
}

async function bodyOf(response: Response): Promise<Buffer> {
  // A missing length counts as 0 and passes, leaving the limit to `readBody`. One that is no
  // number gives `NaN`, fails the comparison and ends as too large.
  if (response.ok && Number(response.headers.get("content-length")) <= maxBytes) {
    return readBody(response, maxBytes);
  }
  void response.body?.cancel().catch(() => {});
  throw response.ok ? tooLarge() : unreachable("The MCPB artifact could not be downloaded");
}

const refusal = (code: DistributionCode, message: string) => new DistributionError(code, message);
const unreachable = (message: string) => refusal("artifact-unreachable", message);
const tooLarge = () => refusal("unsafe-archive", "The MCPB archive is too large");
