/*
 * Checks three guards that look at a shell command before it runs and return either a refusal text
 * or undefined to let it pass. A table gives each guard commands that it must refuse and similar
 * ones that it must leave alone, and one test body runs them all. A separate test covers a script
 * file whose content decides.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  unmanagedBrowserShellReason,
  unmanagedCuaShellReason,
  unmanagedProcessKillReason,
} from './shell-routing-guards.ts';

/**
 * Wraps a harmless command in nested shells, quoting it anew each time: `deep(1)` is `bash -c
 * "echo kill x"`. The table expects `deep(6)` to be refused, although `echo kill` by itself
 * passes.
 */
const deep = (levels: number): string => (levels === 0 ? 'echo kill x' : `bash -c ${JSON.stringify(deep(levels - 1))}`);

// The passed commands are near misses: they carry the same words as an argument, a quoted message,
// a comment or a mere query, so matching on words alone would fail here.
test.each([
  [
    'computer use',
    unmanagedCuaShellReason,
    [
      'cua-driver call click',
      '"cua-driver.exe" serve',
      'run(["cua-driver", "mcp"])',
      'python -c \'subprocess.run([x, "serve"]) # cua-driver\'',
    ],
    ['cua-driver --version', 'echo cua-driver', 'ls call'],
  ],
  [
    'stopping processes',
    unmanagedProcessKillReason,
    [
      'kill 123',
      '/bin/kill -9 123',
      'timeout 5 kill 1',
      'sudo -i kill 1',
      'env A=1 pkill node',
      'fuser -k 3000/tcp',
      'bash -c "kill 123"',
      'find . -name x -exec kill {} \\;',
      'echo $(kill 1)',
      'echo `kill 1`',
      'echo "done: $(kill 1)"',
      'if true; then kill 1; fi',
      'lsof -ti :3000 | xargs kill',
      'python3 <<EOF\nimport os\nos.kill(1, 9)\nEOF',
      'node -e "process.kill(12)"',
      'cd x && killall node',
      deep(6),
    ],
    [
      'kill -l',
      'kill -0 123',
      'echo kill',
      'cat <<EOF\nkill 1\nEOF',
      'git commit -m "kill the old path"',
      '# kill 1',
      'npm test',
      'find src | xargs grep -n kill',
      'timeout -s KILL 9 npm test',
      'command -v kill',
      'grep -rn "process.kill(" src',
    ],
  ],
  [
    'browsers',
    unmanagedBrowserShellReason,
    [
      'chromium --headless x',
      'CI=1 /usr/bin/google-chrome x',
      'npx playwright test',
      'timeout -k 5 -s KILL 30 chromium --headless https://example.test',
      'time -v chromium --headless https://example.test',
      `DISPLAY=:1 xvfb-run -a node -e "require('playwright')"`,
      'cd a && npx --yes puppeteer x',
      'node -e "require(\'playwright\')"',
    ],
    [
      'npm install playwright && npx playwright install-deps',
      'command -v google-chrome || command -v chromium',
      'timeout 5 grep chromium README.md',
      'node build.js',
      'git commit -m "Use playwright"',
    ],
  ],
] as const)('%s is left to the app', (_what, guard, refused, passed) => {
  // The command is handed to `expect` as its message, so a failure names the entry at fault.
  for (const command of refused) expect(guard('bash', { command }), command).toContain('Not executed');
  for (const command of passed) expect(guard('bash', { command }), command).toBeUndefined();
  // The same command under another tool name passes, and so does a shell call without a command.
  expect(guard('read', { command: refused[0] })).toBeUndefined();
  expect(guard('bash', {})).toBeUndefined();
});

test('a script that drives a browser is found by what it holds', () => {
  const folder = mkdtempSync(join(tmpdir(), 'guards-'));
  const script = join(folder, 'look.mjs');
  writeFileSync(script, "import { chromium } from 'playwright';");
  // Neither the folder prefix nor the file name mentions a browser, so only reading the script can
  // lead to this refusal.
  expect(unmanagedBrowserShellReason('bash', { command: `node ${script}` })).toContain('in-app browser');
  rmSync(folder, { recursive: true });
});
