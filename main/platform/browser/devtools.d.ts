/** The parts of the library that speak the browser's protocol, loaded without the rest of it. */
declare module "puppeteer-core/internal/cdp/Connection.js" {
  export { Connection } from "puppeteer-core";
}
declare module "puppeteer-core/internal/api/CDPSession.js" {
  export const CDPSessionEvent: { readonly Disconnected: symbol };
}
declare module "puppeteer-core/internal/node/PipeTransport.js" {
  import type { ConnectionTransport } from "puppeteer-core";
  export const PipeTransport: new (
    write: NodeJS.WritableStream,
    read: NodeJS.ReadableStream,
  ) => ConnectionTransport;
}
