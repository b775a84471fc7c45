/** The library that reads and changes pictures: loaded with the first one, as it is native and would hold up each start. */
import { createRequire } from "node:module";

const require = createRequire(import.meta.url);

export function pictureLibrary(): typeof import("@napi-rs/image") {
  return require("@napi-rs/image");
}
