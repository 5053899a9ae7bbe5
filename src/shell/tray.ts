/*
 * Puts an icon into the desktop's panel over the session bus: it exports one object for the icon
 * and one for its menu, claims a bus name and registers that name with the panel's watcher.
 * Construction returns at once and the bus work runs on behind it, so `isShown` is false until the
 * watcher confirms that a panel is there. Panels pull what they show: the property getters read
 * the current content, and `update` replaces that content before it signals the change. `destroy`
 * may come at any moment, even between two steps of the setup, which checks for it before and
 * after exporting.
 */
import { DBusMenu, MENU_PATH } from './dbus-menu.ts';
import type { MenuItem } from './menu-item.ts';
import type { BusConnection, SessionBus } from './session-bus.ts';

/** Four bytes a pixel: red, green, blue, alpha. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly pixels: Uint8Array;
}

export interface TrayContent {
  /** The same picture in several sizes. */
  readonly icon: readonly Picture[];
  readonly tooltip: string;
  readonly menu: readonly MenuItem[];
}

export interface TrayOptions extends TrayContent {
  readonly id: string;
  readonly title: string;
  /** A click on the icon itself. */
  readonly onClick: () => void;
}

/** The program's icon in the desktop's panel. */
export interface Tray {
  /** False as long as the desktop shows no such icons; one whose panel starts later shows it then. */
  isShown(): boolean;
  update(content: Partial<TrayContent>): void;
  destroy(): void;
}

const ITEM_PATH = '/StatusNotifierItem';
const ITEM = 'org.kde.StatusNotifierItem';
const WATCHER = 'org.kde.StatusNotifierWatcher';
/**
 * Spread into both calls to the watcher, which differ in interface, member and body only.
 */
const WATCHER_OBJECT = { destination: WATCHER, path: '/StatusNotifierWatcher' };

export function createTray(sessionBus: SessionBus, options: TrayOptions): Tray {
  return new PanelIcon(sessionBus, options);
}

class PanelIcon implements Tray {
  readonly #options: TrayOptions;
  #content: TrayContent;
  #menu: DBusMenu | undefined;
  /**
   * Does nothing until the item is exported, so `update` may be called before there is a
   * connection; the getters find the newer content later.
   */
  #signal: (name: string) => void = () => {};
  /**
   * Set only once everything is exported and watched. While it is undefined, `#appear` itself has
   * to clean up after a `destroy`.
   */
  #remove: (() => Promise<unknown>) | undefined;
  #shown = false;
  #destroyed = false;

  constructor(sessionBus: SessionBus, options: TrayOptions) {
    this.#options = options;
    this.#content = options;
    // Without an icon the program goes on; `isShown` tells.
    this.#appear(sessionBus).catch(() => this.#setShown(false));
  }

  isShown(): boolean {
    return this.#shown;
  }

  update(content: Partial<TrayContent>): void {
    // Keys that are left out keep their old value. The new content must be in place before a
    // signal goes out, because the signals carry no data and a panel answers them by reading the
    // property again.
    this.#content = { ...this.#content, ...content };
    if (content.icon) this.#signal('NewIcon');
    // Compared with undefined, since an empty tooltip is a change too.
    if (content.tooltip !== undefined) this.#signal('NewToolTip');
    if (content.menu) this.#menu?.setItems(content.menu);
  }

  destroy(): void {
    // Set before anything else: from here on `#setShown` stores false whatever a registration
    // still under way reports.
    this.#destroyed = true;
    this.#setShown(false);
    this.#remove?.().catch(() => {});
  }

  async #appear(sessionBus: SessionBus): Promise<void> {
    const connection = await sessionBus.connect();
    // Destroyed while connecting: nothing is exported yet, so there is nothing to take back.
    if (!connection || this.#destroyed) return;
    const { bus, dbus } = connection;
    const menu = new DBusMenu(dbus, this.#content.menu);
    const item = this.#define(connection);
    // Both objects are exported before the name is registered, so that a panel which reads them
    // straight after the registration finds them.
    const exported = [await bus.export(MENU_PATH, menu.definition), await bus.export(ITEM_PATH, item)];
    this.#menu = menu;
    this.#signal = (name) => item.emit[name]?.();
    // The process id keeps names of several programs apart: process 4242 asks for
    // `org.kde.StatusNotifierItem-4242-1`.
    const name = await bus.ownName(`${ITEM}-${process.pid}-1`);

    // Runs once at the end of the setup and again whenever the watcher or its panels change. A
    // failure in either call means that no icon is shown, and the next change tries again.
    const register = async (): Promise<void> => {
      try {
        await bus.invoke({
          ...WATCHER_OBJECT,
          interface: WATCHER,
          member: 'RegisterStatusNotifierItem',
          signature: 's',
          body: [name.name],
        });
        // A watcher can run without any panel that draws icons, so a successful registration alone
        // does not count as shown.
        this.#setShown(
          await bus.invoke<boolean>({
            ...WATCHER_OBJECT,
            interface: 'org.freedesktop.DBus.Properties',
            member: 'Get',
            signature: 'ss',
            body: [WATCHER, 'IsStatusNotifierHostRegistered'],
          }),
        );
      } catch {
        this.#setShown(false);
      }
    };
    // A panel may start, end or crash at any time.
    const listen = ({
      type,
      member,
      interface: source,
      body,
    }: {
      type?: number;
      member?: string;
      interface?: string;
      body?: unknown[];
    }): void => {
      if (type !== dbus.messageType.signal) return;
      // The first value of `NameOwnerChanged` is the name concerned. It comes when a watcher
      // starts as well as when it ends; a new one knows nothing of this item and has to be told.
      const panelChanged = member === 'NameOwnerChanged' && body?.[0] === WATCHER;
      // The prefix lets signals about panels through but not those about items. Otherwise the
      // watcher's announcement of this very item would start the next registration, without end.
      if (panelChanged || (source === WATCHER && member?.startsWith('StatusNotifierHost'))) void register();
    };
    // Listens before the match rules are added and before the first registration, so no change
    // slips through between them.
    bus.connection.on('message', listen);
    bus.connection.on('close', () => this.#setShown(false));
    const watches = [
      await bus.watch(`type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${WATCHER}'`),
      await bus.watch(`type='signal',interface='${WATCHER}'`),
    ];
    this.#remove = async () => {
      bus.connection.off('message', listen);
      await Promise.all([
        name.release(),
        ...watches.map((each) => each.remove()),
        ...exported.map((each) => each.remove()),
      ]);
    };
    // A `destroy` during the awaits above found no `#remove` to call, so its work is done here. No
    // await lies between setting `#remove` and this check, so it cannot run twice.
    if (this.#destroyed) await this.#remove();
    else await register();
  }

  #setShown(shown: boolean): void {
    this.#shown = shown && !this.#destroyed;
  }

  #define({ dbus }: BusConnection): ReturnType<BusConnection['dbus']['defineInterface']> {
    const { id, title, onClick } = this.#options;
    const read = (type: string, get: () => unknown) => ({ type, access: 'read' as const, get });
    // Turns each picture into the structure `(iiay)`: width, height and the bytes with alpha in
    // front.
    const pixmaps = () => this.#content.icon.map(({ width, height, pixels }) => [width, height, alphaFirst(pixels)]);
    // The panel passes the click's screen position, which `onClick` does not get.
    const click = { in: { x: 'i', y: 'i' }, handler: () => onClick() };
    return dbus.defineInterface({
      name: ITEM,
      properties: {
        Category: read('s', () => 'ApplicationStatus'),
        Id: read('s', () => id),
        Title: read('s', () => title),
        Status: read('s', () => 'Active'),
        WindowId: read('i', () => 0),
        IconName: read('s', () => ''),
        IconThemePath: read('s', () => ''),
        IconPixmap: read('a(iiay)', pixmaps),
        OverlayIconName: read('s', () => ''),
        OverlayIconPixmap: read('a(iiay)', () => []),
        AttentionIconName: read('s', () => ''),
        AttentionIconPixmap: read('a(iiay)', () => []),
        AttentionMovieName: read('s', () => ''),
        ToolTip: read('(sa(iiay)ss)', () => ['', [], title, this.#content.tooltip]),
        ItemIsMenu: read('b', () => false),
        Menu: read('o', () => MENU_PATH),
      },
      methods: {
        Activate: click,
        SecondaryActivate: click,
        ContextMenu: { ...click, handler: () => {} },
        Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => {} },
      },
      signals: { NewIcon: {}, NewToolTip: {}, NewTitle: {}, NewStatus: { args: { status: 's' } } },
    });
  }
}

/**
 * Reorders each pixel from RGBA to the ARGB that the panel expects: opaque red, 255 0 0 255,
 * becomes 255 255 0 0. Works on a copy, so the caller's picture stays as it is. The length must be
 * a multiple of four, as four bytes are written at each step.
 */
function alphaFirst(rgba: Uint8Array): Buffer {
  const argb = Buffer.from(rgba);
  for (let index = 0; index < argb.length; index += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = rgba.subarray(index, index + 4);
    argb.set([alpha, red, green, blue], index);
  }
  return argb;
}
