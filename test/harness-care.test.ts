/*
 * Drives the whole app through its window while two shell scripts take the place of the agent's
 * program and the usage program, and a local HTTP server answers for the npm registry. The first
 * run updates the agent at the start and shows its version and limits in the settings. Then a zoom
 * is chosen and the app is started again on the same home and environment, where the zoom must
 * still hold.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { searchPath } from './support/programs.ts';

/** A program of the user's, in place of the real one. */
function writeProgram(path: string, script: string): void {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
}

test('an agent is updated when the app starts, its account shows its limits, and the chosen zoom stays', async () => {
  using home = new TestHome();
  const bin = home.makeFolder('bin');
  const version = join(home.folder, 'version');
  writeFileSync(version, '0.1.0');
  // The version lives in a file, so what `update` writes in one process is what the next call
  // prints in another. `seq 1 40000` puts out about 229 kB, more than a pipe holds by default, so
  // an update whose output nobody reads would hang.
  writeProgram(
    join(bin, 'codex'),
    `case "$1 $2" in
    "update "*) echo 9.9.9 > ${version}; seq 1 40000;;
    "login status") echo "Logged in using ChatGPT" >&2;;
    *) echo "codex-cli $(cat ${version})";;
  esac`,
  );
  // The JSON stands in single quotes, so no value in it may contain one. A `utilization` of 0.62
  // is what the page later shows as 62%.
  writeProgram(
    join(bin, 'openusage'),
    `[ "$1" = codex ] && echo '${JSON.stringify({
      schema: 'limits',
      providers: {
        codex: {
          plan: 'Pro',
          resources: {
            session: {
              kind: 'consumption',
              utilization: 0.62,
              windowSeconds: 18_000,
              resetsAt: Date.now() + 3_600_000,
            },
          },
        },
      },
    })}'`,
  );
  await using registry = createServer((_request, response) => response.end('{"version":"9.9.9"}')).listen(
    0,
    '127.0.0.1',
  );
  // Port 0 lets the system choose, so the address can be read after `listening` and not before.
  await new Promise((resolve) => registry.once('listening', resolve));
  const address = registry.address();
  // `bin` comes first, so its two scripts win over programs of the same name further along the
  // path.
  const environment = {
    PATH: [bin, searchPath(home.makeFolder('.programs'))].join(delimiter),
    npm_config_registry: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`,
  };
  mkdirSync(home.configRoot, { recursive: true });
  writeFileSync(join(home.configRoot, 'harness-auto-update.json'), '{"codex":true}');

  await using app = await RunningApp.start(home, { environment });
  await app.page.getByText('Codex CLI is updated to 9.9.9.').waitFor();
  // The line break comes from `echo`; the file was first written without one.
  expect(readFileSync(version, 'utf8')).toBe('9.9.9\n');
  await app.page.keyboard.press('Control+,');
  await app.page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Harnesses' }).click();
  const codex = app.page.getByRole('region', { name: 'Codex CLI' });
  await codex.getByText('9.9.9', { exact: true }).waitFor();
  await codex.getByRole('img', { name: '62% of the Session used' }).waitFor();

  await app.page.keyboard.press('Control+k');
  await app.page.keyboard.type('zoom');
  await app.page.getByRole('option').filter({ hasText: 'Zoom' }).filter({ hasText: 'Settings' }).click();
  await app.page.getByRole('combobox', { name: 'Zoom' }).click();
  await app.page.getByRole('option', { name: '125%' }).click();
  const scale = (running: RunningApp) => () => running.page.evaluate(() => devicePixelRatio);
  await expect.poll(scale(app)).toBe(1.25);
  await app.stop();
  await using again = await RunningApp.start(home, { environment });
  await expect.poll(scale(again)).toBe(1.25);
});
