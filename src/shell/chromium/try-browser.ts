/*
 * Starts a program headless, asks for its version and throws it away again, whatever the outcome.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import { withTimeout } from '../../lib/async/timing.ts';
import { BrowserProcess } from './browser-process.ts';

const ANSWER_LIMIT_MS = 20_000;

/** Fails, and says why, when the program is none that can draw the windows. */
export async function tryBrowser(program: string, limitMs = ANSWER_LIMIT_MS): Promise<void> {
  // The trial gets a profile of its own, so it leaves nothing behind in another.
  const profile = await mkdtemp(join(tmpdir(), 'browser-trial-'));
  const browser = new BrowserProcess({ program, profile, flags: ['--headless'] });
  try {
    // When the request fails, the process's own account of its failure replaces the connection's
    // error.
    const answer = browser.connection.root.send('Browser.getVersion', {}).catch(() => browser.failure());
    await withTimeout(answer, limitMs, 'It does not answer as a Chromium does.');
  } catch (error) {
    throw new Error(`${program} can't draw the windows. ${errorText(error)}`, { cause: error });
  } finally {
    browser.kill();
    // The profile is removed only after the process has ended, as it could still write there.
    await browser.ended;
    await rm(profile, { recursive: true, force: true, maxRetries: 3 });
  }
}
