import { medianMs, report } from "../../testing/bench.ts";
import { redactSecrets } from "./redaction.ts";

const megabytes = 4;
const samples = {
  "log lines": "2026-01-01 12:00:00 GET /api/items?page=2 200 12ms agent=browser\n",
  "text with secrets": "login ann@mail.example.org with password=hunter2 and Bearer abcdefghijklmnop\n",
  "hostile: keywords without a value": "token",
  "hostile: addresses without a domain": "a@",
  "hostile: keys without an end": "token=-----BEGIN PRIVATE KEY-----",
  "hostile: other armour without an end": "token=-----BEGIN ",
  "hostile: values that end in a backslash": 'token="\\" ',
};
for (const [name, piece] of Object.entries(samples)) {
  const text = piece.repeat((megabytes * 1_000_000) / piece.length);
  report(`redaction, ${name}`, megabytes / ((await medianMs(() => redactSecrets(text), 3)) / 1000), "MB/s");
}
