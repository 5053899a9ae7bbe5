/*
 * Checks the tray icon and the notices against a desktop played on a private bus, from the
 * program's call to what the panel or the notification service receives, and back again through
 * clicks and buttons. One test has no bus at all. Whatever crosses the bus takes time, so such
 * results are polled for or asked for with a call.
 */
import { expect, test } from 'vitest';
import { createNotifications } from './notifications.ts';
import { SessionBus } from './session-bus.ts';
import { TestPanel, TestSessionBus } from './test-session-bus.ts';
import { createTray, type Picture } from './tray.ts';

/**
 * One pixel in the order red, green, blue, alpha. The panel gets alpha first, so 1, 2, 3, 4
 * arrives as 4, 1, 2, 3.
 */
const DOT: Picture = { width: 1, height: 1, pixels: new Uint8Array([1, 2, 3, 4]) };

// The tray is made while no watcher exists, so it has to notice the panel when that appears.
test('a panel that starts later shows the icon, its menu and its changes', async () => {
  await using desktop = await TestSessionBus.start();
  const clicks: string[] = [];
  const tray = createTray(desktop.client(), {
    id: 'app',
    title: 'App',
    icon: [DOT],
    tooltip: 'Idle',
    onClick: () => clicks.push('icon'),
    menu: [{ label: 'Open_it', click: () => clicks.push('open') }, 'separator', { label: 'Greyed' }],
  });
  expect(tray.isShown()).toBe(false);
  const panel = await TestPanel.start(desktop);
  await expect.poll(() => tray.isShown()).toBe(true);
  expect(panel.icons).toEqual([`org.kde.StatusNotifierItem-${process.pid}-1`]);
  expect(await panel.read('IconPixmap')).toEqual([[1, 1, Buffer.from([4, 1, 2, 3])]]);
  // A single underscore would mark an access key in such a menu, so it is doubled to be shown.
  // "Greyed" has no `click` and therefore can't be chosen.
  expect(await panel.menu()).toEqual(['Open__it', '-', '(Greyed)']);
  await panel.click();
  // Only the first of the three has something to call. The greyed line has no `click`, and the
  // missing one is sent as a click on the root, so `clicks` gains just "open".
  for (const label of ['Open__it', 'Greyed', 'Missing']) await panel.choose(label);
  expect(clicks).toEqual(['icon', 'open']);

  tray.update({ tooltip: 'Working', menu: [{ label: 'Other' }] });
  // The update gave no title, so "App" is still there beside the new text.
  expect(await panel.read('ToolTip')).toEqual(['', [], 'App', 'Working']);
  expect(await panel.menu()).toEqual(['(Other)']);
  tray.destroy();
  expect(tray.isShown()).toBe(false);
  // `isShown` turns false at once, but the name leaves the bus a little later. Until then the read
  // may still succeed.
  await expect
    .poll(() =>
      panel.read('Id').then(
        () => 'there',
        () => 'gone',
      ),
    )
    .toBe('gone');
});

test('without a bus there is no icon and no notice, and nothing fails', async () => {
  // No address is given, so there is no bus to connect to. `show` then answers false and does not
  // reject.
  const none = new SessionBus({});
  const tray = createTray(none, { id: 'app', title: 'App', icon: [DOT], tooltip: '', menu: [], onClick: () => {} });
  expect(await createNotifications(none, { appName: 'App', desktopEntry: 'app' }).show({ title: 'A', body: 'B' })).toBe(
    false,
  );
  tray.update({ tooltip: 'x', menu: [] });
  expect(tray.isShown()).toBe(false);
  tray.destroy();
});

test('a notice is shown with its buttons, and tells which one was pressed', async () => {
  await using desktop = await TestSessionBus.start();
  const shown: unknown[][] = [];
  const { emit } = await desktop.serve('org.freedesktop.Notifications', '/org/freedesktop/Notifications', {
    name: 'org.freedesktop.Notifications',
    methods: {
      GetCapabilities: { out: { names: 'as' }, handler: () => ['actions', 'body-markup'] },
      Notify: {
        in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', timeout: 'i' },
        out: { id: 'u' },
        // `push` returns the new length, which serves as the notice's id: the first one gets 1.
        handler: ({ title, body, actions }: Record<string, unknown>) => shown.push([title, body, actions]),
      },
    },
    signals: {
      ActionInvoked: { args: { id: 'u', action: 's' } },
      NotificationClosed: { args: { id: 'u', reason: 'u' } },
    },
  });
  const pressed: string[] = [];
  const notifications = createNotifications(desktop.client(), { appName: 'App', desktopEntry: 'app' });
  expect(
    await notifications.show({
      title: '<b>',
      body: 'a < b',
      actions: [{ id: 'quit', label: 'Quit' }],
      onAction: (id) => pressed.push(id),
    }),
  ).toBe(true);
  // The service announced `body-markup`, so the body is escaped while the title stays as it is.
  // The actions are a flat list of ids and labels, with the default one put in front.
  expect(shown).toEqual([['<b>', 'a &lt; b', ['default', 'Open', 'quit', 'Quit']]]);
  emit.ActionInvoked?.(1, 'quit');
  // No notice here has the id 2, so this press must not reach `onAction`.
  emit.ActionInvoked?.(2, 'of another program');
  await expect.poll(() => pressed).toEqual(['quit']);
});
