/** How memory writes places down: paths from the home folder on as "~/…", pages of web apps as "system:name". */
import { foldLower } from "../../../../common/text/text.ts";

const drivePath = /^[A-Za-z]:[\\/]/;

/** Whether a text is the place of a file or folder. */
export function isPathLocator(value: unknown): value is string {
  return typeof value === "string" && (/^(?:\/|~$|~[\\/])/.test(value) || drivePath.test(value));
}

/** Anything outside the home folder stays as it is. */
export function toHomeLocator(path: string, home: string): string {
  const root = home.replace(/[\\/]+$/, "");
  if (!root) return path;
  const ignoresCase = drivePath.test(path) && /^[A-Za-z]:/.test(root);
  const comparable = (text: string) => (ignoresCase ? text.replaceAll("\\", "/").toLowerCase() : text);
  if (!comparable(path).startsWith(comparable(root))) return path;
  const rest = path.slice(root.length);
  if (!rest) return "~";
  return /^[\\/]/.test(rest) ? `~/${rest.slice(1).replaceAll("\\", "/")}` : path;
}

export function fromHomeLocator(locator: string, home: string): string {
  const root = home.replace(/[\\/]+$/, "");
  if (!root || !/^~(?:$|[\\/])/.test(locator)) return locator;
  if (locator === "~") return home;
  const separator = drivePath.test(root) && root.includes("\\") ? "\\" : "/";
  return root + separator + locator.slice(2).replace(/[\\/]/g, separator);
}

export function locatorBaseName(locator: string): string {
  return locator.split(/[\\/]/).filter(Boolean).at(-1) ?? "";
}

/** The folder around a place; null where that tells nothing. */
export function locatorParent(locator: string): string | null {
  if (!isPathLocator(locator)) return null;
  const bare = locator.replace(/[\\/]+$/, "");
  const parent = bare.slice(0, Math.max(0, bare.search(/[\\/][^\\/]*$/)));
  return parent === "" || parent === "~" || /^[A-Za-z]:$/.test(parent) ? null : parent;
}

/** Whether a folded text names something as a whole: "shop" isn't in "shop-api", "shop.io" or "src/shop/index.ts". */
export function holdsName(text: string, name: string): boolean {
  const wanted = foldLower(name);
  for (let at = wanted ? text.indexOf(wanted) : -1; at >= 0; at = text.indexOf(wanted, at + 1)) {
    const end = at + wanted.length;
    const begins = !/[\p{L}\p{N}_./~-]/u.test(text.slice(Math.max(0, at - 1), at));
    if (begins && /^\.*(?:[^\p{L}\p{N}_.-]|$)/u.test(text.slice(end, end + 2))) return true;
  }
  return false;
}
