/*
 * Runs a real browser twice on one profile. The first run yields a copy of its worker files, which
 * is put back with the scripts emptied; the second must still get its helper, which itself runs in
 * a service worker.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from './browser-program.ts';
import { Browser } from './browser.ts';

test('windows open again after a loss of power that emptied files of the browser', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'reroruv-browser-'));
  const program = findBrowser(undefined, undefined, process.env['PATH']);
  const start = async (): Promise<Browser> => {
    const browser = new Browser({ program, profile, surface: 'offscreen', windowClass: 'Test', flags: [] });
    onTestFinished(async () => {
      browser.kill();
      await browser.ended;
      rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
    });
    await browser.start();
    // Starting resolves earlier than this: the helper comes only once the extension's worker has
    // loaded its script.
    await browser.helper;
    return browser;
  };
  const workers = join(profile, 'Default/Service Worker');
  const left = join(profile, 'left');
  const isScript = (name: string) => /ScriptCache.*_0$/.test(name);
  const first = await start();
  await expect.poll(() => readdirSync(workers, { recursive: true, encoding: 'utf8' }).some(isScript)).toBe(true);
  // Copied while the browser runs, because its end makes Browser delete this folder, and that is
  // done before the wait below returns.
  cpSync(workers, left, { recursive: true });
  first.kill();
  await first.ended;
  // The app is gone as well, and could not tidy up.
  cpSync(left, workers, { recursive: true });
  for (const name of readdirSync(workers, { recursive: true, encoding: 'utf8' }))
    if (isScript(name)) truncateSync(join(workers, name));
  // Without the clean-up in the constructor of Browser the helper would not come, and the test
  // would time out.
  await start();
});
