import type { InterfaceDefinition } from 'dbus-native';
import type { TrayMenuEntry } from '../../api.ts';

type Properties = [name: string, value: [signature: string, value: unknown]][];
type Layout = [id: number, properties: Properties, children: [signature: string, child: Layout][]];
type MenuEvent = [id: number, kind: string];

interface Node {
  properties: Properties;
  children: number[];
  onClick?: () => void;
}

const rootId = 0;

/** Serves a menu to the panel, which draws it and reports clicks by entry id. */
export class TrayMenu {
  #nodes = new Map<number, Node>();
  #lastId = rootId;
  #revision = 0;

  /** Replaces the menu and returns its revision. */
  replace(entries: readonly TrayMenuEntry[]): number {
    this.#nodes = new Map();
    const properties: Properties = [['children-display', ['s', 'submenu']]];
    this.#nodes.set(rootId, { properties, children: entries.map((entry) => this.#add(entry)) });
    return ++this.#revision;
  }

  readonly definition: InterfaceDefinition = {
    name: 'com.canonical.dbusmenu',
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      Status: { type: 's', access: 'read', value: 'normal' },
      TextDirection: { type: 's', access: 'read', value: 'ltr' },
      IconThemePath: { type: 'as', access: 'read', value: [] },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
    methods: {
      GetLayout: {
        in: { parent: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parent, depth }: { parent: number; depth: number }) => ({
          revision: this.#revision,
          layout: this.#layOut(parent, depth),
        }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }: { ids: number[] }) => {
          const wanted = ids.length > 0 ? ids : Array.from(this.#nodes.keys());
          return wanted.flatMap((id) => {
            const node = this.#nodes.get(id);
            return node ? [[id, node.properties]] : [];
          });
        },
      },
      GetProperty: {
        in: { id: 'i', name: 's' },
        out: { value: 'v' },
        handler: ({ id, name }: { id: number; name: string }) =>
          this.#nodes.get(id)?.properties.find(([key]) => key === name)?.[1] ?? ['s', ''],
      },
      Event: {
        in: { id: 'i', kind: 's', data: 'v', time: 'u' },
        handler: ({ id, kind }: { id: number; kind: string }) => this.#receive([[id, kind]]),
      },
      // Some panels send every event through this method.
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknownIds: 'ai' },
        handler: ({ events }: { events: MenuEvent[] }) => {
          this.#receive(events);
          return events.map(([id]) => id).filter((id) => !this.#nodes.has(id));
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needsUpdate: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updates: 'ai', unknownIds: 'ai' },
        handler: () => ({ updates: [], unknownIds: [] }),
      },
    },
  };

  #add(entry: TrayMenuEntry): number {
    // Ids are never reused, so a click on an outdated menu cannot reach another entry.
    const id = ++this.#lastId;
    if (entry.kind === 'separator') {
      this.#nodes.set(id, { properties: [['type', ['s', 'separator']]], children: [] });
      return id;
    }
    const { label, isEnabled = true, isChecked, submenu, onClick } = entry;
    const properties: Properties = [
      // A single underscore would mark the access key.
      ['label', ['s', label.replaceAll('_', '__')]],
      ['enabled', ['b', isEnabled]],
    ];
    if (isChecked !== undefined) {
      properties.push(['toggle-type', ['s', 'checkmark']]);
      properties.push(['toggle-state', ['i', isChecked ? 1 : 0]]);
    }
    if (submenu) properties.push(['children-display', ['s', 'submenu']]);
    const children = submenu?.map((child) => this.#add(child)) ?? [];
    this.#nodes.set(id, { properties, children, onClick });
    return id;
  }

  /** Returns an entry with its descendants down to `depth` levels, or all of them for -1. */
  #layOut(id: number, depth: number): Layout {
    const node = this.#nodes.get(id);
    if (!node) throw new Error(`The menu has no entry ${id}`);
    const children = depth === 0 ? [] : node.children;
    return [
      id,
      node.properties,
      children.map((child) => ['(ia{sv}av)', this.#layOut(child, depth - 1)]),
    ];
  }

  #receive(events: readonly MenuEvent[]): null {
    for (const [id, kind] of events) {
      if (kind === 'clicked') this.#nodes.get(id)?.onClick?.();
    }
    return null;
  }
}
