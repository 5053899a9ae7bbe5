/*
 * Exercises the headless helpers on real files and the two drivers on real processes, all under
 * one temporary folder that is removed at the end. The driver test puts a fake harness script
 * first on the PATH, lets one driver instance start an answer, and then has a second instance
 * answer in the same session from the same storage.
 */
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { driverServices } from '../../../../test/support/driver-services.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { AntigravityDriver } from '../antigravity/antigravity-driver.ts';
import { ClineDriver } from '../cline/cline-driver.ts';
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
  // `ü` and `ß` take two bytes each in UTF-8, so polling after every byte reads half a character
  // several times.
  for (const byte of Buffer.from('"Grüße"\r\n"unfinished')) {
    appendFileSync(path, Uint8Array.of(byte));
    follower.poll();
  }
  follower.stop();
  // This newline would complete `"unfinished"`, but a stopped follower returns from `poll` before
  // it reads.
  appendFileSync(path, '"\n');
  follower.poll();
  expect(records).toEqual(['Grüße']);
});

test('a prompt never reads as an option, and of a long one nothing is lost', async () => {
  // The undefined and empty paragraphs drop out before the join, leaving no stray blank lines; the
  // newline in front hides the dash.
  expect((await promptArgument(folder, [undefined, '- a', '', 'b'])).text).toBe('\n- a\n\nb');
  // At three bytes a character this is 300,000 bytes, over the limit of every platform.
  const long = '語'.repeat(100_000);
  const { text, file = '', remove } = await promptArgument(folder, [long, 'What now?']);
  expect([fitsArgument(text), text.includes(file)]).toEqual([true, true]);
  // The first `語` in the argument starts the tail, so file and tail joined must give back the
  // whole prompt, with nothing lost or doubled at the cut.
  expect(readFileSync(file, 'utf8') + text.slice(text.indexOf('語'))).toBe(`${long}\n\nWhat now?`);
  remove();
  // `remove` starts the deletion without waiting for it, hence the polling.
  await expect.poll(() => existsSync(file)).toBe(false);
});

const content = { type: 'content_start', contentType: 'text', text: 'Hello' };
const step_update = { conversation_id: 'c', step_index: 1, step_type: 'agent_response', text_delta: 'Hello' };

test.each([
  ['agy', AntigravityDriver, { event: 'step_update', step_update }],
  ['cline', ClineDriver, { type: 'agent_event', event: content }],
] as const)('%s: no answer takes the place of one that went with the app', async (program, Driver, record) => {
  const HOME = join(folder, program);
  mkdirSync(HOME);
  // The script prints one record and stays alive, so the answer is still open when the next driver
  // starts. `exec` puts `sleep` in the shell's place, leaving no child behind when the process is
  // killed.
  writeFileSync(join(HOME, program), `#!/bin/sh\necho '${JSON.stringify(record)}'\nexec sleep 60\n`, { mode: 0o755 });
  const environment = { HOME, PATH: [HOME, process.env['PATH']].join(delimiter) };
  const answerIn = async (driver: AgentDriver, sessionId: string) => {
    const { promise, resolve } = Promise.withResolvers<string>();
    driver.onEvent((event) => event.type === 'message.part.updated' && resolve(event.part.messageID));
    await driver.sendPrompt(HOME, { sessionId, text: 'Go on', attachments: [], settings: {} });
    return promise;
  };
  const start = () => new Driver({ ...driverServices(), storage: new StorageEngine({ root: HOME }), environment });
  const [killed, next] = [start(), start()];
  const session = await killed.createSession(HOME, 'Work');
  const lost = await answerIn(killed, session);
  // An equal message id would make the second answer overwrite the first in the session.
  expect(await answerIn(next, session)).not.toBe(lost);
  killed.dispose();
  next.dispose();
});
