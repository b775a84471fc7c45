/** Makes the files that `psql` runs of SQL that nobody has read: with what SQL can do, and nothing that `psql` can. */
import { randomBytes } from "node:crypto";

const refusal = "psql meta-commands (an unquoted `\\`) are not allowed in SQL";

/** Throws on SQL with a backslash outside of comments and quoted text, where `psql` takes commands of its own. */
export function rejectPsqlMetaCommands(sql: string): string {
  for (let at = 0; at < sql.length; ) {
    at += matchAt(/[^\\'"$/-]+/y, sql, at)?.length ?? 0;
    if (at >= sql.length) break;
    if (sql[at] === "\\") throw new Error(refusal);
    const end = endOfQuoted(sql, at);
    if (end === null) throw new Error(refusal);
    at = end;
  }
  return sql;
}

/** Where a comment or a quoted text that begins here ends, or the next character when none does; null without an end. */
function endOfQuoted(sql: string, at: number): number | null {
  if (sql.startsWith("--", at) || sql.startsWith("/*", at)) return endOfComment(sql, at);
  const char = sql[at];
  if (char === "'" || char === '"') {
    for (let end = sql.indexOf(char, at + 1); end !== -1; end = sql.indexOf(char, end + 2)) {
      if (sql[end + 1] !== char) return end + 1;
    }
    return null;
  }
  const tag = matchAt(/\$(?:[A-Za-z_][A-Za-z0-9_]*)?\$/y, sql, at);
  if (!tag) return at + 1;
  const end = sql.indexOf(tag, at + tag.length);
  return end === -1 ? null : end + tag.length;
}

/** `psql` ends a line comment at a carriage return as well. Null for a block that isn't closed. */
function endOfComment(sql: string, at: number): number | null {
  if (sql.startsWith("--", at)) return at + (matchAt(/[^\r\n]*/y, sql, at)?.length ?? 0);
  let depth = 0;
  const marks = /\/\*|\*\//g;
  marks.lastIndex = at;
  for (let mark = marks.exec(sql); mark; mark = marks.exec(sql)) {
    depth += mark[0] === "/*" ? 1 : -1;
    if (depth === 0) return marks.lastIndex;
  }
  return null;
}

/** What may be a statement each, without the comments before it. */
export function sqlStatements(sql: string): string[] {
  return statementStarts(sql).flatMap((start) => matchAt(/[^;]+/y, sql, start) ?? []);
}

/**
 * Where statements may begin: after each semicolon and the blanks and comments behind it. Semicolons in quoted text
 * count, too. Where such text ends depends on settings of the server, and one start too many only calls for more care.
 */
function statementStarts(sql: string): number[] {
  const ends = [...sql.matchAll(/;/g)].map(({ index }) => index + 1);
  return [...new Set([0, ...ends].map((end) => skipBlank(sql, end)))];
}

function skipBlank(sql: string, start: number): number {
  let at = start;
  for (;;) {
    at += matchAt(/\s*/y, sql, at)?.length ?? 0;
    if (!sql.startsWith("--", at) && !sql.startsWith("/*", at)) return at;
    at = endOfComment(sql, at) ?? sql.length;
  }
}

/**
 * Throws on what would end the transaction that keeps a query from writing, and on what writes in spite of it; `do` runs
 * a text that can hide either.
 */
function refuseWayAround(sql: string): void {
  for (const start of statementStarts(sql)) {
    const word = matchAt(/(?:commit|end|rollback|abort|prepare|copy|do)\b/iy, sql, start);
    if (!word) continue;
    const isPreparedQuery =
      word.toLowerCase() === "prepare" &&
      !matchAt(/transaction\b/iy, sql, skipBlank(sql, start + word.length));
    if (isPreparedQuery) continue;
    throw new Error(`a read-only query cannot contain ${word.toUpperCase()}`);
  }
}

/**
 * `psql` can be talked into its own commands from within quotes, by settings of the server and by its variables. Once
 * restricted it refuses them all; older versions don't know the word and then stop at it.
 */
function restricted(sql: string): string {
  const isSuspect = sql.includes("\\") || /:[\p{L}_]/u.test(sql.replaceAll("::", ""));
  if (!isSuspect) return sql;
  return [...forgetConnection, `\\restrict ${randomBytes(16).toString("hex")}`, sql].join("\n");
}

/** `psql` would put the words of the connection into the SQL, where a host may be named like a statement. */
const forgetConnection = ["HOST", "DBNAME", "USER"].map((name) => `\\unset ${name}`);

/**
 * Once something was read, the transaction can't be made writable again. It is undone in the end, as older servers let
 * some functions write in spite of it.
 */
export function readOnlyScript(sql: string): string {
  refuseWayAround(rejectPsqlMetaCommands(sql));
  return [
    "\\set QUIET on",
    "begin read only;",
    "select 1 as mivo_seen \\gset",
    restricted(sql),
    "; rollback;",
  ].join("\n");
}

export function writingScript(sql: string): string {
  return restricted(rejectPsqlMetaCommands(sql));
}

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0];
}
