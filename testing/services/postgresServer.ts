/** A PostgreSQL server of its own for one test file, reached through a socket that nobody else sees. */
import { execFileSync, spawn } from "node:child_process";
import { chownSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface PostgresServer {
  /** For `psql`; without a password. */
  connection: string;
  end(): Promise<void>;
}

export const postgresPassword = "swordfish-of-the-test";

export async function startPostgresServer(): Promise<PostgresServer> {
  // Holds the data, the password file and the socket, so removing it at the end removes
  // everything.
  const folder = mkdtempSync(join(tmpdir(), "mivo-postgres-"));
  const data = join(folder, "data");
  // The server refuses to run as root.
  const user = process.getuid?.() === 0 ? { uid: idOf("-u"), gid: idOf("-g") } : {};
  // Must come before `initdb`, which runs as that user and creates the data folder in here.
  if (user.uid !== undefined && user.gid !== undefined) chownSync(folder, user.uid, user.gid);
  // The environment isn't inherited, so PG variables of whoever runs the tests can't change the
  // server.
  const options = { ...user, cwd: folder, env: { PATH: process.env.PATH, LC_ALL: "C.UTF-8" } };
  const passwordFile = join(folder, "password");
  writeFileSync(passwordFile, postgresPassword);
  execFileSync(
    program("initdb"),
    ["-D", data, "-U", "tester", "-A", "scram-sha-256", "--pwfile", passwordFile, "--no-sync"],
    { ...options, stdio: ["ignore", "ignore", "pipe"] },
  );
  // An empty `listen_addresses` turns TCP off and leaves only the socket in the folder. Without
  // `fsync` a crash may lose data, which doesn't matter here. Prepared transactions are off by
  // default; this allows one at a time.
  const settings = [
    "listen_addresses=",
    `unix_socket_directories=${folder}`,
    "fsync=off",
    "max_prepared_transactions=1",
  ];
  const server = spawn(program("postgres"), ["-D", data, ...settings.flatMap((one) => ["-c", one])], {
    ...options,
    stdio: ["ignore", "ignore", "pipe"],
  });
  // Listened for from the start, so that `end` also resolves when the server has already stopped
  // by itself.
  const ended = new Promise<void>((resolve) => server.once("close", () => resolve()));
  await new Promise<void>((resolve, reject) => {
    let said = "";
    server.stderr.setEncoding("utf8").on("data", (text: string) => {
      // Output comes in pieces that may split the message, so the whole of it is searched. It also
      // goes into the error.
      said += text;
      if (said.includes("ready to accept connections")) resolve();
    });
    server.once("close", () => reject(new Error(`PostgreSQL didn't start: ${said}`)));
  });
  return {
    connection: `host=${folder} user=tester dbname=postgres`,
    async end() {
      // SIGINT is PostgreSQL's fast shutdown: it disconnects clients, where SIGTERM would wait for
      // them to leave.
      server.kill("SIGINT");
      // The server still writes to its folder while it shuts down.
      await ended;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/**
 * Runs only for root, and throws when the system has no user "postgres".
 */
const idOf = (which: string) => Number(execFileSync("id", [which, "postgres"], { encoding: "utf8" }));

/** Debian keeps the server's programs off the search path. */
function program(name: string): string {
  const home = "/usr/lib/postgresql";
  try {
    // Compared as numbers, the newest first: 16 comes before 9, which sorting as text would turn
    // around.
    const [version] = readdirSync(home).sort((one, other) => Number(other) - Number(one));
    return join(home, version ?? "", "bin", name);
  } catch {
    // Without that folder, the search path has to know the program.
    return name;
  }
}
