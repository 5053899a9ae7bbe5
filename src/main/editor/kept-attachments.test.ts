/*
 * Checks on real files that attachments are restored after an agent moves them, and that those of
 * deleted messages are removed along with their kept copies. Both tests call `keepAttachments`
 * first, since only what an earlier call has seen can be brought back. The second also fills a
 * test database, which decides what is still in use.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import type { AgentPart } from '../../lib/types/agent-message.ts';
import { testDatabase } from '../database/test-database.ts';
import { temporaryBeside } from '../base/stored-files.ts';
import { forgetAttachments, keepAttachments } from './kept-attachments.ts';

test('an attached file comes back as it was, as often as an agent moves it away', async () => {
  const project = mkdtempSync(join(tmpdir(), 'attached-'));
  const folder = join(project, '.tdl/tmp/threads/t/attachments');
  const attached = join(folder, 'one/photo.jpg');
  mkdirSync(join(folder, 'one'), { recursive: true });
  // The second round replaces a file that is already kept, so the copy has to follow to the newer
  // text.
  for (const text of ['a draft', 'a photo']) {
    writeFileSync(`${attached}.new`, text);
    renameSync(`${attached}.new`, attached);
    await keepAttachments(folder);
  }
  for (const name of ['first.jpg', 'second.jpg']) {
    renameSync(attached, join(project, name));
    // Changes the moved file. If the copy shared its content, the change would come back with it,
    // which the second name in this loop would show.
    appendFileSync(join(project, name), ', cropped');
    await keepAttachments(folder);
    expect(readFileSync(attached, 'utf8')).toBe('a photo');
  }

  // One that is still being written goes on under its own name, and a large one is not copied while a prompt waits.
  const film = join(folder, 'one/film.mp4');
  const written = temporaryBeside(film);
  writeFileSync(written, '');
  // Over the limit of 32 MiB, which is 33,554,432 bytes, so this file is kept by a second name and
  // not by a copy.
  truncateSync(written, 40_000_000);
  await keepAttachments(folder);
  renameSync(written, film);
  await keepAttachments(folder);
  renameSync(film, join(project, 'film.mp4'));
  await keepAttachments(folder);
  // The temporary name is absent: had it been kept during the first call, a later call would have
  // restored it.
  expect(readdirSync(join(folder, 'one')).toSorted()).toEqual(['film.mp4', 'photo.jpg']);
  // One inode means that both names lead to the same content.
  expect(statSync(film).ino).toBe(statSync(join(project, 'film.mp4')).ino);
  rmSync(project, { recursive: true });
  // A folder that does not exist is no error.
  await keepAttachments(join(project, 'nothing was ever attached'));
});

test('what was attached to deleted messages goes, unless another message or a composer has it', async () => {
  using database = await testDatabase();
  const folder = join(mkdtempSync(join(tmpdir(), 'attached-')), '.tdl/tmp/threads/t/attachments');
  const linked = join(mkdtempSync(join(tmpdir(), 'linked-')), 'attachments');
  // The name has umlauts, a space and quotes, so it must survive the file address and the JSON on
  // its way to the database lookup.
  const files = ['shown', 'drafted', 'gone'].map((name) => join(folder, name, 'Ümsätze "alt".csv'));
  const outside = join(folder, '../own.csv');
  for (const path of [...files, outside]) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'a;b');
  }
  await keepAttachments(folder);
  database.run("INSERT INTO attachment_grants VALUES ('m', 'copy', ?, 0)", files[0]!);
  // The thread names a project that has no row here.
  database.run('PRAGMA foreign_keys = OFF');
  database.run(
    "INSERT INTO threads (id, project_id, draft_json, created_at, updated_at, last_activity) VALUES ('t', 'p', ?, 0, 0, 0)",
    JSON.stringify({ files: [{ path: files[1]!.replace(folder, linked) }] }),
  );
  const parts = [...files, outside].map((path, at): AgentPart => {
    const url = pathToFileURL(path).href;
    return { type: 'file', id: `${at}`, messageID: 'd', mime: 'text/csv', filename: 'a.csv', url };
  });
  await forgetAttachments(folder, [{ id: 'd', role: 'user', parts, createdAt: 0 }], database);
  // Would bring 'gone' back if its kept copy had been left behind.
  await keepAttachments(folder);
  expect(readdirSync(folder).toSorted()).toEqual(['.kept', 'drafted', 'shown']);
  // Named by a deleted message as well, but it lies outside the folder and so stays.
  expect(readFileSync(outside, 'utf8')).toBe('a;b');
});
