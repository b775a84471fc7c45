// Checks who imports whom: layers look down only, and no two folders import each other, also by a detour.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

/** Each layer with those that it may import besides itself; the first that a path begins with counts. */
const layers = {
  common: [],
  "main/platform": ["common", "scripts"],
  "main/core": ["common"],
  "main/safety": ["common", "main/core"],
  "main/tools": ["common", "main/core", "main/safety"],
  "main/turn": ["common", "main/core", "main/safety", "main/tools"],
  "main/harness-detect": ["common", "main/core", "main/safety"],
  "main/context": ["common", "main/core", "main/safety", "main/tools", "main/turn", "main/harness-detect"],
  "main/connectors": ["common", "main/core", "main/safety", "main/tools", "main/turn"],
  "main/jobs": [
    "common",
    "main/core",
    "main/safety",
    "main/tools",
    "main/turn",
    "main/harness-detect",
    "main/connectors",
  ],
  "main/automation": [
    "common",
    "main/core",
    "main/safety",
    "main/tools",
    "main/turn",
    "main/harness-detect",
    "main/connectors",
    "main/jobs",
  ],
  "main/companion": [
    "common",
    "main/core",
    "main/safety",
    "main/tools",
    "main/turn",
    "main/context",
    "main/connectors",
    "main/jobs",
    "main/automation",
  ],
  "main/app": ["common", "main"],
  renderer: ["common"],
};

const isBelow = (path, folder) => path === folder || path.startsWith(`${folder}/`);
/** A file that stands in the layer itself is a room of its own. */
const roomOf = (file) => (Object.hasOwn(layers, dirname(file)) ? file : dirname(file));
const layerOf = (file) => Object.keys(layers).find((layer) => isBelow(file, layer));

const files = Object.keys(layers)
  .flatMap((layer) => {
    try {
      return readdirSync(join(root, layer), { recursive: true, withFileTypes: true });
    } catch {
      return [];
    }
  })
  .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name) && !/\.(test|bench)\./.test(entry.name))
  .map((entry) => join(entry.parentPath, entry.name).slice(root.length).replaceAll("\\", "/"));

const complaints = [];
/** Of each folder, the folders that it imports, with one import as the example. */
const rooms = new Map();

for (const file of files) {
  const layer = layerOf(file);
  for (const [, specifier] of readFileSync(join(root, file), "utf8").matchAll(
    /(?:from|import)\s*\(?\s*"(\.[^"\n]+)"/g,
  )) {
    const target = posix.join(posix.dirname(file), specifier);
    if (!isBelow(target, layer) && !layers[layer].some((allowed) => isBelow(target, allowed))) {
      complaints.push(
        `${file} imports ${target}: ${layer} may import only ${layers[layer].join(", ") || "itself"}.`,
      );
    }
    const [from, to] = [roomOf(file), roomOf(target)];
    if (!rooms.has(from)) rooms.set(from, new Map());
    if (from !== to) rooms.get(from).set(to, `${file} imports ${target}`);
  }
}

/** The first way round from a room back to one that is on the way to it. */
function findCircle() {
  const done = new Set();
  function visit(room, way) {
    if (way.includes(room)) return [...way.slice(way.indexOf(room)), room];
    if (done.has(room)) return null;
    for (const next of rooms.get(room)?.keys() ?? []) {
      const circle = visit(next, [...way, room]);
      if (circle) return circle;
    }
    done.add(room);
    return null;
  }
  for (const room of rooms.keys()) {
    const circle = visit(room, []);
    if (circle) return circle;
  }
  return null;
}

const circle = findCircle();
if (circle) {
  complaints.push("These folders import each other in a circle:");
  for (const [index, room] of circle.slice(1).entries()) {
    complaints.push(`  ${rooms.get(circle[index]).get(room)}`);
  }
}
if (complaints.length > 0) {
  console.error(complaints.join("\n"));
  process.exit(1);
}
