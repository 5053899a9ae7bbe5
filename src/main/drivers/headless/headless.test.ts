import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { JsonLinesFollower } from './json-lines-follower.ts';
import { fitsArgument, promptArgument } from './prompt-argument.ts';

const folder = mkdtempSync(join(tmpdir(), 'reroruv-headless-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a follower reads what is new, and a character that two polls cut in half', () => {
  const path = join(folder, 'log.jsonl');
  const records: unknown[] = [];
  appendFileSync(path, '"old"\n');
  const follower = new JsonLinesFollower({
    find: () => path,
    skipExisting: true,
    onRecord: (each) => records.push(each),
  });
  for (const byte of Buffer.from('"Grüße"\r\n"unfinished')) {
    appendFileSync(path, Uint8Array.of(byte));
    follower.poll();
  }
  follower.stop();
  appendFileSync(path, '"\n');
  follower.poll();
  expect(records).toEqual(['Grüße']);
});

test('a prompt never reads as an option, and of a long one nothing is lost', async () => {
  expect((await promptArgument(folder, [undefined, '- a', '', 'b'])).text).toBe('\n- a\n\nb');
  const long = '語'.repeat(100_000);
  const { text, file = '', remove } = await promptArgument(folder, [long, 'What now?']);
  expect([fitsArgument(text), text.includes(file)]).toEqual([true, true]);
  expect(readFileSync(file, 'utf8') + text.slice(text.indexOf('語'))).toBe(`${long}\n\nWhat now?`);
  remove();
  await expect.poll(() => existsSync(file)).toBe(false);
});
