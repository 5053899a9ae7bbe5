/*
 * Checks the trial of a browser program against small shell scripts that play the browser, and the
 * choice between programs with a fake `open` that starts nothing.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { BrowserChoice } from './browser-program.ts';
import { tryBrowser } from './try-browser.ts';

const folder = mkdtempSync(join(tmpdir(), 'browsers-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// The first script sends a reply to command 1 on file descriptor 4, ended by a zero byte, and
// stays alive until it is killed. The others exit with an error text or stay silent.
test.each([
  ['answers as a Chromium', `printf '{"id":1,"result":{"product":"Chrome/1"}}\\0' >&4; sleep 60`, undefined],
  ['ends at once', 'echo "unknown option" >&2; exit 2', 'ended with code 2. unknown option'],
  ['runs and says nothing', 'exec sleep 60', 'does not answer'],
])('a program that %s', async (name, script, problem) => {
  const program = join(folder, name);
  writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // Only the silent program gets the short limit, as it has to run out; the others keep the
  // default and settle by themselves.
  const outcome = await tryBrowser(program, problem === 'does not answer' ? 300 : undefined).then(
    () => undefined,
    ({ message }: Error) => message,
  );
  if (problem === undefined) expect(outcome).toBeUndefined();
  else expect(outcome).toContain(problem);
});

test('a path without a program', async () => {
  await expect(tryBrowser(join(folder, 'missing'))).rejects.toThrow("can't draw the windows");
});

test('a preferred program that fails gives way to another, for good', async () => {
  const [wrong, right] = ['wrong', 'chromium'].map((name) => join(folder, name)) as [string, string];
  // Empty files are enough, because `open` below never runs them. The folder serves as the search
  // path in which "chromium" is found.
  for (const program of [wrong, right]) writeFileSync(program, '', { mode: 0o755 });
  const tried: string[] = [];
  const open = async (program: string) => {
    tried.push(program);
    if (program === wrong) throw new Error('no browser');
  };
  const failed: unknown[] = [];
  const options = { preferredBrowser: wrong, onPreferredBrowserFailed: (error: unknown) => failed.push(error) };
  const choice = new BrowserChoice(options, folder);
  await choice.open(open);
  await choice.open(open);
  // The first call tries both programs, the second goes straight to the one that worked, so the
  // failure is told once.
  expect([tried, failed, choice.program]).toEqual([[wrong, right, right], [new Error('no browser')], right]);
  // A program set as `browser`, not as `preferredBrowser`, has no substitute, even with another in
  // the folder.
  await expect(new BrowserChoice({ browser: wrong }, folder).open(open)).rejects.toThrow('no browser');
  // The only one says itself what is wrong, and is tried again.
  const only = new BrowserChoice({ preferredBrowser: wrong }, '');
  await expect(only.open(open)).rejects.toThrow('no browser');
  expect(only.program).toBe(wrong);
});
