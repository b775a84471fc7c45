/** Reads what is needed of an OpenAPI document to call its operations. */
import { isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";

/**
 * The location is the "in" of the document, with "query" where it has none. It decides which step
 * of a call uses the argument.
 */
export interface OpenApiParameter {
  name: string;
  location: string;
}

/**
 * A null body means that the operation takes none, whatever the arguments hold.
 */
export interface OpenApiRequest {
  params: OpenApiParameter[];
  body: { required: boolean; mediaType: string } | null;
}

/** The value with local references followed; empty for one that leads nowhere or in a circle. */
export function resolveSchemaRef(document: UnknownRecord, value: unknown): unknown {
  // Remembers the references followed, so A to B to A ends as an empty schema instead of an
  // endless loop. Only the value itself is followed; references deeper inside it stay as they are.
  const seen = new Set<string>();
  let found = value;
  // A reference to another document does not start with "#/", so it ends the loop and comes back
  // unresolved.
  while (isRecord(found) && typeof found.$ref === "string" && found.$ref.startsWith("#/")) {
    const reference = found.$ref;
    if (seen.has(reference)) return {};
    seen.add(reference);
    found = valueAt(document, reference.slice(2).split("/"));
    if (found === undefined) return {};
  }
  return found;
}

function valueAt(document: UnknownRecord, tokens: readonly string[]): unknown {
  let value: unknown = document;
  for (const token of tokens) {
    // The order matters in a JSON Pointer: "~01" stands for "~1", but with ~0 replaced first it
    // would end as a slash.
    const key = token.replaceAll("~1", "/").replaceAll("~0", "~");
    // Own keys only, so a token like "constructor" finds nothing inherited. Lists are allowed,
    // which lets a token such as "0" pick an element.
    if ((!isRecord(value) && !Array.isArray(value)) || !Object.hasOwn(value, key)) return undefined;
    value = (value as UnknownRecord)[key];
  }
  return value;
}

/**
 * Gives two views of one operation: the schema tells the model which arguments to fill, and meta
 * tells the call where each one goes. They are built in one pass so that they agree.
 */
export function openApiOperationSchema(
  document: UnknownRecord,
  operation: UnknownRecord,
  pathItem: UnknownRecord,
): { schema: UnknownRecord; meta: OpenApiRequest } {
  const resolved = (value: unknown) => {
    const found = resolveSchemaRef(document, value);
    return isRecord(found) ? found : null;
  };
  const declared = new Map<string, UnknownRecord>();
  // The operation's parameters come last and replace those of the path item with the same location
  // and name. The replaced entry keeps its place in the order.
  for (const item of [...listOf(pathItem.parameters), ...listOf(operation.parameters)].map(resolved)) {
    if (!item || !trimmed(item.name)) continue;
    declared.set(JSON.stringify([locationOf(item), item.name]), item);
  }

  // Keyed by name alone, so parameters of the same name in two locations share one argument, and
  // the later description of it stands.
  const properties = new Map<string, UnknownRecord>();
  const required = new Set<string>();
  const params: OpenApiParameter[] = [];
  for (const item of declared.values()) {
    const name = textOf(item.name);
    const location = locationOf(item);
    // Cookie parameters are neither offered to the model nor sent.
    if (location === "cookie") continue;
    properties.set(name, described(resolved(item.schema) ?? { type: "string" }, textOf(item.description)));
    // A path parameter is required even where the document does not say so, because the address
    // cannot be filled without it.
    if (item.required === true || location === "path") required.add(name);
    params.push({ name, location });
  }

  const requestBody = resolved(operation.requestBody);
  const content = isRecord(requestBody?.content) ? requestBody.content : null;
  let body: OpenApiRequest["body"] = null;
  if (requestBody && content) {
    const mediaType = mediaTypeOf(content);
    const media = content[mediaType];
    // A body without a usable schema is offered as a plain object. One whose reference leads
    // nowhere resolves to an empty schema and accepts anything.
    const schema = (isRecord(media) && resolved(media.schema)) || { type: "object" };
    properties.set("body", described(schema, textOf(requestBody.description) || "Request body."));
    body = { required: requestBody.required === true, mediaType };
    if (body.required) required.add("body");
  }
  return {
    schema: {
      type: "object",
      properties: Object.fromEntries(properties),
      ...(required.size > 0 && { required: [...required] }),
    },
    meta: { params, body },
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const locationOf = (parameter: UnknownRecord) => textOf(parameter.in) || "query";

/**
 * The schema's own description wins over the one given here. The copy matters because a schema
 * reached by reference belongs to the document and may serve other operations.
 */
function described(schema: UnknownRecord, description: string): UnknownRecord {
  return schema.description || !description ? { ...schema } : { ...schema, description };
}

/**
 * JSON is preferred wherever it stands. Otherwise the first type with a schema is taken, then the
 * first of all, so { "text/x": {}, "text/y": { schema: {} } } gives text/y.
 */
function mediaTypeOf(content: UnknownRecord): string {
  if (Object.hasOwn(content, "application/json")) return "application/json";
  const types = Object.keys(content);
  const withSchema = types.find((type) => {
    const media = content[type];
    return isRecord(media) && isRecord(media.schema);
  });
  return withSchema ?? types[0] ?? "application/json";
}

/**
 * The schemeName is what callOperation uses to pick the matching secret.
 */
export interface OpenApiSecurity {
  kind: "bearer" | "apiKey";
  headerName?: string;
  schemeName?: string;
}

/** How the credential travels: as a bearer token unless the document asks for a header that is known here. */
export function openApiSecurityScheme(document: UnknownRecord, operation: UnknownRecord): OpenApiSecurity {
  const own = listOf(operation.security);
  const required = (own.length > 0 ? own : listOf(document.security)).filter(isRecord).flatMap(Object.keys);
  const components = isRecord(document.components) ? document.components : {};
  const schemes = isRecord(components.securitySchemes) ? components.securitySchemes : {};
  // When nothing is required by name, all declared schemes are tried in their order. The first of
  // a known kind wins, and the others, such as a key in the query, are passed over.
  for (const schemeName of required.length > 0 ? required : Object.keys(schemes)) {
    const scheme = Object.hasOwn(schemes, schemeName)
      ? resolveSchemaRef(document, schemes[schemeName])
      : null;
    if (!isRecord(scheme)) continue;
    if (scheme.type === "http" && textOf(scheme.scheme).toLowerCase() === "bearer") {
      return { kind: "bearer", schemeName };
    }
    if (scheme.type === "apiKey" && scheme.in === "header" && trimmed(scheme.name)) {
      return { kind: "apiKey", headerName: trimmed(scheme.name), schemeName };
    }
  }
  // Without a schemeName the call falls back to the first resolved secret and sends it as a bearer
  // token.
  return { kind: "bearer" };
}

/** The address of one call. Throws on a path segment that would lead to another operation. */
export function openApiRequestUrl(
  baseUrl: string,
  path: string,
  args: UnknownRecord,
  params: readonly OpenApiParameter[],
): string {
  const inPath = givenParameters(args, params, "path");
  // The path is split before it is filled, so that each segment can be judged by itself. Encoding
  // turns the braces of a value into %7B and %7D, so one argument cannot pose as the placeholder
  // of another.
  const filled = path
    .split("/")
    .map((segment) => {
      const text = inPath.reduce(
        (text, { name, value }) => text.replaceAll(`{${name}}`, () => encodeURIComponent(textOf(value))),
        segment,
      );
      // Only a segment that was filled is checked, since the path's own leading slash gives an
      // empty one. The dots need this check because encodeURIComponent leaves them as they are.
      if (text !== segment && ["", ".", ".."].includes(text)) {
        throw new Error(`${segment} cannot be "${text}"`);
      }
      return text;
    })
    .join("/");
  // A list repeats its key, so page [1, 2] gives page=1&page=2, and an empty list adds nothing.
  const query = givenParameters(args, params, "query")
    .flatMap(({ name, value }) =>
      (Array.isArray(value) ? value : [value]).map(
        (item) => `${encodeURIComponent(name)}=${encodeURIComponent(textOf(item))}`,
      ),
    )
    .join("&");
  const url =
    baseUrl && filled ? `${baseUrl.replace(/\/+$/, "")}/${filled.replace(/^\/+/, "")}` : baseUrl || filled;
  // An address that already has a query is continued with "&".
  return query ? `${url}${url.includes("?") ? "&" : "?"}${query}` : url;
}

/** The parameters of one location that a call has a value for. */
export function givenParameters(
  args: UnknownRecord,
  params: readonly OpenApiParameter[],
  location: string,
): { name: string; value: unknown }[] {
  // Only own arguments count, so a parameter called "constructor" does not pick up an inherited
  // value. Null and undefined are left out, while 0, false and an empty string are kept.
  return params
    .filter((param) => param.location === location && Object.hasOwn(args, param.name))
    .map(({ name }) => ({ name, value: args[name] }))
    .filter(({ value }) => value !== null && value !== undefined);
}
