/*
 * Tests edits of commented JSON first as plain text, then on files in temporary folders. The text
 * cases pin that an edit touches one key path and leaves comments, line ends and spacing as they
 * were. The file cases show that edits of one path take turns, that invalid text is refused before
 * it is written, and that stray commas are repaired with a backup of the former text.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { editJsonc, type KeyPath, sanitizeJsoncCommas } from '../../lib/formats/jsonc.ts';
import { Logger } from '../base/logger.ts';
import { changeJsonc, readJsoncObject, tryReadJsoncObject, updateJsonc } from './jsonc-file.ts';

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'jsonc-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

test.each<[string, KeyPath, unknown, string]>([
  ['{\n  "a":[1,  2] // mine\n}', ['b', 'c'], 1, '{\n  "a":[1,  2], // mine\n  "b": {\n    "c": 1\n  }\n}'],
  ['{\r\n\t"a": 1,\r\n}', ['b'], 2, '{\r\n\t"a": 1,\r\n\t"b": 2,\r\n}'],
  ['{ "a": [1, /* x */ 2] }', ['a', 1], 3, '{ "a": [1, /* x */ 3] }'],
  ['{\n  "a": 1, // of a\n  // why\n  "b": 2\n}', ['b'], undefined, '{\n  "a": 1 // of a\n  // why\n}'],
  ['{\n  "a": 1,\n  // of b\n  "b": 2\n}', ['a'], undefined, '{\n  // of b\n  "b": 2\n}'],
  ['{ "a": 1 }', ['b', 'c'], undefined, '{ "a": 1 }'],
  ['// only', ['a'], 1, '// only\n{\n  "a": 1\n}'],
])('an edit of %j at %j leaves all else as it was', (text, path, value, edited) => {
  expect(editJsonc(text, path, value)).toBe(edited);
});

test('the repair takes stray commas only, never those of a string or a comment', () => {
  // The lone quote in `5" screen` sits in a comment; a scan that took it for the start of a string
  // would misjudge the commas after it.
  expect(sanitizeJsoncCommas('{,"z":0,, // 5" screen,,\n"a":"x\\",,y", "l":[1, ,]}')).toBe(
    '{"z":0, // 5" screen,,\n"a":"x\\",,y", "l":[1 ]}',
  );
});

test('edits at the same time all reach a new file, which only its owner reads', async () => {
  const path = join(await newFolder(), 'deep/config.json');
  // Both edits start from a missing file, so without turns the later write would hold only its own
  // provider.
  await Promise.all(['a', 'b'].map((id) => updateJsonc(path, ['providers', id], id)));
  expect(await readJsoncObject(path)).toEqual({ providers: { a: 'a', b: 'b' } });
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  await expect(changeJsonc(path, () => '{')).rejects.toThrow(`Refusing to write invalid JSONC to: ${path}`);
  expect(await readFile(path, 'utf8')).toMatch(/"b"\n {2}}\n}\n$/);
});

test('commas are mended with a backup, and a file with other damage is left alone', async () => {
  const logged = vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  vi.spyOn(Logger, 'info').mockImplementation(() => undefined);
  const folder = await newFolder();
  const path = join(folder, 'config.json');
  await writeFile(path, '{"a":1');
  expect(await tryReadJsoncObject(path)).toBeUndefined();
  // An update reads through the same repair as a plain read, so it rejects before the edit and
  // leaves neither a backup nor a changed file.
  await expect(updateJsonc(path, ['b'], 2)).rejects.toThrow('is no valid JSON');
  expect([await readdir(folder), await readFile(path, 'utf8')]).toEqual([['config.json'], '{"a":1']);
  expect(logged).toHaveBeenCalled();

  await writeFile(path, '{"a":1,,"b":2}');
  expect(await readJsoncObject(path)).toEqual({ a: 1, b: 2 });
  const backup = (await readdir(folder)).find((name) => name.includes('.broken-')) ?? '';
  expect(await readFile(join(folder, backup), 'utf8')).toBe('{"a":1,,"b":2}');
  // The line end is added by the write; the mended text itself has none.
  expect(await readFile(path, 'utf8')).toBe('{"a":1,"b":2}\n');
});
