import { expect, test } from "vitest";
import { redactForMemory, redactOutput, redactSecrets } from "./redaction.ts";
import { redactValue } from "./redactValue.ts";

const armour = [
  "-----BEGIN OPENSSH PRIVATE KEY-----",
  "b3BlbnNzaC1r",
  "-----END OPENSSH PRIVATE KEY-----",
].join("\n");
const githubToken = `github_pat_${"1a".repeat(11)}_${"2b".repeat(20)}`;
const jwt = `eyJhbGciOiJIUzI1NiJ9.${"a".repeat(12)}.sig_nature`;

test.each([
  ["names keep their spacing", "db_password = hunter2, ok", "db_password = [redacted:secret] ok", "secret"],
  ["a quoted value goes whole", "Token: 'two words' x", "Token: [redacted:secret] x", "secret"],
  [
    "an escaped quote doesn't end it",
    String.raw`API_KEY="a\"b c" x`,
    "API_KEY=[redacted:secret] x",
    "secret",
  ],
  ["an armoured key as a value", `PRIVATE_KEY=${armour}\nx`, "PRIVATE_KEY=[redacted:secret]\nx", "secret"],
  ["a bearer token as a value", "token: Bearer abc x", "token: [redacted:secret] x", "secret"],
  ["an armoured key alone", `a\n${armour}\nb`, "a\n[redacted:privatekey]\nb", "privatekey"],
  [
    "a name behind another keyword",
    "aws_secret_access-key=abc x",
    "aws_secret_access-key=[redacted:secret] x",
    "secret",
  ],
  [
    "no key, only its marker's beginning",
    "token=-----BEGIN x -----END PRIVATE KEY-----",
    "token=[redacted:secret] x -----END PRIVATE KEY-----",
    "secret",
  ],
  [
    "a field of JSON that was cut off",
    '{"token":"Bearer abc def\nx',
    '{"token":[redacted:secret]\nx',
    "secret",
  ],
  ["a field of JSON", '{"password":"two words","n":1}', '{"password":[redacted:secret],"n":1}', "secret"],
  [
    "a field of JSON in a text",
    String.raw`"{\"api-key\": \"a\\\"b c\",\"n\":1}"`,
    String.raw`"{\"api-key\": [redacted:secret],\"n\":1}"`,
    "secret",
  ],
  [
    "a backslash at the end of a quoted value",
    String.raw`password="C:\my dir\" user="ann"`,
    'password=[redacted:secret] user="ann"',
    "secret",
  ],
  ["an escaped quote before a gap", String.raw`password="a\" b" x`, "password=[redacted:secret] x", "secret"],
  ["a web token", `x ${jwt} y`, "x [redacted:jwt] y", "jwt"],
  ["a provider key", `sk-${"a1".repeat(9)}`, "[redacted:apikey]", "apikey"],
  ["a bearer header", "Authorization: Bearer abcdef.ghi-jkl", "Authorization: [redacted:bearer]", "bearer"],
  ["an address", "to ann.o+x@mail.example.org.", "to [redacted:email].", "email"],
  ["a login", "https://ann:pw@mail.test:80/x", "https://ann:[redacted:email]:80/x", "email"],
  [
    "a login to this machine",
    "https://ann:p@ss!@localhost:80/x",
    "https://ann:[redacted:email]:80/x",
    "email",
  ],
  ["a login by address", "postgres://a@b.cd:pw@localhost/db", "postgres://[redacted:email]/db", "email"],
  ["a login by number", "redis://:pw@127.0.0.1.", "redis://:[redacted:email].", "email"],
  [
    "an address beside a port",
    '["http://localhost:80","git://a@b.cd:22"]',
    '["http://localhost:80","git://[redacted:email]:22"]',
    "email",
  ],
  [
    "what other rules took out of a login",
    `https://ghp_${"a".repeat(20)}@git.test https://ann:[redacted:secret]@git.test`,
    "https://[redacted:github]@git.test https://ann:[redacted:secret]@git.test",
    "github",
  ],
])("redactSecrets: %s", (_, text, clean, label) => {
  expect(redactSecrets(text)).toEqual({ clean, redactions: [{ label, count: 1 }] });
});

test.each([
  "a token of thanks",
  "tokens: ",
  '{"total_tokens":12,"token":null,"tokens":["a"]}',
  "me@home",
  "@example.org",
  "eyJshort.a.b",
  "sk-learn",
  "ghp_short",
])("no secret in %j", (text) => {
  expect(redactSecrets(text)).toEqual({ clean: text, redactions: [] });
});

test("each kind is counted once for each secret, in the order of the rules", () => {
  expect(redactSecrets("a@b.cd e@f.gh, secret=1 secret=2 x@y.zz").redactions).toEqual([
    { label: "secret", count: 2 },
    { label: "email", count: 3 },
  ]);
});

test.each([
  ["my database password is Hyazinth42", "Hyazinth42"],
  ["set the admin password to Hyazinth42, please", "Hyazinth42"],
  ["the password for the staging server is Hyazinth42", "Hyazinth42"],
  ["a password for the token Hyazinth42 is missing", "Hyazinth42"],
  ["define('DB_PASSWORD', 'Krokus77')", "Krokus77"],
  ["<password>Tulpe1999</password>", "Tulpe1999"],
  ["the secret API key: Rose-2024-x", "Rose-2024-x"],
  ["password=[redacted:secret] or v1.22.3", null],
  ["a token limit of 128000 and tokens[offset_12]", null],
  ["Reset the password. Python311 stays", null],
])("memory is stricter than the log: %s", (text, secret) => {
  expect(redactForMemory(text).clean).toBe(secret ? text.replace(secret, "[redacted:secret]") : text);
});

test.each([
  ["MORVANE_API_KEY=mv_0123456789", "mv_0123456789", "secret"],
  [`PGPASSWORD='tulip-1999!'`, "tulip-1999!", "secret"],
  ['"access_token": "8f14e45fceea167a"', "8f14e45fceea167a", "secret"],
  ["> Authorization: Bearer abcdef0123", "abcdef0123", "secret"],
  ["origin\thttps://ann:pw@git.test/a.git (push)", "pw@git.test", "login"],
  [`origin\thttps://${githubToken}@github.com/a.git`, githubToken, "github"],
  [armour, armour, "privatekey"],
  [`key ${jwt}`, jwt, "jwt"],
])("the output of tools loses what is a secret beyond doubt: %s", (text, secret, label) => {
  expect(redactOutput(text)).toBe(text.replace(secret, `[redacted:${label}]`));
});

test.each([
  "token: string",
  "SyntaxError: Unexpected token: x1",
  "Author: Ann <ann@mail.example.org>",
  "const token = parseToken2(source1)",
  "int check_private_key(X509_REQ *request)",
  "TOKEN_URL=https://oauth2.example.org/token",
  "secrets/default-token-x7k2p9fq.json",
  "password: correcthorse",
  "Bearer authentication",
])("the output of tools keeps %j", (text) => {
  expect(redactOutput(text)).toBe(text);
});

/** Each would take minutes if a rule read the rest of the text again from every possible beginning. */
test.each([
  "token",
  "token ",
  "token-",
  "eyJ-",
  "a@",
  "://a:",
  "a.",
  "password='",
  'token="\\" ',
  'token":\\"\\\\\\"',
  "-----BEGIN PRIVATE KEY-----",
  "token=-----BEGIN ",
  "token=-----BEGIN PRIVATE KEY-----",
  "ghp_a",
])("a long text of %j repeated is no trap", (piece) => {
  const text = piece.repeat(Math.ceil(2_000_000 / piece.length));
  expect(redactForMemory(text).clean.length).toBeGreaterThan(0);
  expect(redactOutput(text).length).toBeGreaterThan(0);
});

test("redactValue judges texts by their key, and members of a record by their own", () => {
  const shared = { note: "mail a@b.cd" };
  const loop: Record<string, unknown> = {
    shared,
    again: shared,
    big: 12n,
    gone: undefined,
    list: [undefined, Number.NaN],
  };
  loop.self = loop;
  loop.authorization = { scheme: "basic", apiKey: 5, cookie: "x" };
  expect(redactValue(loop)).toEqual({
    shared: { note: "mail [redacted:email]" },
    again: { note: "mail [redacted:email]" },
    big: "12",
    list: [null, null],
    self: "[circular]",
    authorization: { scheme: "basic", apiKey: 5, cookie: "[redacted]" },
  });
  const hostile = redactValue(JSON.parse('{"__proto__": {"polluted": true}}')) as object;
  expect(Object.keys(hostile)).toEqual(["__proto__"]);
});

test("redactValue shortens long texts first and cuts only what is still too long", () => {
  expect(redactValue({ a: "x".repeat(10_000) })).toEqual({ a: `${"x".repeat(200)}…[truncated]` });
  const many = redactValue(Array.from({ length: 900 }, () => "short")) as {
    _truncated: boolean;
    preview: string;
  };
  expect(many._truncated).toBe(true);
  expect(many.preview).toHaveLength(4000);
});
