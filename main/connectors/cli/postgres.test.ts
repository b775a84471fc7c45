/*
 * Runs the Postgres connector's two tools through `psql` against a test server, and checks what
 * comes back, what is refused and what is left in the database. All server tests share one table
 * with a single row, whose price goes from 3 to 4 to 5 as they run, so their order matters and
 * later ones count on that one row still being there. The last tests need no server: they look at
 * the scripts, the classification and the refusals that come before `psql` starts.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import {
  type PostgresServer,
  postgresPassword,
  startPostgresServer,
} from "../../../testing/services/postgresServer.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { cliConnectorTools } from "./cliConnector.ts";
import { postgresConnector } from "./postgres.ts";

/**
 * Taken by position from the connector's `operations`, so a new order there would swap the two.
 */
const [query, execute] = cliConnectorTools(postgresConnector);
let server: PostgresServer | undefined;

beforeAll(async () => {
  server = await startPostgresServer();
  await run(execute, "create table fruit (name text, price int); insert into fruit values ('plum', 3)");
});
afterEach(() => void vi.unstubAllEnvs());
afterAll(() => server?.end());

/**
 * Answers every secret key with the password, and keeps only the exit code and the output of the
 * result.
 */
async function run(tool: typeof query, sql: string) {
  const args = { connection: server?.connection, sql };
  const result = await tool?.run(args, { secretLookup: () => postgresPassword });
  return { exitCode: result?.exitCode, output: result?.output ?? "" };
}

test("rows come as CSV, and changes tell what they changed", async () => {
  // The `:x` makes the script suspect, so this query also runs behind `\restrict`. That the output
  // holds only the rows shows that the transaction and the marker query around it print nothing.
  expect(await run(query, "select name, price::text, ':x' as colon from fruit")).toEqual({
    exitCode: 0,
    output: "name,price,colon\nplum,3,:x\n",
  });
  expect(await run(execute, "update fruit set price = 4")).toMatchObject({ output: "UPDATE 1\n" });
  // The server itself sends the password back in a row, so it must be taken out of the output, not
  // just of the command.
  expect((await run(query, `select '${postgresPassword}'`)).output).toBe("?column?\n«redacted»\n");
});

test("the user's own settings of psql hold no change back and add nothing to the rows", async () => {
  const settings = join(temporaryFolder(), "psqlrc");
  // With autocommit off, `psql` would drop the update when it ends, and timing would add a line
  // after the rows. `-X` keeps this file from being read.
  writeFileSync(settings, "\\set AUTOCOMMIT off\n\\timing on\n");
  vi.stubEnv("PSQLRC", settings);
  expect(await run(execute, "update fruit set price = 5")).toMatchObject({ output: "UPDATE 1\n" });
  // Another `psql` process reads here, so it sees 5 only if the update was committed.
  expect(await run(query, "select price from fruit")).toMatchObject({ output: "price\n5\n" });
});

test("what is stopped ends on the server, too", async () => {
  const working = async () =>
    (await run(query, "select query from pg_stat_activity where query like 'delete%' and state = 'active'"))
      .output;
  // The condition is worked out for the one row in the table, so the statement sleeps for up to a
  // minute and deletes nothing unless it gets to the end.
  const sql = "delete from fruit where pg_sleep(60) is not null";
  const stop = new AbortController();
  const call = execute?.run(
    { connection: server?.connection, sql },
    { secretLookup: () => postgresPassword, signal: stop.signal },
  );
  // A stop before the server has begun the statement would prove nothing, so this waits until it
  // is listed as active.
  await vi.waitFor(async () => expect(await working()).toContain(sql), 10_000);
  stop.abort();
  expect(await call).toMatchObject({ aborted: true });
  // The header alone means that no such statement is active any more. `psql` passes an interrupt
  // on to the server as a cancel request.
  expect(await working()).toBe("query\n");
});

// The plain writes fail on the server, in the read-only transaction. Those with COMMIT, PREPARE
// TRANSACTION, COPY or DO are refused before anything runs. In the case with quotes, the scan for
// backslashes takes `\''` for a doubled quote and the rest for one string, but the semicolon
// inside still counts as a start, so `commit` is found.
test.each([
  ["a write", "insert into fruit values ('fig', 1)"],
  ["a write within a query", "with x as (delete from fruit returning 1) select * from x"],
  ["an end of its transaction", "select 1; /* a /* b */ */ -- c\r commit; delete from fruit"],
  ["one behind a semicolon in a comment", "-- a; b\ncommit; delete from fruit"],
  ["one that quotes hide", "select E'\\''; commit; delete from fruit; select '"],
  ["a prepared one", "prepare /* ; */ transaction 'x'; delete from fruit"],
  ["another mode for its transaction", "set transaction read write; delete from fruit"],
  ["a program on the server", "copy (select 1) to program 'cat >&2'"],
  ["one that a block hides", "do E'begin execute ''copy (select 1) to program ''''cat >&2''''''\\x3b end'"],
  ["words of the connection as SQL", "select 1 as :USER"],
  [
    "another mode for the session",
    "set session characteristics as transaction read write; delete from fruit",
  ],
])("a query refuses %s", async (_, sql) => {
  expect((await run(query, sql)).exitCode).not.toBe(0);
  // One row means that neither the insert nor a delete was committed.
  expect((await run(query, "select count(*) from fruit")).output).toBe("count\n1\n");
});

test("a query leaves nothing behind that the server lets it write", async () => {
  // Its result isn't looked at: a server may refuse this in a read-only transaction or let it
  // through, and then the final rollback has to undo it.
  await run(query, "select lo_create(0)");
  expect((await run(query, "select count(*) from pg_largeobject_metadata")).output).toBe("count\n0\n");
});

// The plain one and the one behind a comment are refused by the scan for backslashes. The other
// two pass it, as it reads `'\''` or `$x$` as the start of a longer quoted text where `psql` does
// not, and so they depend on `\restrict`.
test.each([
  ["plain", (command: string) => `select 1 \\! ${command}\n`],
  ["behind an escaped quote", (command: string) => `select E'\\'' \\! ${command}\n --'`],
  ["behind a comment", (command: string) => `select 1 -- x\r\\! ${command}\n`],
  ["behind a name with dollars", (command: string) => `select 1 as a$x$ \\! ${command}\n, 2 as b$x$`],
])("no command of psql runs: %s", async (_, sql) => {
  const file = join(temporaryFolder(), "written");
  for (const tool of [query, execute]) {
    expect((await run(tool, sql(`touch ${file}`))).exitCode).not.toBe(0);
  }
  // The file would exist if the shell had run `touch`, whatever the exit code says.
  expect(existsSync(file)).toBe(false);
});

// The first holds a backslash in each kind of quoted text and comment, and `$x$` within `$t$`
// doesn't end it. `$1` opens no quoted text, so the backslash after it counts. Text or comments
// left open are refused with the same message.
test.each([
  ["select '\\d', \"a\\b\", $$\\!$$, $t$\\$x$\\$t$, /* /* \\ */ */ 1 -- \\", true],
  ["select $1 \\g", false],
  ["select 'open", false],
  ["select /* /* */ 1", false],
])("%s passes: %s", (sql, passes) => {
  // This is `execute`, whose script may have lines put before the SQL, so the SQL only has to be
  // contained in it.
  const script = () => postgresConnector.operations[1]?.fileInput?.text({ sql });
  if (passes) expect(script()).toContain(sql);
  else expect(script).toThrow("meta-commands");
});

// One dangerous statement decides for the whole text. In the last case the comment is skipped from
// the start, which leaves `drop table fruit` as a statement of its own, although the semicolon in
// the comment gives another that begins with `insert`.
test.each([
  ["insert into t values (1)", "prompt", false],
  ["insert into t values (1); -- then\n drop table t", "danger", true],
  ["-- a; insert\ndrop table fruit", "danger", true],
])("%s calls for %s", (sql, tier, danger) => {
  expect(execute?.classify?.({ sql }, {})).toMatchObject({ tier, danger });
});

test("an option in place of a connection is refused, and so is a call without the password", async () => {
  // The blank in front must not hide the dash, so the text has to be trimmed before it is checked.
  const args = { connection: " -c '\\! id'", sql: "select 1" };
  expect(await query?.run(args, { secretLookup: () => "x" })).toMatchObject({
    error: true,
    output: expect.stringContaining("not a psql option"),
  });
  // The connection is still the bad one, so this also shows that a missing secret is reported
  // first.
  expect(await query?.run(args, { secretLookup: () => "" })).toMatchObject({
    output: "error: Postgres needs PGPASSWORD — set this secret and retry.",
  });
});
