import type { SessionBus } from './session-bus.ts';

/** A number on the program's icon in the desktop's dock. */
interface Badge {
  /** Zero takes it away. */
  set(count: number): Promise<void>;
}

const INTERFACE = 'com.canonical.Unity.LauncherEntry';
const PATH = '/com/canonical/unity/launcherentry/1';

/** Desktops whose dock shows no numbers don't listen. */
export function createBadge(sessionBus: SessionBus, { desktopEntry }: { desktopEntry: string }): Badge {
  return {
    async set(count) {
      const connection = await sessionBus.connect();
      if (!connection) return;
      const { bus, dbus } = connection;
      const state = { count: new dbus.Variant('x', BigInt(count)), 'count-visible': new dbus.Variant('b', count > 0) };
      bus.sendSignal(PATH, INTERFACE, 'Update', 'sa{sv}', [`application://${desktopEntry}.desktop`, state]);
    },
  };
}
