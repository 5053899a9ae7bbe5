/*
 * Checks `MachineTrash` on real files: a failed note must leave the file in place, and a
 * successful deletion must be reversible.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { mkdir, readFile, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MachineTrash } from './machine-trash.ts';

test('what is deleted comes back, and stays where no note of it can be written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'trash-'));
  const file = join(folder, 'saw.txt');
  await writeFile(file, 'rusty');
  const trash = new MachineTrash(join(folder, 'trash'));
  const entry = [folder, 'saw.txt'] as const;
  // Has to match the way the trash names its notes; otherwise the obstacle would block nothing and
  // the first `take` would succeed.
  const inTheWay = `${createHash('sha256').update(JSON.stringify(entry)).digest('hex')}.json`;
  // A folder under the note's name makes writing the note fail.
  await mkdir(join(folder, 'trash', inTheWay), { recursive: true });
  await expect(trash.take(entry, file)).rejects.toThrow();
  expect(await readFile(file, 'utf8')).toBe('rusty');

  await rmdir(join(folder, 'trash', inTheWay));
  await trash.take(entry, file);
  await expect(readFile(file)).rejects.toThrow('ENOENT');
  await trash.giveBack(entry);
  expect(await readFile(file, 'utf8')).toBe('rusty');
});
