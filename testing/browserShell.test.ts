import { mkdtempSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createBrowserShell } from "../main/platform/browser/browserShell.ts";
import type { ShellWindow } from "../main/platform/desktopShell.ts";
import { browserForTests, connectToBrowser, pageNamed, removeFolder, until } from "./browserWindows.ts";
import { runShellCases, type ShellUnderTest } from "./shellCases.ts";

const built = join(import.meta.dirname, "../out");

/** The host without a display, in this process, with the built pages. */
async function startHost(): Promise<ShellUnderTest & { folder: string; opened: string[] }> {
  const folder = mkdtempSync(join(tmpdir(), "mivo-shell-"));
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env;
  const opened: string[] = [];
  let exited = () => {};
  const ended = new Promise<void>((resolve) => {
    exited = resolve;
  });
  const shell = createBrowserShell({
    executable: browserForTests(folder),
    built,
    name: "Mivo",
    id: "mivo-test",
    version: "0",
    env,
    log: () => {},
    openAddress: async (address) => void opened.push(address),
    exit: exited,
  });
  shell.app.setFolder("userData", folder);
  await shell.start();
  const browser = await connectToBrowser(folder);
  return {
    shell,
    folder,
    opened,
    inPage: async (_: ShellWindow, expression) => (await pageNamed(browser, "chat")).evaluate(expression),
    async end() {
      await browser.disconnect();
      shell.app.quit();
      await ended;
      removeFolder(folder);
    },
  };
}

runShellCases("browser host", startHost);

test("what isn't the program's own page gets no answer and stays out", async () => {
  const host = await startHost();
  const served: string[] = [];
  const outside = createServer((request, response) => {
    served.push(request.url ?? "");
    response.end("<script>document.title = typeof mivo</script>");
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => outside.once("listening", resolve));
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  try {
    let calls = 0;
    host.shell.channels.handle("mivo:trending", () => ++calls);
    const window = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await window.loadPage("chat");

    expect(
      await host.inPage(
        window,
        `Object.getOwnPropertyNames(globalThis).filter((n) => /mivo/i.test(n)).join()`,
      ),
    ).toBe("mivo");
    await host.inPage(window, `(location.href = ${JSON.stringify(`${address}/away`)}, 0)`);
    await host.inPage(window, `(window.open(${JSON.stringify(`${address}/popup`)}), 0)`);
    // A frame of another origin has the same script injected, but nobody listens to it.
    const fromFrame = `new Promise((done) => {
      const frame = Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts", srcdoc: "x" });
      frame.onload = () => done(frame.contentWindow.length);
      document.body.append(frame);
    })`;
    await host.inPage(window, fromFrame);
    expect(
      await host.inPage(window, `fetch(${JSON.stringify(address)}).then(() => "let in", () => "kept out")`),
    ).toBe("kept out");
    expect(await host.inPage(window, `mivo.trending()`)).toBe(1);
    expect(served).toEqual([]);
    expect(host.opened).toEqual([`${address}/away`, `${address}/popup`]);

    // Pages of the web are shown without the bridge, only to take their picture.
    const capture = host.shell.windows.create({ width: 640, height: 480, visible: false });
    await capture.loadUrl(`${address}/page`);
    const picture = await capture.capturePage();
    expect(picture.isEmpty).toBe(false);
    expect(served.filter((url) => url !== "/favicon.ico")).toEqual(["/page"]);
    capture.destroy();
    await expect(
      host.shell.windows.create({ width: 9, height: 9, visible: false }).loadUrl("http://127.0.0.1:1/"),
    ).rejects.toThrow();
  } finally {
    outside.close();
    await host.end();
  }
});

test("a browser that crashes is told of, and the next window starts another", async () => {
  const host = await startHost();
  try {
    const gone: string[] = [];
    host.shell.app.on("helperProcessGone", (type) => gone.push(type));
    const window = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await window.loadPage("chat");
    const crashing = await connectToBrowser(host.folder);
    const { processInfo } = await (await crashing.target().createCDPSession()).send(
      "SystemInfo.getProcessInfo",
    );
    process.kill(processInfo.find((one) => one.type === "browser")?.id as number, "SIGKILL");
    await until(() => window.destroyed, "the window to close");
    await until(() => gone.length > 0, "the report");
    const next = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await next.loadPage("chat");
    expect(next.destroyed).toBe(false);
  } finally {
    await host.end();
  }
});
