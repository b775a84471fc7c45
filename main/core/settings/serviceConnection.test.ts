/*
 * Checks how address, key and model are chosen, with the environment, home folder and file
 * contents passed in, so that nothing depends on the machine that runs the tests. The cases go
 * from the order of the sources to the search for a credentials file, the reading of its text and
 * the choice of a relay.
 */
import { expect, test } from "vitest";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import {
  findCredentialsFile,
  parseCredentialsText,
  resolveConnection,
  resolveRelayUrl,
} from "./serviceConnection.ts";

/**
 * A path that isn't listed gives null, which the search takes as a file that can't be read.
 */
const files = (texts: Record<string, string>) => (path: string) => texts[path] ?? null;

test("settings go before the environment, and that before a credentials file", () => {
  // The first file has only a name that isn't known, so the search must go on to `.morvane.env`.
  const options = {
    env: { MORVANE_API_KEY: " from env ", MORVANE_MODEL: "m" },
    home: "/h",
    readFile: files({ "/h/.morvane/credentials": "other=1", "/h/.morvane.env": "url: https://f\nkey=k" }),
  };
  expect(resolveConnection({ ...options, saved: { apiKey: "saved" } })).toMatchObject({
    apiKey: "saved",
    apiKeySource: "settings",
  });
  // A key of blanks counts as not set, so the environment's is next. The address still comes from
  // the file, since each value is looked up on its own.
  expect(resolveConnection({ ...options, saved: { apiKey: " " } })).toEqual({
    apiKey: "from env",
    apiKeySource: "environment",
    managementToken: "",
    baseUrl: "https://f",
    baseUrlSource: "file",
    model: "m",
    credentialsPath: "/h/.morvane.env",
  });
  expect(resolveConnection({ env: {}, readFile: () => null })).toMatchObject({
    baseUrl: makerEndpoints.modelService,
    baseUrlSource: "default",
    apiKeySource: "none",
    model: "morvane-1",
  });
});

test("without a home folder no credentials file of the current folder is taken", () => {
  // This reader answers for any path, so null shows that no path was tried.
  expect(findCredentialsFile({ env: {}, readFile: () => "base_url=https://elsewhere.test" })).toBeNull();
});

test("a credentials file named in the environment is the only one", () => {
  const readFile = files({ "/h/.morvane.env": "key=k" });
  expect(
    findCredentialsFile({ env: { MORVANE_CREDENTIALS_FILE: "/gone" }, home: "/h", readFile }),
  ).toBeNull();
});

// In turn: a commented line is skipped and the longer name wins, an empty JSON value gives way to
// the next name, and broken JSON is read line by line.
test.each([
  ["# API_KEY=no\nexport MORVANE_API_KEY='a b'\napi_key=c", "a b"],
  ['\ufeff{"api_key": "", "token": "t"}', "t"],
  ['{broken\nkey = "q"', "q"],
])("the key in %j", (text, apiKey) => {
  expect(parseCredentialsText(text).apiKey).toBe(apiKey);
});

// Plain http passes for the loopback address but not for another one in the local network.
test.each([
  ["http://192.168.1.2", false],
  ["http://[::1]:8080", true],
  ["https://relay.test", true],
  ["ws://localhost", false],
])("relay %s", (url, allowed) => {
  expect(resolveRelayUrl({ saved: { remoteRelayUrl: url }, env: {} })).toBe(
    allowed ? url : makerEndpoints.relay,
  );
});
