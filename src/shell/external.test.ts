/*
 * Checks which programs get called to open things, by putting small shell scripts in their place.
 * Each set of scripts has a folder of its own that is the whole PATH, so the computer's real
 * openers are out of reach. The scripts append their calls to a log, which the tests compare as a
 * whole. Selecting a file over the bus is checked against a served test bus instead.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createExternal } from './external.ts';
import { TestSessionBus } from './test-session-bus.ts';

const folder = mkdtempSync(join(tmpdir(), 'external-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Programs that write down how they were called, and end with this code. */
function install(programs: readonly string[], code = 0): { env: NodeJS.ProcessEnv; calls(): string } {
  const bin = mkdtempSync(join(folder, 'bin-'));
  const log = join(bin, 'calls');
  for (const name of programs) {
    // The arguments are joined with spaces, so the log doesn't show where one ends. The call is
    // written before the exit, so failing programs are logged too.
    writeFileSync(join(bin, name), `#!/bin/sh\necho "${name} $*" >> ${log}\nexit ${code}\n`);
    chmodSync(join(bin, name), 0o700);
  }
  return { env: { PATH: bin }, calls: () => (existsSync(log) ? readFileSync(log, 'utf8') : '') };
}

/**
 * A shell would run the part in brackets and cut the address at the ampersand. Arriving unchanged
 * in the log shows that none was in between.
 */
const URL_WITH_SHELL_CODE = 'https://a.example/?q=$(reboot)&b';

test.each([
  ['linux', ['gio', 'xdg-open'], `gio open ${URL_WITH_SHELL_CODE}\n`, 'gio open /home/me\n'],
  ['linux', ['xdg-open'], `xdg-open ${URL_WITH_SHELL_CODE}\n`, 'xdg-open /home/me\n'],
  ['darwin', ['open'], `open ${URL_WITH_SHELL_CODE}\n`, 'open -R /home/me/a b\n'],
  [
    'win32',
    ['rundll32', 'explorer'],
    `rundll32 url.dll,FileProtocolHandler ${URL_WITH_SHELL_CODE}\n`,
    'explorer /select,/home/me/a b\n',
  ],
] as const)('on %s with %s', async (platform, programs, opened, shown) => {
  const { env, calls } = install(programs);
  const external = createExternal({ env, platform });
  await external.open(URL_WITH_SHELL_CODE);
  await external.showInFolder('/home/me/a b');
  expect(calls()).toBe(opened + shown);
});

test('what the first opener knows no program for, the next one may open', async () => {
  const { env, calls } = install(['gio', 'xdg-open']);
  // Replaces the text but keeps the permission to execute. This script logs nothing, so only the
  // second opener appears.
  writeFileSync(join(env['PATH'] ?? '', 'gio'), '#!/bin/sh\nexit 2\n');
  await createExternal({ env, platform: 'linux' }).open('https://a.example');
  expect(calls()).toBe('xdg-open https://a.example\n');
});

test('an opened program goes on when its opener has ended, and can still write', async () => {
  const { env, calls } = install(['gio']);
  const bin = env['PATH'] ?? '';
  // PATH holds only the scripts, so sleep needs its full path. The log is written only if the echo
  // before it succeeded, which a closed output would prevent.
  const viewer = `until [ -e ${bin}/go ]; do /bin/sleep 0.05; done; echo warning && echo works >> ${bin}/calls`;
  writeFileSync(join(bin, 'gio'), `#!/bin/sh\n(${viewer}) &\n`);
  await createExternal({ env, platform: 'linux' }).open('/home/me');
  // Written only after open has returned, so the viewer surely writes later than that.
  writeFileSync(join(bin, 'go'), '');
  await expect.poll(calls).toBe('works\n');
});

test('says why nothing opens', async () => {
  await expect(createExternal({ env: { PATH: folder }, platform: 'linux' }).open(folder)).rejects.toThrow(
    'neither gio nor xdg-open',
  );
  const moved = join(folder, 'report.pdf');
  // The file was never made, and a missing file is reported before the opener's failure.
  await expect(createExternal({ env: install(['gio'], 2).env, platform: 'linux' }).open(moved)).rejects.toThrow(
    `${moved} is not there any more`,
  );
  await expect(createExternal({ env: install(['gio'], 4).env, platform: 'linux' }).open('odd:a')).rejects.toThrow(
    'No program on this computer opens odd:a',
  );
});

test('the file manager selects the file, where it can', async () => {
  await using desktop = await TestSessionBus.start();
  const shown: unknown[] = [];
  await desktop.serve('org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', {
    name: 'org.freedesktop.FileManager1',
    methods: {
      ShowItems: {
        in: { uris: 'as', id: 's' },
        handler: ({ uris }: { uris: string[] }) => {
          shown.push(uris);
        },
      },
    },
  });
  await createExternal({ sessionBus: desktop.client(), env: {}, platform: 'linux' }).showInFolder('/home/me/a b');
  expect(shown).toEqual([['file:///home/me/a%20b']]);
});
