import type { BusConnection, SessionBus } from './session-bus.ts';

interface NotificationAction {
  readonly id: string;
  readonly label: string;
}

export interface NotificationOptions {
  readonly title: string;
  readonly body: string;
  /** Buttons; a desktop may show none. */
  readonly actions?: readonly NotificationAction[];
  /** Called with `default` for a click on the notice itself, else with the button's id. */
  readonly onAction?: (id: string) => void;
  readonly silent?: boolean;
  /** Stays until the user has seen it, on desktops that know the difference. */
  readonly urgent?: boolean;
  /** It is gone: clicked, dismissed, expired or withdrawn. */
  readonly onClose?: () => void;
  /** Withdraws it. */
  readonly signal?: AbortSignal;
}

/** Short notices that the desktop shows beside all windows. */
export interface Notifications {
  /** False when the desktop shows none. */
  show(options: NotificationOptions): Promise<boolean>;
}

const SERVICE = 'org.freedesktop.Notifications';
const OBJECT = { destination: SERVICE, path: '/org/freedesktop/Notifications', interface: SERVICE };
const SERVER_DECIDES = -1;
const CRITICAL = 2;

/** `desktopEntry` names the program's desktop file, by which desktops group its notices. */
export function createNotifications(
  sessionBus: SessionBus,
  { appName, desktopEntry }: { appName: string; desktopEntry: string },
): Notifications {
  const handlers = new Map<number, Pick<NotificationOptions, 'onAction' | 'onClose'>>();
  let watched: BusConnection['bus'] | undefined;

  /** Hears what becomes of the notices. */
  async function watch({ bus, dbus }: BusConnection): Promise<void> {
    if (watched === bus) return;
    watched = bus;
    bus.connection.on('message', ({ type, interface: source, member, body: [id, action] = [] }) => {
      if (type !== dbus.messageType.signal || source !== SERVICE || typeof id !== 'number') return;
      // The answer that names the notice may have come in the same moment.
      setImmediate(() => {
        const notice = handlers.get(id);
        if (member === 'ActionInvoked') notice?.onAction?.(String(action));
        if (member !== 'NotificationClosed') return;
        handlers.delete(id);
        notice?.onClose?.();
      });
    });
    await bus.addMatch(`type='signal',interface='${SERVICE}'`);
  }

  return {
    async show({ title, body, actions = [], onAction, onClose, silent = false, urgent = false, signal }) {
      const connection = await sessionBus.connect();
      if (!connection) return false;
      const { bus, dbus } = connection;
      try {
        const able = await bus.invoke<string[]>({ ...OBJECT, member: 'GetCapabilities' });
        if (onAction ?? onClose) await watch(connection);
        const buttons =
          able.includes('actions') && onAction
            ? ['default', 'Open', ...actions.flatMap(({ id, label }) => [id, label])]
            : [];
        const hints = {
          'desktop-entry': new dbus.Variant('s', desktopEntry),
          ...(silent && { 'suppress-sound': new dbus.Variant('b', true) }),
          ...(urgent && { urgency: new dbus.Variant('y', CRITICAL) }),
        };
        const id = await bus.invoke<number>({
          ...OBJECT,
          member: 'Notify',
          signature: 'susssasa{sv}i',
          body: [
            appName,
            0,
            '',
            title,
            able.includes('body-markup') ? escapeMarkup(body) : body,
            buttons,
            hints,
            SERVER_DECIDES,
          ],
        });
        if (onAction ?? onClose) handlers.set(id, { ...(onAction && { onAction }), ...(onClose && { onClose }) });
        const withdraw = (): void =>
          void bus.invoke({ ...OBJECT, member: 'CloseNotification', signature: 'u', body: [id] }).catch(() => {});
        if (signal?.aborted) withdraw();
        else signal?.addEventListener('abort', withdraw, { once: true });
        return true;
      } catch {
        return false;
      }
    },
  };
}

const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
