import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** All that tests write lies in one folder, which goes with the run: who ends a process in a test can't tidy up behind it. */
export function setup(): () => void {
  // A short name, since sockets lie in it, too.
  const folder = mkdtempSync(join(tmpdir(), 'rt-'));
  // Also other users pass through it: the second machine has its own.
  chmodSync(folder, 0o711);
  process.env['TMPDIR'] = folder;
  // A program that is just ending may still write.
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
