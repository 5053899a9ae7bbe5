/*
 * Checks that `hasRoom` alone decides whether the same failing write counts as a full disk, for a
 * plain `run` and for one inside `transaction`.
 */
import type { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { hasRoom } from '../base/disk-space.ts';
import { executorOver } from './database-connection.ts';
import { isDiskFull } from './sqlite-errors.ts';

vi.mock('../base/disk-space.ts');

test('a quota that is used up is a full disk, and a disk that fails is none', () => {
  const fail = (): never => {
    throw Object.assign(new Error('disk I/O error'), { errcode: 778 });
  };
  const handle = { prepare: fail, exec: fail, location: () => '/home/mia/reroruv.db' } as unknown as DatabaseSync;
  const { run, transaction } = executorOver(handle);
  // In the second case `exec` already throws at the BEGIN, so the callback never runs.
  for (const write of [() => run('DELETE FROM drafts'), () => transaction(() => run('DELETE FROM drafts'))])
    for (const room of [false, true]) {
      vi.mocked(hasRoom).mockReturnValue(room);
      expect(write).toThrow(expect.toSatisfy((error) => isDiskFull(error) !== room));
    }
});
