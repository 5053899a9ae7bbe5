/*
 * Asks the desktop's portal over the session bus for files to open or a place to save, and turns
 * the answer into local paths. Each call opens its own connection, subscribes to signals and sends
 * the request; the choice comes later, in a Response signal that carries the request's token. A
 * bus error, a failed call and a portal that goes away reject with PortalMissingError, while a
 * dismissed dialog gives null.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, isAbsolute } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorText } from '../lib/error-text.ts';
import { type FileFilter, globsOf, inAnyCase, type OpenDialogOptions, type SaveDialogOptions } from './dialogs.ts';

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const REQUEST = 'org.freedesktop.portal.Request';
const SIGNAL = 4;

type DBus = typeof import('dbus-native');

/** The desktop offers no file chooser; a dialog program may. */
export class PortalMissingError extends Error {
  override readonly name = 'PortalMissingError';
}

/** Shows the desktop's own file chooser; null when the person cancelled. */
export async function chooseFile(
  env: NodeJS.ProcessEnv,
  member: 'OpenFile' | 'SaveFile',
  options: OpenDialogOptions | SaveDialogOptions,
  parent: number | undefined,
): Promise<string[] | null> {
  const busAddress = env.DBUS_SESSION_BUS_ADDRESS;
  if (!busAddress) throw new PortalMissingError('There is no session bus');
  // Loaded for the first dialog only: the program starts faster without it.
  const { default: dbus } = await import('dbus-native');
  const bus = dbus.sessionBus({ busAddress });
  // This promise can only reject, so it ends the race when the connection breaks. Otherwise the
  // request would wait for a signal that can no longer arrive.
  const lost = new Promise<never>((_, reject) =>
    bus.connection.on('error', (error) => reject(new PortalMissingError(error.message))),
  );
  try {
    return await Promise.race([lost, request()]);
  } finally {
    // Match rules belong to the connection, so ending it drops them too.
    bus.connection.end();
  }

  async function request(): Promise<string[] | null> {
    // The token becomes the last element of the request's object path, where D-Bus allows only
    // letters, digits and underscores, hence no hyphens.
    const token = `reroruv_${randomUUID().replaceAll('-', '')}`;
    const answer = Promise.withResolvers<string[] | null>();
    // It may fail while the call is still under way.
    answer.promise.catch(() => {});
    bus.connection.on('message', ({ type, member: name, interface: source, path, body }) => {
      if (type !== SIGNAL) return;
      // It may be restarted, by an update say, and its chooser is gone then.
      if (name === 'NameOwnerChanged' && body?.[0] === PORTAL.destination && body[2] === '')
        answer.reject(new PortalMissingError('The desktop closed its file chooser'));
      // The match rule names no path, so only the token tells this request's answer from others.
      if (name !== 'Response' || source !== REQUEST || !path?.endsWith(`/${token}`)) return;
      answer.resolve(readAnswer(dbus, body ?? []));
    });
    try {
      // The answer can come before the call returns.
      await bus.addMatch(`type='signal',interface='${REQUEST}',member='Response'`);
      await bus.addMatch(
        `type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${PORTAL.destination}'`,
      );
      const details = { handle_token: new dbus.Variant('s', token), ...describe(dbus, options) };
      // The parent's id is written in hexadecimal: 255 becomes "x11:ff".
      await bus.invoke({
        ...PORTAL,
        member,
        signature: 'ssa{sv}',
        body: [parent === undefined ? '' : `x11:${parent.toString(16)}`, options.title, details],
      });
    } catch (error) {
      throw new PortalMissingError(errorText(error));
    }
    return await answer.promise;
  }
}

function readAnswer(dbus: DBus, [response, results]: readonly unknown[]): string[] | null {
  // Zero means that the person chose; the portal's other codes stand for a cancelled or otherwise
  // ended dialog.
  if (response !== 0) return null;
  const { uris } = dbus.toPlain<{ uris?: string[] }>(results);
  return uris?.length ? uris.map((uri) => fileURLToPath(uri)) : null;
}

function describe(dbus: DBus, options: OpenDialogOptions | SaveDialogOptions): Record<string, unknown> {
  const { buttonLabel, defaultPath, filters } = options;
  const details: Record<string, unknown> = {};
  if (buttonLabel) details.accept_label = new dbus.Variant('s', buttonLabel);
  const describeFilter = (filter: FileFilter): unknown => [
    filter.name,
    // What is saved may get its ending from there.
    globsOf(filter).map((glob) => [0, 'choose' in options ? inAnyCase(glob) : glob]),
  ];
  if (filters?.length) details.filters = new dbus.Variant('a(sa(us))', filters.map(describeFilter));
  if ('choose' in options) {
    details.directory = new dbus.Variant('b', options.choose === 'folder');
    details.multiple = new dbus.Variant('b', options.multiple ?? false);
    if (defaultPath) details.current_folder = bytePath(dbus, defaultPath);
  } else if (defaultPath) {
    // The path "/home/a/x.txt" gives the name "x.txt" and the folder "/home/a"; a bare "x.txt"
    // gives the name alone.
    details.current_name = new dbus.Variant('s', basename(defaultPath));
    if (isAbsolute(defaultPath)) details.current_folder = bytePath(dbus, dirname(defaultPath));
  }
  return details;
}

/**
 * The portal takes folders as bytes that end in a zero byte, so "/tmp" is sent as five bytes.
 */
const bytePath = (dbus: DBus, path: string): unknown => new dbus.Variant('ay', Buffer.from(`${path}\0`));
