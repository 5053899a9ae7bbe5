/*
 * Offers a one-level menu on the session bus and turns the desktop's clicks back into calls of the
 * items' own handlers. The definition is built once, and its handlers read the item list whenever
 * they are called, so the list can be swapped without a new definition. Ids are positions in that
 * list: layout, property and event requests all go through the same lookup, and an id means
 * something only for the list it was read from.
 */
import type { DefinedInterface } from 'dbus-native';
import type { MenuItem } from './menu-item.ts';
import type { DBus } from './session-bus.ts';

export const MENU_PATH = '/MenuBar';

const SEPARATOR = { type: 'separator' };
const ROOT = 0;
/** The item that holds the others says so. */
const PARENT = { 'children-display': 'submenu' };

/** A menu that the desktop asks for over the bus, and draws itself. */
export class DBusMenu {
  readonly definition: DefinedInterface;
  readonly #dbus: DBus;
  #items: readonly MenuItem[];
  #revision = 1;

  constructor(dbus: DBus, items: readonly MenuItem[]) {
    this.#dbus = dbus;
    this.#items = items;
    // Needs the bus to be set, since the definition is made with it at once. The items are read
    // only when a handler runs.
    this.definition = this.#define();
  }

  setItems(items: readonly MenuItem[]): void {
    this.#items = items;
    // The new list is in place before the signal, so a desktop that asks at once gets it. The
    // first change sends revision 2, and GetLayout then answers 2 as well.
    this.definition.emit.LayoutUpdated?.(++this.#revision, ROOT);
  }

  #define(): DefinedInterface {
    return this.#dbus.defineInterface({
      name: 'com.canonical.dbusmenu',
      properties: {
        Version: { type: 'u', access: 'read', get: () => 3 },
        Status: { type: 's', access: 'read', get: () => 'normal' },
        TextDirection: { type: 's', access: 'read', get: () => 'ltr' },
        IconThemePath: { type: 'as', access: 'read', get: () => [] },
      },
      methods: {
        GetLayout: {
          in: { parent: 'i', depth: 'i', names: 'as' },
          out: { revision: 'u', layout: '(ia{sv}av)' },
          handler: ({ parent, depth }: { parent: number; depth: number }) => ({
            revision: this.#revision,
            layout: this.#layout(parent, depth),
          }),
        },
        GetGroupProperties: {
          in: { ids: 'ai', names: 'as' },
          out: { properties: 'a(ia{sv})' },
          // No ids means all items: with three of them, 1, 2 and 3 are answered. An unknown id
          // stays in the answer, with no properties.
          handler: ({ ids }: { ids: number[] }) =>
            (ids.length ? ids : this.#items.map((_, index) => index + 1)).map((id) => [id, this.#properties(id)]),
        },
        GetProperty: {
          in: { id: 'i', name: 's' },
          out: { value: 'v' },
          handler: ({ id, name }: { id: number; name: string }) =>
            this.#properties(id)[name] ?? new this.#dbus.Variant('s', ''),
        },
        Event: {
          in: { id: 'i', event: 's', data: 'v', time: 'u' },
          handler: ({ id, event }: { id: number; event: string }) => this.#happened(id, event),
        },
        EventGroup: {
          in: { events: 'a(isvu)' },
          out: { unknown: 'ai' },
          handler: ({ events }: { events: [number, string][] }) => {
            // Clicks run before the unknown ids are gathered, so the answer already reflects a
            // list that a click has replaced.
            for (const [id, event] of events) this.#happened(id, event);
            return events.map(([id]) => id).filter((id) => !this.#item(id));
          },
        },
        AboutToShow: { in: { id: 'i' }, out: { changed: 'b' }, handler: () => false },
        AboutToShowGroup: {
          in: { ids: 'ai' },
          out: { changed: 'ai', unknown: 'ai' },
          handler: () => ({ changed: [], unknown: [] }),
        },
      },
      signals: {
        LayoutUpdated: { args: { revision: 'u', parent: 'i' } },
        ItemsPropertiesUpdated: { args: { updated: 'a(ia{sv})', removed: 'a(ias)' } },
      },
    });
  }

  /** Items are numbered from 1, in their order. */
  #item(id: number): MenuItem | undefined {
    // Id 1 is index 0. The root's 0 becomes index -1 and finds nothing, like a number past the
    // end.
    return this.#items[id - 1];
  }

  #layout(id: number, depth: number): unknown {
    // Only the root has children. Depth 0 leaves them out; any other depth, also a negative one,
    // gives them all.
    const children = id === ROOT && depth !== 0 ? this.#items.map((_, index) => index + 1) : [];
    return [
      id,
      this.#properties(id),
      children.map((child) => new this.#dbus.Variant('(ia{sv}av)', this.#layout(child, 0))),
    ];
  }

  #properties(id: number): Record<string, unknown> {
    const item = this.#item(id);
    const text = (values: Record<string, string>) =>
      Object.fromEntries(Object.entries(values).map(([name, value]) => [name, new this.#dbus.Variant('s', value)]));
    // Comes before the check for a missing item, because the root is in no list and would
    // otherwise lose its mark as a submenu.
    if (id === ROOT) return text(PARENT);
    if (!item) return {};
    if (item === 'separator') return text(SEPARATOR);
    // A single underscore would mark the next letter as the item's key.
    return {
      ...text({ label: item.label.replaceAll('_', '__') }),
      enabled: new this.#dbus.Variant('b', item.click !== undefined),
    };
  }

  #happened(id: number, event: string): void {
    const item = this.#item(id);
    if (event === 'clicked' && item && item !== 'separator') item.click?.();
  }
}
