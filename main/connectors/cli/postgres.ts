/*
 * Describes, as data, two ways to run SQL through `psql`: one that reads within a transaction that
 * is rolled back, and one that changes the database. Nothing runs here. For a call, `text` turns
 * the SQL into a script and `argv` builds the shell line that runs the script's file, so the SQL
 * itself never stands in the command. Both throw on input they refuse.
 */
import { textOf } from "../../../common/records.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { shellQuoteLine } from "../../tools/shell/toolCommand.ts";
import type { CliConnectorDefinition } from "./cliConnector.ts";
import { readOnlyScript, sqlStatements, writingScript } from "./psqlScript.ts";

/**
 * The two operations take the same arguments and differ only in what they say about `sql`.
 */
const parametersWith = (sql: string) => ({
  type: "object",
  properties: {
    connection: {
      type: "string",
      description:
        "libpq connection string or URL, e.g. 'postgresql://user@host:5432/db' or 'host=localhost dbname=app'. The password is supplied separately via the PGPASSWORD secret, not here.",
    },
    sql: { type: "string", description: sql },
  },
  required: ["connection", "sql"],
});

/** Without the user's own settings for it, which may hold back a change or add to the rows. */
const psql = "psql -X";

export const postgresConnector: CliConnectorDefinition = {
  id: "postgres",
  title: "Postgres",
  trust: "publisher",
  requires: { bins: ["psql"], network: true },
  // Any other signal ends `psql` alone, and the server works on.
  stopSignal: "SIGINT",
  catalog: {
    icon: "table",
    summary:
      "Query and change a Postgres database through the `psql` CLI you already have, with the password held as a secret rather than typed into a command.",
    unlocks:
      "Read-only SQL queries and, behind approval, mutating statements against any database psql can reach.",
    provenance: {
      author: "PostgreSQL Global Development Group",
      url: "https://www.postgresql.org/docs/current/app-psql.html",
    },
    install: {
      command: "",
      note: "Mivo drives the `psql` CLI already on your PATH; it never installs it for you.",
    },
  },
  secrets: [
    {
      key: "PGPASSWORD",
      env: "PGPASSWORD",
      description: "Password for the Postgres role in the connection string.",
    },
  ],
  operations: [
    {
      name: "query",
      verb: "read",
      description:
        "Run a read-only SQL query and return the result rows as CSV on stdout. Read-only — ideal as a crosscheck truth source: the DB's own answer, checked against what a local file or the model claims.",
      parameters: parametersWith("The SELECT (or other read-only) SQL to run."),
      fileInput: {
        // Throws on meta-commands and on statements that could leave the read-only transaction, so
        // such SQL never gets a script.
        text: ({ sql }) => readOnlyScript(textOf(sql)),
        // Without ON_ERROR_STOP, `psql` would go on after a failed statement in a file and could
        // still end with exit code 0.
        argv: (args, file) =>
          `${psql} ${connectionOf(args)} --csv -v ON_ERROR_STOP=1 -f ${shellQuoteLine(file)}`,
      },
    },
    {
      name: "execute",
      verb: "update",
      effect: "filesystem",
      description:
        "Run a mutating SQL statement (INSERT/UPDATE/DELETE/DDL) and return the command tag (e.g. 'UPDATE 3'). Asks before running — it changes the database. Multiple statements run with psql's normal autocommit; use explicit BEGIN/COMMIT when they must be atomic.",
      parameters: parametersWith("The mutating SQL statement to run."),
      fileInput: {
        text: ({ sql }) => writingScript(textOf(sql)),
        // No `--csv` here, and the script doesn't set QUIET, so command tags such as `UPDATE 3`
        // are printed.
        argv: (args, file) => `${psql} ${connectionOf(args)} -v ON_ERROR_STOP=1 -f ${shellQuoteLine(file)}`,
      },
      // Gives each statement on its own, so that a `drop` behind an `insert` is seen: `insert into
      // t values (1); drop table t` gives two texts.
      classifyTexts: ({ sql }) => sqlStatements(textOf(sql)),
    },
  ],
};

/**
 * Gives the connection as one quoted word for the shell line, or throws.
 */
function connectionOf({ connection }: ToolArguments): string {
  const given = textOf(connection).trim();
  // Quoting keeps the shell from splitting the text, but `psql` would still read a leading dash as
  // an option, such as `-c` with a command. The check comes after trimming, so blanks in front
  // don't get round it.
  if (!given || given.startsWith("-")) {
    throw new Error("connection must be a libpq connection string or URL, not a psql option");
  }
  return shellQuoteLine(given);
}
