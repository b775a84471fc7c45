/** Reads what a registry says of a server: only what fits the contract, and no secrets. */
import type {
  CatalogRelease,
  InputDeclaration,
  PackageDescriptor,
  PackageTransport,
} from "../../../../common/connectors/distribution.ts";
import { isDeeper, isRecord, trimmed, type UnknownRecord } from "../../../../common/records.ts";
import { secureUrlWithoutUser } from "../../../core/http/secureUrl.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { isExactVersion } from "../keys/packageKey.ts";
import { secretNamePattern, stripSecretFields } from "../keys/secretNames.ts";

/** Far more than the contract needs. Nested thousandfold, a small text fills the disk as soon as it is indented. */
const maxLevels = 32;

/** Throws for a server whose description breaks the contract anywhere. */
export function parseRegistryServer(item: unknown): CatalogRelease {
  // Comes first because variables may hold variables, and parseInputDeclaration follows them by
  // recursion. The limit bounds that, and it also covers fields that aren't read below.
  if (isDeeper(item, maxLevels)) refuse();
  const { server, _meta: meta } = recordIn(item);
  const { name, title, description, version, packages, remotes, websiteUrl, repository } = recordIn(server);
  // A namespace, one slash and a name: "a.b/tool" fits, "tool" doesn't. An underscore is allowed
  // only after the slash.
  const shownName = matching(name, /^[A-Za-z0-9][A-Za-z0-9.-]{0,98}\/[A-Za-z0-9][A-Za-z0-9._-]{0,99}$/);
  const official = isRecord(meta) && meta["io.modelcontextprotocol.registry/official"];
  // Spreading false adds nothing, so an optional field that is undefined is left out of the
  // release. Null is not the same as left out: it reaches listIn, webAddress or recordIn. The
  // official metadata is treated more mildly, and is simply dropped when it is no record.
  return {
    kind: "mcp",
    name: shownName,
    title: trimmed(title) || shownName,
    description: filled(description),
    version: exactVersion(version),
    packages: packages === undefined ? [] : listIn(packages).map(parseRegistryPackage),
    remotes: remotes === undefined ? [] : listIn(remotes).map(parseRemote),
    ...(websiteUrl !== undefined && { websiteUrl: webAddress(websiteUrl) }),
    ...(repository !== undefined && { repository: parseRepository(recordIn(repository)) }),
    ...(isRecord(official) && { lifecycle: lifecycleOf(official) }),
  };
}

/**
 * Serves the built-in catalog as well, so a bad package there fails with the registry's message.
 */
export function parseRegistryPackage(value: unknown): PackageDescriptor {
  const entry = recordIn(value);
  const registryType = filled(entry.registryType);
  const identifier = filled(entry.identifier);
  const transport = parseRegistryTransport(entry.transport);
  if (registryType.toLowerCase() === "mcpb") {
    // Text that is no URL at all breaks the contract and costs the whole server. A URL that parses
    // but isn't acceptable costs only this package, as the next step shows.
    if (!URL.canParse(identifier)) refuse();
    const url = secureUrlWithoutUser(identifier);
    // The package stays in the list with an empty identifier and the reason. The fields below
    // aren't read in this case, so a malformed digest, for instance, goes unnoticed here.
    if (!url || url.search || url.hash) {
      return { registryType, identifier: "", transport, unsupported: "unsafe-artifact-identifier" };
    }
  }
  const { registryBaseUrl, version, fileSha256, runtimeHint } = entry;
  const { runtimeArguments, packageArguments, environmentVariables } = entry;
  // A blank text field counts as left out, while one that is filled in must be valid: a blank
  // fileSha256 is dropped, but one in capitals is refused. The lists are left out only when
  // undefined.
  return {
    registryType,
    identifier,
    transport,
    ...(trimmed(registryBaseUrl) && { registryBaseUrl: trimmed(registryBaseUrl) }),
    ...(trimmed(version) && { version: exactVersion(version) }),
    ...(trimmed(fileSha256) && { fileSha256: matching(fileSha256, /^[0-9a-f]{64}$/) }),
    ...(trimmed(runtimeHint) && { runtimeHint: trimmed(runtimeHint) }),
    ...(runtimeArguments !== undefined && {
      runtimeArguments: listIn(runtimeArguments).map(parseArgumentDeclaration),
    }),
    ...(packageArguments !== undefined && {
      packageArguments: listIn(packageArguments).map(parseArgumentDeclaration),
    }),
    ...(environmentVariables !== undefined && {
      environmentVariables: listIn(environmentVariables).map(parseInputDeclaration),
    }),
  };
}

function parseRegistryTransport(value: unknown): PackageTransport {
  const entry = recordIn(value);
  const { type, headers } = entry;
  if (type !== "stdio" && type !== "streamable-http" && type !== "sse") return refuse();
  // A url given for stdio is dropped without being looked at. The other two types must have a
  // valid one.
  return {
    type,
    ...(type !== "stdio" && { url: serverAddress(entry.url) }),
    ...(headers !== undefined && { headers: listIn(headers).map(parseInputDeclaration) }),
  };
}

/**
 * A remote is a transport that must have an address, so stdio is refused. Its variables supply the
 * parts in braces of an address such as "{host}/sse".
 */
function parseRemote(value: unknown): PackageTransport {
  const transport = parseRegistryTransport(value);
  const { variables } = recordIn(value);
  if (transport.type === "stdio") return refuse();
  return variables === undefined ? transport : { ...transport, variables: variablesOf(recordIn(variables)) };
}

const textFields = ["name", "type", "description", "format", "valueHint", "placeholder"] as const;
const yesNoFields = ["isRequired", "isSecret", "isRepeated"] as const;

/**
 * Copies known fields one by one and only with the right type. A field of the wrong type is
 * dropped, not refused; only a value that is no record at all is an error.
 */
export function parseInputDeclaration(value: unknown): InputDeclaration {
  const entry = recordIn(value);
  const declaration: InputDeclaration = {};
  for (const field of textFields) {
    if (typeof entry[field] === "string") declaration[field] = entry[field];
  }
  for (const field of yesNoFields) {
    if (typeof entry[field] === "boolean") declaration[field] = entry[field];
  }
  // An input is secret if it says so or if its name or hint looks like it, even when it claims
  // isSecret: false. For API_KEY with the default "leaked", the declaration gets isSecret: true,
  // and value, default and choices are never copied.
  const names = `${trimmed(entry.name)} ${trimmed(entry.valueHint)}`;
  if (entry.isSecret === true || secretNamePattern.test(names)) declaration.isSecret = true;
  else {
    const { choices } = entry;
    if (Array.isArray(choices) && choices.every((choice) => typeof choice === "string")) {
      declaration.choices = [...choices];
    }
    if (typeof entry.value === "string") declaration.value = entry.value;
    if (typeof entry.default === "string") declaration.default = entry.default;
  }
  // Read for secret inputs too, because each variable is judged by its own name and flag.
  if (isRecord(entry.variables)) declaration.variables = variablesOf(entry.variables);
  return declaration;
}

/**
 * A variable's name is the key of the record, where parseInputDeclaration can't see it, so a name
 * that looks secret is turned into isSecret: true beforehand. From token: { isSecret: false,
 * value: "leaked" } only { isSecret: true } remains. Under such a name even a value that is no
 * record is accepted; under another it is refused.
 */
function variablesOf(variables: UnknownRecord): Record<string, InputDeclaration> {
  return Object.fromEntries(
    Object.entries(variables).map(([name, value]) => [
      name,
      parseInputDeclaration(
        secretNamePattern.test(name) ? { ...(isRecord(value) && value), isSecret: true } : value,
      ),
    ]),
  );
}

function parseArgumentDeclaration(value: unknown): InputDeclaration {
  const declaration = parseInputDeclaration(value);
  const { type, name, valueHint } = declaration;
  const isNamed = type === "named" && trimmed(name) !== "";
  // Looks at the raw value, since the declaration of a secret argument no longer has one.
  // Otherwise a positional secret without a hint would be refused.
  const hasValue = trimmed(valueHint) !== "" || typeof recordIn(value).value === "string";
  return isNamed || (type === "positional" && hasValue) ? declaration : refuse();
}

function parseRepository(repository: UnknownRecord): UnknownRecord {
  const { url, source } = repository;
  // The checked url and source come last, so that they replace the raw ones in the copy.
  return { ...stripSecretFields(repository), url: webAddress(url), source: filled(source) };
}

/**
 * Fields of another type are left out without refusing the server.
 */
function lifecycleOf(official: UnknownRecord): Record<string, string | boolean> {
  const fields = ["status", "statusMessage", "publishedAt", "updatedAt", "isLatest"];
  return Object.fromEntries(
    fields.flatMap((field) => {
      const value = official[field];
      return typeof value === "string" || typeof value === "boolean" ? [[field, value] as const] : [];
    }),
  );
}

/**
 * Returns the trimmed text as it was written, not the form that URL would give it.
 */
function webAddress(value: unknown): string {
  const text = trimmed(value);
  const url = URL.canParse(text) ? new URL(text) : refuse();
  return /^https?:$/.test(url.protocol) && !url.username && !url.password ? text : refuse();
}

/** A whole address, or one whose beginning the user will be asked for. */
function serverAddress(value: unknown): string {
  const text = trimmed(value);
  const isWhole = URL.canParse(text) && /^https?:$/.test(new URL(text).protocol);
  // Of an open address only the start can be checked, since the rest depends on what replaces the
  // braces. "{host}/sse" passes, while "host/sse" is neither open nor a URL.
  const isOpen = /^\{[A-Za-z_]\w*\}/.test(text);
  return (isWhole || isOpen) && !/\s/.test(text) ? (value as string) : refuse();
}

/**
 * These helpers give back the checked value or throw, so the parsers above can use them in the
 * middle of an expression.
 */
const recordIn = (value: unknown) => (isRecord(value) ? value : refuse());
const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : refuse());
const filled = (value: unknown) => trimmed(value) || refuse();
const matching = (value: unknown, pattern: RegExp) =>
  pattern.test(trimmed(value)) ? trimmed(value) : refuse();
const exactVersion = (value: unknown) => (isExactVersion(trimmed(value)) ? trimmed(value) : refuse());

/**
 * Has the type never, so that it fits in wherever a value is expected.
 */
function refuse(): never {
  const message = "Registry server metadata does not match the Generic Registry v0.1 contract";
  throw new DistributionError("invalid-schema", message);
}
