/*
 * Checks how image entries become attachments, using a temporary folder, and which inputs are
 * refused. Sources run through resolving, the file name lookup and the readability check in turn.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { assertReadablePartSource } from '../utilities/utility-orchestration-service/image-descriptor.ts';
import { resolveImageEntries, withNameOnDisk } from './image-entries.ts';

/**
 * The source doubles as the id, which keeps ids distinct without naming them.
 */
const entry = (source: string, type = 'path', id = source) => ({ id, type, source });

test('every kind of source becomes an attachment that a harness can read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'images-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The name holds U+202F, while the entry below asks for it with a plain space.
  writeFileSync(join(folder, 'Shot 9.41\u202fAM.png'), '');
  const gif = btoa('GIF89a\0\0');
  const images = [entry(gif, 'binary'), entry('https://a.test/x'), entry('Shot 9.41 AM.png'), entry('.')];
  const entries = await Promise.all(resolveImageEntries({ images }, folder).map(withNameOnDisk));
  expect(entries.slice(0, 3).map(({ attachment }) => attachment)).toMatchObject([
    { mime: 'image/gif', url: `data:image/gif;base64,${gif}` },
    { mime: 'image/*', url: 'https://a.test/x' },
    { mime: 'image/png', filename: 'Shot 9.41\u202fAM.png' },
  ]);
  // Errors become strings, so readable images show as undefined. The folder `.` resolves without
  // complaint and fails only at this check.
  const checks = await Promise.all(entries.map((image) => assertReadablePartSource(image).catch(String)));
  expect(checks).toEqual([undefined, undefined, undefined, expect.stringContaining('source is not a file: .')]);
});

// Nine images are one too many, and ` x ` equals `x` once trimmed. The long source gets a short
// id, as it would otherwise fail as an id first.
test.for<[unknown[], string]>([
  [Array.from({ length: 9 }, (_, index) => entry(`${index}.png`)), 'must contain between 1 and 8 images'],
  [[entry('a', 'path', 'x'), entry('b', 'path', ' x ')], 'Duplicate image entry id: x'],
  [[entry('a', 'url')], 'Image entry 0 type must be "path" or "binary"'],
  [[entry('a'.repeat(20_001), 'binary', 'x')], 'Image entry 0 source'],
])('case %# of bad images is refused', ([images, sentence]) => {
  expect(() => resolveImageEntries({ images }, '/')).toThrow(sentence);
});
