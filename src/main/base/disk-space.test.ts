/*
 * Checks that a failed trial write outweighs the free space that the file system reports.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { hasRoom } from './disk-space.ts';

// Keeps the real functions but lets a single call be replaced.
vi.mock('node:fs', { spy: true });

test('who has used up a quota has no room, whatever the file system counts', () => {
  const folder = mkdtempSync(join(tmpdir(), 'room-'));
  try {
    // The empty listing shows that the trial file was removed again.
    expect([hasRoom(folder), readdirSync(folder)]).toEqual([true, []]);
    // As Node.js tells of it.
    const usedUp = Object.assign(new Error('UNKNOWN: unknown error, write'), { code: 'UNKNOWN', errno: -122 });
    vi.mocked(writeFileSync).mockImplementationOnce(() => {
      throw usedUp;
    });
    expect(hasRoom(folder)).toBe(false);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
