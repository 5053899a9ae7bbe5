/*
 * Checks that relative arguments are resolved against the folder of their own launch, both for the
 * first start and for a later one.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Signal } from '../../shell/signal.ts';
import type { Launch } from '../../shell/index.ts';
import { installOpenWithHandling } from './opened-paths.ts';

test('what is typed behind the program is meant in the folder where it was typed, also by a later start', async () => {
  // The service reports real paths, so a temporary folder behind a symbolic link has to be
  // resolved before comparing.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'opened-')));
  try {
    mkdirSync(join(home, 'ledger/notes'), { recursive: true });
    writeFileSync(join(home, 'ledger/notes/todo.txt'), '');
    const program = ['node', join(home, 'ledger')];
    const later = new Signal<Launch>();
    const openWith = installOpenWithHandling(
      { onSecondInstance: later.subscribe },
      { argv: [...program, '.', '--flag', home], cwd: join(home, 'ledger/notes') },
    );
    later.emit({ argv: [...program, 'notes/todo.txt', 'nothing'], cwd: join(home, 'ledger') });
    const opened = () => openWith.peek().map(({ path }) => path);
    // Polled because paths are taken in asynchronously. The flag is filtered out, and "nothing" is
    // dropped because no such file exists.
    await expect.poll(opened).toEqual([join(home, 'ledger/notes'), home, join(home, 'ledger/notes/todo.txt')]);
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
});
