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
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryBeside } from '../base/stored-files.ts';
import { keepAttachments } from './kept-attachments.ts';

test('an attached file comes back as it was, as often as an agent moves it away', async () => {
  const project = mkdtempSync(join(tmpdir(), 'attached-'));
  const folder = join(project, '.tdl/tmp/threads/t/attachments');
  const attached = join(folder, 'one/photo.jpg');
  mkdirSync(join(folder, 'one'), { recursive: true });
  for (const text of ['a draft', 'a photo']) {
    writeFileSync(`${attached}.new`, text);
    renameSync(`${attached}.new`, attached);
    await keepAttachments(folder);
  }
  for (const name of ['first.jpg', 'second.jpg']) {
    renameSync(attached, join(project, name));
    appendFileSync(join(project, name), ', cropped');
    await keepAttachments(folder);
    expect(readFileSync(attached, 'utf8')).toBe('a photo');
  }

  // One that is still being written goes on under its own name, and a large one is not copied while a prompt waits.
  const film = join(folder, 'one/film.mp4');
  const written = temporaryBeside(film);
  writeFileSync(written, '');
  truncateSync(written, 40_000_000);
  await keepAttachments(folder);
  renameSync(written, film);
  await keepAttachments(folder);
  renameSync(film, join(project, 'film.mp4'));
  await keepAttachments(folder);
  expect(readdirSync(join(folder, 'one')).toSorted()).toEqual(['film.mp4', 'photo.jpg']);
  expect(statSync(film).ino).toBe(statSync(join(project, 'film.mp4')).ino);
  rmSync(project, { recursive: true });
  await keepAttachments(join(project, 'nothing was ever attached'));
});
