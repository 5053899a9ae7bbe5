/*
 * Runs the learning service on a lessons file in a temporary folder, with a mock in place of the
 * model that extracts lessons. The tests cover merging, scope, several instances on one file, the
 * size limit and a damaged file. Since the mock decides what is learned, the corrected sentences
 * matter only where a test is about them.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ExtractedLesson, SpeechCorrection, SpeechScope } from '../../../lib/types/speech.ts';
import { SpeechLearningService } from './speech-learning-service.ts';

async function fixture() {
  const folder = await mkdtemp(join(tmpdir(), 'lessons-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const path = join(folder, 'lessons.json');
  const learner = vi.fn<(correction: SpeechCorrection) => Promise<ExtractedLesson[]>>();
  // Every call gives a new instance on the same path, which shows what was really written to the
  // file.
  const open = async () => {
    const service = new SpeechLearningService(path, learner);
    await service.initialize();
    return service;
  };
  const service = await open();
  // Each `learn` call gets a later time than the one before: 1001, then 1002.
  let sentAt = 1000;
  const learn = (scope: SpeechScope, instruction: string) => {
    // Queued for one call only, so the `observe` that follows must be the one to use it.
    learner.mockResolvedValueOnce([{ kind: 'style', instruction, examples: [{ from: 'a', to: 'b' }] }]);
    return service.observe({ insertedText: 'hello world', sentText: 'Hello, world', scope, sentAt: (sentAt += 1) });
  };
  return { path, learner, open, service, learn };
}

const project = (projectId: string, threadId = 't') => ({ kind: 'project', projectId, threadId }) as const;

test('a lesson learned again grows surer, and holds only where it was learned', async () => {
  const { service, learn, open } = await fixture();
  await learn(project('one'), 'Capitalize greetings.');
  // Another thread, a small letter and a missing full stop still make it the same lesson, with its
  // equal example kept once.
  expect(await learn(project('one', 'other'), 'capitalize greetings')).toMatchObject([
    { evidenceCount: 2, confidence: 0.83, examples: [{ from: 'a', to: 'b' }] },
  ]);
  // The same words in another project are a lesson of their own. That makes three with the next
  // one, and two after the deletion below.
  await learn(project('two'), 'Capitalize greetings.');
  const [weaker] = await learn(project('one'), 'Use commas.');
  const reopened = await open();
  expect(reopened.enabled(project('one')).map(({ instruction }) => instruction)).toEqual([
    'Capitalize greetings.',
    'Use commas.',
  ]);
  await service.setEnabled(weaker!.id, false);
  expect(service.enabled(project('one'))).toHaveLength(1);
  expect(service.list(project('one'))).toHaveLength(2);
  await service.delete(weaker!.id);
  await expect(service.delete(weaker!.id)).rejects.toThrow('Learned lesson was not found.');
  expect(service.list()).toHaveLength(2);
});

test('instances that share the lessons keep each other’s', async () => {
  const { service, learn, open } = await fixture();
  // Opened before the lesson exists, so it can switch the lesson off only by seeing what the first
  // instance wrote later.
  const other = await open();
  const [first] = await learn(project('one'), 'Capitalize greetings.');
  await other.setEnabled(first!.id, false);
  // The first instance writes again after the other's change and must not switch the lesson back
  // on.
  await learn(project('one'), 'Use commas.');
  expect(service.list().map(({ enabled }) => enabled)).toEqual([false, true]);
});

test('changed white space teaches nothing, and asks no model', async () => {
  const { service, learner } = await fixture();
  // Both texts hold the words `a` and `b`; only the spaces and line breaks differ.
  const correction = { insertedText: 'a b', sentText: 'a\n\nb ', scope: { kind: 'inbox' } as const, sentAt: 1 };
  expect(await service.observe(correction)).toEqual([]);
  expect(learner).not.toHaveBeenCalled();
});

test('a full project forgets what is switched off first', async () => {
  const { service, learn, learner } = await fixture();
  const [off] = await learn(project('one'), 'rule off');
  await service.setEnabled(off!.id, false);
  await learn({ kind: 'inbox' }, 'rule inbox');
  // With the one switched off, the project would hold 201 lessons. It keeps 200, and the inbox
  // lesson doesn't count towards them.
  const rules = Array.from({ length: 200 }, (_, count) => `rule ${count}`);
  learner.mockResolvedValueOnce(rules.map((instruction) => ({ kind: 'style', instruction, examples: [] })));
  await service.observe({ insertedText: 'a', sentText: 'b', scope: project('one'), sentAt: 2000 });
  expect(service.list(project('one'))).toHaveLength(200);
  expect(service.list().some(({ id }) => id === off!.id)).toBe(false);
  expect(service.list({ kind: 'inbox', threadId: 'x' })).toHaveLength(1);
});

test('damaged lessons are not written over', async () => {
  const { path, open } = await fixture();
  await writeFile(path, '{');
  // The fixture has already opened once with no file there, so a missing file is accepted and a
  // damaged one is not.
  await expect(open()).rejects.toThrow('Corrupt JSON file');
});
