/** An icon in the panel by the StatusNotifierItem protocol, with its menu by com.canonical.dbusmenu. */
import { defineInterface, type MessageBus, type PropertyDefinition } from "dbus-native";
import type { NativeMenuItem, NativeTray, NativeTrayOptions, Picture } from "../../nativeDesktop.ts";
import { answerTimeoutMs, hearSignals } from "./sessionBus.ts";

const watcher = "org.kde.StatusNotifierWatcher";
const menuPath = "/MenuBar";

/** It is seen while the desktop has a panel that shows icons, which may start later than the program. */
export async function createTrayItem(
  bus: MessageBus,
  { id, icon, tip, onClick }: NativeTrayOptions & { id: string },
): Promise<NativeTray> {
  const menu = createTrayMenu();
  // The handler returns at once and onClick runs in a later turn of the event loop, so the panel's
  // call isn't held up by what the click does. The coordinates are declared for the protocol but
  // not passed on.
  const click = { in: { x: "i", y: "i" }, handler: () => void setImmediate(onClick) };
  const ignored = (input: Record<string, string>) => ({ in: input, handler: () => {} });
  const item = defineInterface({
    name: "org.kde.StatusNotifierItem",
    properties: {
      Category: fixed("s", "ApplicationStatus"),
      Id: fixed("s", id),
      Title: fixed("s", tip),
      Status: fixed("s", "Active"),
      WindowId: fixed("i", 0),
      IconName: fixed("s", ""),
      IconPixmap: fixed("a(iiay)", [[icon.width, icon.height, toArgb(icon)]]),
      ToolTip: fixed("(sa(iiay)ss)", ["", [], tip, ""]),
      ItemIsMenu: fixed("b", false),
      Menu: fixed("o", menuPath),
    },
    methods: {
      Activate: click,
      SecondaryActivate: click,
      ContextMenu: ignored({ x: "i", y: "i" }),
      Scroll: ignored({ delta: "i", orientation: "s" }),
    },
    signals: { NewIcon: { args: {} }, NewStatus: { args: { status: "s" } }, NewToolTip: { args: {} } },
  });

  // Menu and icon are exported before the name is taken and registered, so a panel that reads them
  // as soon as it hears of the name finds both.
  const exported = [
    await bus.export(menuPath, menu.definition),
    await bus.export("/StatusNotifierItem", item),
  ];
  // The process number keeps the names of two running copies of the program apart.
  const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
  const owned = await bus.ownName(name);
  // A failure is swallowed, since a desktop without a watcher is an ordinary case: the signal
  // heard below registers the icon once one appears.
  const register = () =>
    bus
      .invoke(
        {
          destination: watcher,
          path: "/StatusNotifierWatcher",
          interface: watcher,
          member: "RegisterStatusNotifierItem",
          signature: "s",
          body: [name],
        },
        { timeout: answerTimeoutMs },
      )
      .catch(() => {});
  // Undoes the setup in reverse: the name goes first, then the objects behind it.
  const withdraw = async () => {
    await owned.release();
    for (const one of exported) await one.remove();
  };
  // A panel that starts later or anew doesn't know of the icon.
  const endHearing = await hearSignals(
    bus,
    { member: "NameOwnerChanged" },
    ({ body: [changed, , owner] }) => {
      // The third value is the new owner, which is empty when the watcher goes away; only its
      // arrival calls for registering.
      if (changed === watcher && owner) void register();
    },
  );
  // Comes after the listener is in place, so a watcher that starts in between isn't missed.
  await register();
  return {
    setMenu: menu.set,
    async remove() {
      // Ends first, or a watcher that starts during the withdrawal would have the icon registered
      // again.
      endHearing();
      // The D-Bus may have gone, and the icon with it.
      await withdraw().catch(() => {});
    },
  };
}

/** A node of the menu: its number, its properties and the nodes below it. */
type Node = [number, [string, [string, unknown]][], [string, Node][]];

/**
 * Keeps the menu twice, under the same numbers: items finds what to run for a click, root is what
 * the panel reads. Both are replaced together by set.
 */
function createTrayMenu() {
  let revision = 1;
  /** All items, each at its number; 0 is the menu itself. */
  let items: (NativeMenuItem | null)[] = [null];
  let root: Node = [0, [], []];

  // Takes its number before its children take theirs, so numbers run from top to bottom: an item,
  // a submenu of two and a separator get 1, 2, 3, 4 and 5.
  function nodeOf(item: NativeMenuItem): Node {
    const index = items.push(item) - 1;
    if (item.type === "separator") return [index, [["type", ["s", "separator"]]], []];
    // An underscore marks the key for the next letter.
    const label: Node[1] = [["label", ["s", item.label.replaceAll("_", "__")]]];
    return item.type === "item"
      ? [index, [...label, ["enabled", ["b", item.enabled]]], []]
      : [index, [...label, ["children-display", ["s", "submenu"]]], nodesOf(item.items)];
  }

  // Children travel as variants, so each node is paired with its own signature.
  function nodesOf(list: NativeMenuItem[]): Node[2] {
    return list.map((item) => ["(ia{sv}av)", nodeOf(item)]);
  }

  // Searches depth first, and gives undefined for a number that the present menu doesn't have.
  function find(index: number, node = root): Node | undefined {
    if (node[0] === index) return node;
    return node[2].map(([, child]) => find(index, child)).find((found) => found);
  }

  // Number 0, numbers past the end, separators, submenus and disabled items all fall through
  // without effect. The action runs after the panel's call has been handled.
  function hear(index: number, event: string): void {
    const item = items[index];
    if (event === "clicked" && item?.type === "item" && item.enabled) setImmediate(item.run);
  }

  const definition = defineInterface({
    name: "com.canonical.dbusmenu",
    properties: {
      Version: fixed("u", 3),
      TextDirection: fixed("s", "ltr"),
      Status: fixed("s", "normal"),
      IconThemePath: fixed("as", []),
    },
    methods: {
      GetLayout: {
        in: { parent: "i", depth: "i", names: "as" },
        out: { revision: "u", layout: "(ia{sv}av)" },
        // Gives the whole branch below the parent, whatever depth was asked for; an unknown parent
        // yields an empty node under its number.
        handler: ({ parent }: { parent: number }) => ({ revision, layout: find(parent) ?? [parent, [], []] }),
      },
      GetGroupProperties: {
        in: { ids: "ai", names: "as" },
        out: { properties: "a(ia{sv})" },
        // An empty list asks for all items, 0 included; unknown numbers are left out of the
        // answer.
        handler: ({ ids }: { ids: number[] }) =>
          (ids.length > 0 ? ids : items.map((_, index) => index)).flatMap((index) => {
            const node = find(index);
            return node ? [node.slice(0, 2)] : [];
          }),
      },
      GetProperty: {
        in: { id: "i", name: "s" },
        out: { value: "v" },
        // A property is already stored as a pair of type and value, which is the form of a
        // variant. One that the node lacks is answered with an empty string.
        handler: ({ id, name }: { id: number; name: string }) =>
          find(id)?.[1].find(([key]) => key === name)?.[1] ?? ["s", ""],
      },
      Event: {
        in: { id: "i", event: "s", data: "v", time: "u" },
        handler: ({ id, event }: { id: number; event: string }) => hear(id, event),
      },
      EventGroup: {
        in: { events: "a(isvu)" },
        out: { errors: "ai" },
        handler({ events }: { events: [number, string][] }) {
          for (const [index, event] of events) hear(index, event);
          return [];
        },
      },
      AboutToShow: { in: { id: "i" }, out: { needUpdate: "b" }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: "ai" },
        out: { updates: "ai", errors: "ai" },
        handler: () => ({ updates: [], errors: [] }),
      },
    },
    signals: {
      LayoutUpdated: { args: { revision: "u", parent: "i" } },
      ItemsPropertiesUpdated: { args: { updated: "a(ia{sv})", removed: "a(ias)" } },
    },
  });

  return {
    definition,
    // The list is emptied before nodesOf fills it again, so numbers restart at 1. The signal goes
    // last, as a panel answers it by reading the new root; the first call announces revision 2,
    // and parent 0 means the whole menu.
    set(next: NativeMenuItem[]): void {
      items = [null];
      root = [0, [["children-display", ["s", "submenu"]]], nodesOf(next)];
      definition.emit.LayoutUpdated?.(++revision, 0);
    },
  };
}

function fixed(type: string, value: unknown): PropertyDefinition {
  return { type, access: "read", value };
}

/**
 * Moves the alpha byte of each pixel to the front, into a new buffer: 10, 20, 30, 255 becomes 255,
 * 10, 20, 30.
 */
function toArgb({ pixels }: Picture): Buffer {
  const bytes = Buffer.alloc(pixels.length);
  for (let i = 0; i < pixels.length; i += 4) {
    bytes[i] = pixels[i + 3] as number;
    bytes.set(pixels.subarray(i, i + 3), i + 1);
  }
  return bytes;
}
