/** Makes tools of the operations that an OpenAPI document describes. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { errorText, isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { fenceThirdPartyText, serverAuthor } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../../core/http/httpPool.ts";
import { readText } from "../../core/http/responseBody.ts";
import { cancelledResult } from "../../tools/files/toolResults.ts";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import { effectFromFlags, maxTier } from "../../tools/registry/toolLevels.ts";
import { renderConnectorResult } from "../cli/cliConnector.ts";
import {
  type ConnectorSecret,
  parseConnectorSecrets,
  redactSecretValues,
  resolveConnectorSecrets,
  type SecretLookup,
} from "../cli/connectorSecrets.ts";
import { type ConnectorVerb, classifyConnectorVerb, connectorTier } from "../operations/operationClass.ts";
import { operationToolName } from "../operations/operationToolName.ts";
import {
  givenParameters,
  type OpenApiRequest,
  type OpenApiSecurity,
  openApiOperationSchema,
  openApiRequestUrl,
  openApiSecurityScheme,
} from "./openapiDocument.ts";

export interface OpenApiConnector
  extends Pick<ConnectorCatalogEntry, "id" | "title" | "trust" | "prefix" | "tierFloor" | "requires"> {
  /**
   * Taken as it comes and read by parseConnectorSecrets when a tool is made.
   */
  secrets?: unknown;
  /** For a document that names no server. */
  baseUrl?: string;
}

export interface OpenApiImport {
  spec: UnknownRecord;
  connector: OpenApiConnector;
  fetchImpl?: HttpFetch;
  resolveSecret?: SecretLookup;
}

/**
 * The risk of a tool rests on its method alone, whatever the document says it does: a POST that
 * merely searches still counts as "create". The keys also decide which methods become tools and in
 * which order, so an operation under "options" yields none.
 */
const openApiMethodVerbs = {
  get: "read",
  head: "read",
  post: "create",
  put: "update",
  patch: "update",
  delete: "delete",
} as const satisfies Record<string, ConnectorVerb>;
type Method = keyof typeof openApiMethodVerbs;

/**
 * This is 8 MiB, counted for each response.
 */
const maxAnswerBytes = 8 * 1024 ** 2;

/**
 * Walks each path and each known method and makes a tool where both the path item and the
 * operation are records. Malformed entries are passed over, so a document without usable paths
 * gives an empty list and no error.
 */
export function importOpenApiConnector(source: OpenApiImport): ToolDefinition[] {
  const { paths } = source.spec;
  return Object.entries(isRecord(paths) ? paths : {}).flatMap(([path, pathItem]) =>
    isRecord(pathItem)
      ? (Object.keys(openApiMethodVerbs) as Method[]).flatMap((method) => {
          // Going by method keys matters because a path item also holds other things, such as the
          // shared parameters, which are no operations.
          const operation = pathItem[method];
          return isRecord(operation)
            ? [openApiOperationTool(source, { path, method, operation, pathItem })]
            : [];
        })
      : [],
  );
}

/**
 * The path item travels with the operation because its parameters apply to every operation below
 * it.
 */
interface OpenApiOperation {
  path: string;
  method: Method;
  operation: UnknownRecord;
  pathItem: UnknownRecord;
}

/**
 * Reads the document once, when the tool is made, and keeps the outcome in a call record that
 * callOperation uses at each run. Later changes to the security or parameter lists of the document
 * therefore need a new import.
 */
export function openApiOperationTool(
  { spec, connector, fetchImpl = pooledFetch, resolveSecret = () => undefined }: OpenApiImport,
  { path, method, operation, pathItem }: OpenApiOperation,
): ToolDefinition {
  const { id, trust, requires = { network: true } } = connector;
  const prefix = connectorToolPrefix(connector);
  const label = cleanText(connector.title || id, "API");
  // An operation without an id is named by method and path, so GET /users/{id} starts as
  // "get_/users/{id}" and ends as "get_users_id".
  const operationId = operationIdOf(textOf(operation.operationId) || `${method}_${path}`, method);
  // This last step also sees to the length: a name over 64 characters is cut and given a hash.
  const name = operationToolName(prefix, operationId);
  const { schema, meta } = openApiOperationSchema(spec, operation, pathItem);
  const secrets = parseConnectorSecrets(connector.secrets);
  const credential = `connector:${id || prefix}`;
  // A server named in the document wins over the connector's own baseUrl. With neither, the
  // address is only the path.
  const baseUrl = baseUrlOf(spec) || connector.baseUrl || "";
  const verb = openApiMethodVerbs[method];
  const { tier, effects, readOnly, destructive } = classifyConnectorVerb({ verb, effect: "remote" });
  const route = `${method.toUpperCase()} ${path}`;
  // Holds the way to look up secrets, not their values, so each run resolves them afresh.
  const call: OpenApiCall = {
    name,
    label,
    secrets,
    resolveSecret,
    fetch: fetchImpl,
    method: method.toUpperCase(),
    // Filling the address can throw on an argument. It is a function so that this happens inside
    // the try of callOperation and becomes a failed result.
    address: (args) => openApiRequestUrl(baseUrl, path, args, meta.params),
    meta,
    security: openApiSecurityScheme(spec, operation),
  };
  // Summary and description come from the document, so they are fenced as third-party text; the
  // route stands in when both are empty. The credential becomes a requirement only when the
  // connector declares secrets.
  return {
    name,
    effect: effectFromFlags({ destructive, readOnly, egress: true }),
    description: fenceThirdPartyText(`[${label}]`, {
      author: id,
      fallbackAuthor: "the API spec",
      text: textOf(operation.summary) || textOf(operation.description) || route,
    }),
    parameters: schema,
    tier: maxTier(connectorTier(connector), tier),
    stop: "cancel",
    surface: "desktop",
    effects,
    curatable: readOnly,
    cost: "moderate",
    category: "Connector",
    requires: requiresWithCredentials(requires, secrets.length > 0 ? [credential] : []),
    capabilityDestinations: [baseUrl || credential],
    trust,
    openapi: { connectorId: id, path, method: method.toUpperCase(), verb },
    summarize: () => `${prefix}:${operationId} (${route})`,
    run: (args, context) => callOperation(call, args, context),
    render: renderConnectorResult(name, serverAuthor, ({ isError }) => (isError ? "http error" : "")),
  };
}

/**
 * Braces go first, so they leave no underscore of their own: "a{b}" gives "ab". An id with no
 * Latin letter or digit is reduced to nothing and becomes, for example, "get_op".
 */
function operationIdOf(text: string, method: Method): string {
  const id = text
    .replace(/[{}]/g, "")
    .replace(/[^A-Za-z0-9]+/g, "_")
    .replace(/^_+|_+$/g, "");
  return id.toLowerCase() || `${method}_op`;
}

/**
 * Takes the first server with a url that is not blank; entries of another shape are skipped and
 * later servers are not tried.
 */
function baseUrlOf({ servers }: UnknownRecord): string {
  const named = (Array.isArray(servers) ? servers : []).find(
    (server) => isRecord(server) && trimmed(server.url),
  );
  return isRecord(named) ? trimmed(named.url) : "";
}

interface OpenApiCall {
  name: string;
  label: string;
  secrets: readonly ConnectorSecret[];
  resolveSecret: SecretLookup;
  fetch: HttpFetch;
  method: string;
  address(args: ToolArguments): string;
  meta: OpenApiRequest;
  security: OpenApiSecurity;
}

/**
 * Runs in a fixed order: cancellation, secrets, address, headers, request. Whatever fails before
 * the request thus sends nothing.
 */
async function callOperation(
  call: OpenApiCall,
  args: ToolArguments,
  context: ToolContext,
): Promise<ToolResult> {
  const { name, label, method, meta, security } = call;
  const cancelled = cancelledResult(name, context);
  if (cancelled) return cancelled;
  // Looking the secrets up at each call lets a changed secret take effect without a new import.
  const { values, missing } = resolveConnectorSecrets(call.secrets, call.resolveSecret);
  // Error texts may quote the address or a header, so each one is redacted with all the values
  // resolved above.
  const failed = (output: string): ToolResult => ({
    tool: name,
    exitCode: 1,
    aborted: false,
    error: true,
    output: redactSecretValues(output, Object.values(values)),
  });
  if (missing.length > 0) {
    const keys = missing.join(", ");
    return failed(
      `missing required secret${missing.length > 1 ? "s" : ""}: ${keys} — set ${keys} for the ${label} connector`,
    );
  }
  // The secret whose key equals the scheme's name is preferred, else the first one resolved is
  // used. With a scheme "key" and a single secret "token", the token is sent.
  const credential = values[security.schemeName ?? ""] ?? Object.values(values)[0];
  // Declared outside the try so that the catch can name the address. It is still empty there when
  // filling the address was what failed.
  let url = "";
  try {
    url = call.address(args);
    const { body } = args;
    // A body argument is ignored when the operation describes none, and null counts as left out.
    // False, 0 and an empty string are bodies and are sent.
    const hasBody = meta.body !== null && body !== undefined && body !== null;
    const own: Record<string, string> = {
      Accept: "application/json",
      ...(credential && credentialHeader(security, credential)),
      ...(hasBody && { "Content-Type": meta.body?.mediaType ?? "application/json" }),
    };
    // Header names do not depend on case, so "x-key" and "X-Key" have to meet in one spelling. The
    // list also holds Accept and Content-Type, which a parameter cannot replace either.
    const ownNames = Object.keys(own).map((name) => name.toLowerCase());
    const asked = givenParameters(args, meta.params, "header")
      // The model fills these, and must not put another credential beside the user's.
      .filter(({ name }) => !ownNames.includes(name.toLowerCase()))
      .map(({ name, value }) => [name, textOf(value)] as const);
    context.onToolStatus?.({ text: `Waiting for ${label}…` });
    // A string body goes out as it stands, so a model can supply text that is already in the
    // needed form; other values become JSON.
    const response = await call.fetch(url, {
      method,
      headers: safeHeaders({ ...Object.fromEntries(asked), ...own }),
      ...(hasBody && { body: typeof body === "string" ? body : JSON.stringify(body) }),
      signal: context.signal,
    });
    // When the body cannot be read, the status line is still worth returning, so the text is
    // simply left empty.
    const text = await readText(response, maxAnswerBytes).catch(() => "");
    const head = `${method} ${url} → ${response.status} ${response.statusText}`.trim();
    // A refusal by the server is marked with isError and keeps its status and text, while a call
    // that got no response is marked with error. The first line repeats the address, which is why
    // the redaction covers the whole output.
    return {
      tool: name,
      exitCode: response.ok ? 0 : 1,
      aborted: false,
      isError: !response.ok,
      status: response.status,
      output: redactSecretValues(text ? `${head}\n${text}` : head, Object.values(values)),
    };
  } catch (error) {
    // A cancelled call has no exit code, which keeps it apart from a failed one.
    if (context.signal?.aborted || (error instanceof Error && error.name === "AbortError")) {
      return { tool: name, exitCode: null, aborted: true, output: "(cancelled)" };
    }
    return failed(`error: ${errorText(error)} (${method} ${url})`);
  }
}

/**
 * The empty default only satisfies the type, since openApiSecurityScheme gives a header name with
 * each apiKey.
 */
function credentialHeader({ kind, headerName = "" }: OpenApiSecurity, value: string): Record<string, string> {
  return kind === "apiKey" ? { [headerName]: value } : { Authorization: `Bearer ${value}` };
}
