import type { TestSessionBus } from '../../src/shell/test-session-bus.ts';

export interface DesktopNotices {
  /** The title and the text of each, in the order in which they came. */
  readonly shown: readonly (readonly [title: string, text: string])[];
  /** Clicks the one at this place. */
  click(index: number): void;
}

/** The part of a desktop that shows the short notices of programs. */
export async function showNotices(desktop: TestSessionBus): Promise<DesktopNotices> {
  const shown: [string, string][] = [];
  const { emit } = await desktop.serve('org.freedesktop.Notifications', '/org/freedesktop/Notifications', {
    name: 'org.freedesktop.Notifications',
    methods: {
      GetCapabilities: { out: { names: 'as' }, handler: () => ['actions'] },
      Notify: {
        in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', timeout: 'i' },
        out: { id: 'u' },
        handler: ({ title, body }: Record<string, unknown>) => shown.push([String(title), String(body)]),
      },
    },
    signals: {
      ActionInvoked: { args: { id: 'u', action: 's' } },
      NotificationClosed: { args: { id: 'u', reason: 'u' } },
    },
  });
  return { shown, click: (index) => emit.ActionInvoked?.(index + 1, 'default') };
}
