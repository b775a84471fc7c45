/** The makers' feeds endpoint on this machine. */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * A feed of documents that a test fills while the service runs. The list at /feeds names each
 * document by its digest, and the text is then fetched by that digest.
 */
export interface FeedsService {
  url: string;
  /** Delivers a document as "<feed>/<id>"; again for a newer revision, and null to withdraw it. */
  deliver(key: string, document: object | null, item?: object): void;
  /** What was asked for, each as "<path> <authorization> <etag>". */
  readonly requests: string[];
  /** Answers requests with a token with this status. */
  refuseTokens(status: number): void;
  end(): Promise<void>;
}

export async function startFeedsService(): Promise<FeedsService> {
  // By key, in the order of the latest delivery.
  const items = new Map<string, object>();
  // By digest. Nothing is removed here, so a replaced or withdrawn text can still be fetched by
  // its old digest.
  const documents = new Map<string, string>();
  const requests: string[] = [];
  let revision = 0;
  let refusal = 0;
  const service = createServer(({ url = "", headers }, response) => {
    const path = url.replace(/\?.*/, "");
    const { authorization = "-", "if-none-match": etag = "-" } = headers;
    requests.push(`${path} ${authorization} ${etag}`);
    // The last segment of the path is taken as a digest: "/feeds/ab12" looks up "ab12".
    const document = documents.get(path.replace(/^.*\/(?=[^/]+$)/, ""));
    // Comes first, so that a refusal also covers documents. Requests without a token are answered
    // as before.
    if (authorization !== "-" && refusal) response.writeHead(refusal).end();
    else if (document) response.end(document);
    else if (!/^\/feeds(?:\/available)?$/.test(path)) response.writeHead(404).end();
    else if (etag === `"${revision}"`) response.writeHead(304).end();
    else {
      response.setHeader("etag", `"${revision}"`);
      response.end(JSON.stringify({ format: 1, items: [...items.values()] }));
    }
  });
  service.listen(0, "127.0.0.1");
  await once(service, "listening");
  return {
    url: `http://127.0.0.1:${(service.address() as AddressInfo).port}/feeds`,
    requests,
    deliver(key, document, item = {}) {
      // Withdrawals count as well: an etag from before no longer matches, and the client gets the
      // shorter list.
      revision++;
      // A Map keeps the place of a key that is set again; deleting it first moves a redelivered
      // document to the end.
      items.delete(key);
      if (!document) return;
      const text = JSON.stringify(document);
      const digest = createHash("sha256").update(text).digest("hex");
      documents.set(digest, text);
      const [feed, id] = key.split("/");
      const version = `1.${revision}`;
      // What the test passes as `item` comes last and wins, so an entry can differ from its
      // document, for example in its digest.
      items.set(key, { feed, id, title: id, revision, version, digest, bytes: text.length, ...item });
    },
    refuseTokens(status) {
      refusal = status;
    },
    async end() {
      service.closeAllConnections();
      service.close();
      await once(service, "close");
    },
  };
}
