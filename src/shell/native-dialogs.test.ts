/*
 * Runs the dialogs against three kinds of counterpart: shell scripts named like dialog programs, a
 * portal on a private message bus, and a file of prepared answers. The scripts and the portal
 * record what they were asked, so the tests check both the request and how the reply is read. Each
 * script gets a folder of its own as the whole PATH, which decides the program that is found. The
 * portal test changes `response` and `answers` between calls, so its steps must stay in order.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import dbus from 'dbus-native';
import { afterAll, describe, expect, test } from 'vitest';
import { DialogUnavailableError } from './dialogs.ts';
import { createDialogs } from './native-dialogs.ts';

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** A stand-in that writes down its arguments and answers as told. */
function install(name: string, output: string, code: number): { env: NodeJS.ProcessEnv; args(): string[] } {
  const bin = mkdtempSync(join(folder, 'bin-'));
  const log = join(bin, 'args');
  // Ends each argument with a NUL, so that arguments with spaces or line breaks can be told apart.
  // `output` serves as the format of `printf`, which turns a written `\n` into a line break.
  writeFileSync(join(bin, name), `#!/bin/sh\nprintf '%s\\0' "$@" > ${log}\nprintf '${output}'\nexit ${code}\n`);
  chmodSync(join(bin, name), 0o700);
  return {
    env: { PATH: bin, DISPLAY: ':0' },
    // The last NUL leaves an empty piece behind it, which `slice` drops. Without a log the program
    // has not run.
    args: () => (existsSync(log) ? readFileSync(log, 'utf8').split('\0').slice(0, -1) : []),
  };
}

describe('with a dialog program', () => {
  test('a chosen folder, several files and a cancelled dialog', async () => {
    const chosen = install('zenity', '/home/me/my project\\n', 0);
    expect(
      await createDialogs({ env: chosen.env }).showOpen({ title: 'Open', choose: 'folder', defaultPath: '/home/me' }),
    ).toEqual(['/home/me/my project']);
    expect(chosen.args()).toEqual(['--file-selection', '--title=Open', '--directory', '--filename=/home/me/']);
    // Of the three slashes two part the paths and the third begins `/c`. The line break inside the
    // first name stays, the one at the end goes.
    const several = install('zenity', '/a\\nb///c\\n', 0);
    expect(
      await createDialogs({ env: several.env }).showOpen({ title: 'Open', choose: 'file', multiple: true }),
    ).toEqual(['/a\nb', '/c']);
    const cancelled = createDialogs({ env: install('kdialog', '', 1).env });
    expect(await cancelled.showOpen({ title: 'Open', choose: 'file' })).toBeNull();
    expect(await cancelled.showSave({ title: 'Save', defaultPath: 'a.txt' })).toBeNull();
    const saved = install('zenity', '/home/me/a.txt\\n', 0);
    expect(await createDialogs({ env: saved.env }).showSave({ title: 'Save', defaultPath: 'a.txt' })).toBe(
      '/home/me/a.txt',
    );
    // A default path without a folder is taken from the user's home folder.
    expect(saved.args()).toContain(`--filename=${join(homedir(), 'a.txt')}`);
  });

  // With zenity, code 0 is the default button 1, a printed label is the button of that name, and
  // code 1 without output is the cancel button. Kdialog prints the button's index instead. As no
  // `cancelId` is given, the last button, 2, is the one for cancelling.
  test.each([
    ['zenity', '', 0, 1],
    ['zenity', '', 1, 2],
    ['zenity', 'Archive\\n', 1, 0],
    ['kdialog', '0\\n', 0, 0],
    ['kdialog', '', 1, 2],
  ])('%s printing "%s" with code %i presses button %i', async (program, output, code, button) => {
    const { env, args } = install(program, output, code);
    const box = { title: 'Quit', message: 'Quit <now>?', buttons: ['Archive', 'Quit', 'Cancel'], defaultId: 1 };
    expect(await createDialogs({ env }).showMessage(box)).toBe(button);
    expect(args()).toContain(program === 'zenity' ? '--text=Quit <now>?' : 'Quit &lt;now>?');
    // The default here is button 1 and cancelling is button 2, so the box must not begin with the
    // cancel button.
    expect(args()).not.toContain('--default-cancel');
  });

  test('a box whose usual answer is to leave all as it is begins with that button', async () => {
    const { env, args } = install('zenity', '', 1);
    // Code 1 gives 0 here and not the last button, because `cancelId` names the first one.
    const box = { title: 'Restart', message: 'Restart?', buttons: ['Cancel', 'Restart'], defaultId: 0, cancelId: 0 };
    expect(await createDialogs({ env }).showMessage(box)).toBe(0);
    expect(args()).toContain('--default-cancel');
  });

  test('a box closed by the program answers as if it was cancelled', async () => {
    // Even with a program that ends with code 0, the aborted signal counts as cancelling: the last
    // button, 1.
    const { env } = install('zenity', '', 0);
    expect(
      await createDialogs({ env }).showMessage({
        title: 'Wait',
        message: 'Working',
        buttons: ['Hide', 'Stop'],
        signal: AbortSignal.abort(),
      }),
    ).toBe(1);
  });

  test('says why no dialog can appear', async () => {
    await expect(createDialogs({ env: { PATH: folder } }).showOpen({ title: 'Open', choose: 'file' })).rejects.toThrow(
      'no display',
    );
    // First there is a display but no program, then a program that ends with 127, the shell's code
    // for a command that was not found. Neither may pass for a cancelled box.
    for (const env of [{ PATH: folder, DISPLAY: ':0' }, install('zenity', '', 127).env])
      await expect(createDialogs({ env }).showMessage({ title: 'A', message: 'B' })).rejects.toThrow(
        DialogUnavailableError,
      );
  });
});

test("the desktop's own chooser is asked first", async () => {
  const socket = join(folder, 'bus');
  const broker = dbus.createBroker();
  await new Promise<void>((resolve, reject) => {
    broker.listen({ socket }, (error: Error | null) => (error ? reject(error) : resolve()));
  });
  const busAddress = `unix:path=${socket}`;
  const portal = dbus.sessionBus({ busAddress });
  const calls: unknown[] = [];
  // While false, the portal takes calls but sends no Response, which leaves the dialog open.
  let answers = true;
  let response: [number, object] = [0, { uris: new dbus.Variant('as', ['file:///home/me/a%20b']) }];
  const definition = dbus.defineInterface({
    name: 'org.freedesktop.portal.FileChooser',
    methods: Object.fromEntries(
      ['OpenFile', 'SaveFile'].map((name) => [
        name,
        {
          in: { parent: 's', title: 's', options: 'a{sv}' },
          out: { handle: 'o' },
          handler: ({
            parent,
            title,
            options,
          }: {
            parent: string;
            title: string;
            options: { handle_token: string };
          }) => {
            // The path ends in the token that the caller chose, so the caller can recognise a
            // Response that comes before the returned handle.
            const handle = `/org/freedesktop/portal/desktop/request/1_1/${options.handle_token}`;
            // The caller picks the token, so it is blanked to let whole calls be compared.
            calls.push([name, parent, title, { ...options, handle_token: '' }]);
            // Before the call is answered, as fast portals do.
            if (answers) portal.sendSignal(handle, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', response);
            return handle;
          },
        },
      ]),
    ),
  });
  // Exported before the name is owned, so that whoever finds the name finds the chooser too.
  await portal.export('/org/freedesktop/portal/desktop', definition);
  await portal.ownName('org.freedesktop.portal.Desktop');

  // The empty PATH leaves no dialog program to fall back on, so the results below can come only
  // from the portal.
  const dialogs = createDialogs({ env: { DISPLAY: ':0', DBUS_SESSION_BUS_ADDRESS: busAddress, PATH: '' } });
  expect(await dialogs.showOpen({ title: 'Open', choose: 'folder', buttonLabel: 'Clone' })).toEqual(['/home/me/a b']);
  await dialogs.showOpen({ title: 'Icon', choose: 'file', filters: [{ name: 'Images', extensions: ['png', '*'] }] });
  response = [1, {}];
  expect(
    await dialogs.showSave({
      title: 'Save',
      defaultPath: '/tmp/a.txt',
      filters: [{ name: 'Text', extensions: ['txt'] }],
    }),
  ).toBeNull();
  // For opening, `png` becomes a pattern that matches either case of each letter, while `*` stays
  // as it is. For saving, `txt` becomes plain `*.txt`, and only the last part of the default path
  // is the suggested name.
  expect(calls).toEqual([
    ['OpenFile', '', 'Open', { handle_token: '', accept_label: 'Clone', directory: true, multiple: false }],
    [
      'OpenFile',
      '',
      'Icon',
      expect.objectContaining({
        filters: [
          [
            'Images',
            [
              [0, '*.[pP][nN][gG]'],
              [0, '*'],
            ],
          ],
        ],
      }),
    ],
    ['SaveFile', '', 'Save', expect.objectContaining({ current_name: 'a.txt', filters: [['Text', [[0, '*.txt']]]] })],
  ]);
  response = [0, {}];
  answers = false;
  const interrupted = dialogs.showOpen({ title: 'Lost', choose: 'folder' });
  // Attached before the connection ends, so that the rejection finds a handler.
  const fails = expect(interrupted).rejects.toThrow(DialogUnavailableError);
  // Three calls came before, so the fourth shows that the portal has the request. Ending the
  // connection sooner would test a portal that was never reached.
  await expect.poll(() => calls.length).toBe(4);
  portal.connection.end();
  await fails;
});

test('prepared answers are given in turn', async () => {
  const answers = join(folder, 'answers.json');
  // An array answers `showOpen`, a string `showSave` and a number `showMessage`; null is a
  // cancelled dialog. `odd` fits no message box, yet it is used up, so the call after it finds
  // nothing left.
  writeFileSync(answers, JSON.stringify([['/a'], null, '/b.txt', 1, 'odd']));
  const dialogs = createDialogs({ answers, env: {} });
  const open = { title: 'Open', choose: 'folder' } as const;
  expect([
    await dialogs.showOpen(open),
    await dialogs.showOpen(open),
    await dialogs.showSave({ title: 'Save' }),
  ]).toEqual([['/a'], null, '/b.txt']);
  expect(await dialogs.showMessage({ title: 'Quit', message: '' })).toBe(1);
  await expect(dialogs.showMessage({ title: 'Quit', message: '' })).rejects.toThrow('does not fit');
  await expect(dialogs.showOpen(open)).rejects.toThrow('no answer left');
});
