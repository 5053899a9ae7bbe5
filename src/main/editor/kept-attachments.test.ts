import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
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
  await keepAttachments(join(project, 'nothing was ever attached'));
});
