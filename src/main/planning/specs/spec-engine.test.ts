/*
 * Exercises SpecEngine on the test chat engine's database and storage, so versions, workflow state
 * and Markdown files are checked together. The tests cover the way from draft to approval and
 * revision, the refusal of replaced versions, the rules for context references, and a failure to
 * write the Markdown. Each test starts an engine of its own and shares no state with the others.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import type { SpecContextReference } from '../../../lib/types/planning/spec.ts';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { SpecEngine } from './spec-engine.ts';

const T = 'thread';
const agent = { source: 'agent', actor: 'Sr. Engineer' } as const;
const user = { source: 'manual', actor: 'user' } as const;
/**
 * Changes nothing but the problem, so a single word tells which version a record or a file holds.
 */
const contentWith = (problem: string) => ({ ...EXAMPLE_CONTENT, problem });

/**
 * The same FeatureFiles instance goes to the engine and to the test, which can then read back what
 * the engine wrote.
 */
async function start() {
  const chat = await testEngine([]);
  await chat.createThread(T);
  const files = new FeatureFiles(chat.engine.storage, chat.engine.database);
  return { chat, files, engine: new SpecEngine(chat.engine.database, files) };
}

test('a specification is drafted, reviewed, approved and revised', async () => {
  const { chat, engine, files } = await start();
  // Disposes of the chat engine when the test ends, also when an expectation fails.
  await using _chat = chat;
  const { id } = await engine.createDraft(P, T, EXAMPLE_CONTENT, agent);
  // The empty risks are left in on purpose: they are the one issue that later stops the approval.
  await engine.saveDraft(P, T, id, 1, { ...contentWith('First'), risks: [] });
  await expect(engine.approve(P, T, id, 1)).rejects.toThrow('must be in review before approval');
  await engine.setReview(P, T, id, 1);
  await expect(engine.saveDraft(P, T, id, 1, EXAMPLE_CONTENT)).rejects.toThrow(
    `Specification ${id} v1 is in_review; only drafts can be edited`,
  );

  const remark = { section: 'problem', body: 'Which currency?', author: 'user' } as const;
  const [annotation] = (await engine.addAnnotation(P, T, id, 1, remark)).annotations;
  const resolved = await engine.resolveAnnotation(P, T, id, 1, annotation?.id ?? '');
  // Resolving again must give an equal record, with no newer time of resolution or update.
  expect(await engine.resolveAnnotation(P, T, id, 1, annotation?.id ?? '')).toEqual(resolved);

  // Turns the rejection into a value, so that the code and the attached validation can be checked
  // together.
  const refused = await engine.approve(P, T, id, 1).catch((error: unknown) => error);
  expect(refused).toMatchObject({ code: 'validation_failed', validation: { issues: [{ path: 'content.risks' }] } });
  const issue = {
    code: 'required',
    section: 'constraints_risks',
    path: 'content.risks',
    message: 'Risks must contain at least one item.',
  } as const;
  // An issue with another path matches none that validation finds now, so it cannot be dismissed
  // in advance.
  await expect(engine.dismissValidationIssue(P, T, id, 1, { ...issue, path: 'content.x' })).rejects.toThrow(
    'Validation issue is no longer active',
  );
  await engine.dismissValidationIssue(P, T, id, 1, issue);
  // The content still has no risks; only the dismissal lets the approval through.
  await engine.approve(P, T, id, 1);
  await expect(engine.setContext(P, T, id, 1, [])).rejects.toMatchObject({ code: 'immutable' });

  const second = await engine.createVersion(P, T, id, contentWith('Second'), user);
  // The annotation of version 1 is not carried over, and the parent's number records where the
  // draft came from.
  expect(second).toMatchObject({ version: 2, status: 'draft', provenance: { parentVersion: 1 }, annotations: [] });
  expect(second).not.toHaveProperty('approvedAt');
  // While version 2 is drafted, the state still remembers that version 1 is the approved one.
  expect(engine.getWorkflowState(P, T)).toMatchObject({
    stage: 'spec_drafting',
    activeSpecVersion: 2,
    approvedSpecVersion: 1,
  });
  expect(engine.listVersions(P, T, id).map(({ status }) => status)).toEqual(['approved', 'draft']);

  // A comment on an older version leaves the current document alone.
  await engine.addDecisionComment(P, T, id, 1, 'implement', ' Go ');
  // The comment rewrote version 1, yet spec.md must still show version 2, the one the thread works
  // on.
  await expect(files.read(P, T, 'spec.md')).resolves.toContain('"Second"');
  await expect(files.read(P, T, `versions/${id}-v1.md`)).resolves.toContain('"First"');
  expect(await chat.engine.threadManager.getThread(P, T)).toMatchObject({ engineering: true });

  const other = await engine.createDraft(P, T, EXAMPLE_CONTENT, agent);
  // A new specification starts again at version 1, and the approved version of the earlier one is
  // gone from the state.
  expect(engine.getWorkflowState(P, T)).toEqual({
    projectId: P,
    threadId: T,
    stage: 'spec_drafting',
    activeSpecId: other.id,
    activeSpecVersion: 1,
    updatedAt: expect.any(Number),
  });
});

test('a draft that was replaced elsewhere takes no place back', async () => {
  const { chat, engine, files } = await start();
  await using _chat = chat;
  const { id } = await engine.createDraft(P, T, EXAMPLE_CONTENT, agent);
  await engine.createVersion(P, T, id, contentWith('Second'), user);
  const remark = { section: 'problem', body: 'Which currency?', author: 'user' } as const;
  // Wrapped in functions so that each change starts only when its turn comes and its rejection is
  // awaited at once.
  for (const change of [
    () => engine.saveDraft(P, T, id, 1, contentWith('Old')),
    () => engine.setReview(P, T, id, 1),
    () => engine.addAnnotation(P, T, id, 1, remark),
  ])
    await expect(change()).rejects.toThrow(`Specification ${id} v1 was replaced by a newer one`);
  // Being in review gives version 2 no hold on its place: once version 3 exists, the approval is
  // refused.
  await engine.setReview(P, T, id, 2);
  await engine.createVersion(P, T, id, contentWith('Third'), user);
  await expect(engine.approve(P, T, id, 2)).rejects.toMatchObject({ code: 'immutable' });
  expect(engine.getActive(P, T)).toMatchObject({ version: 3, content: { problem: 'Third' } });
  await expect(files.read(P, T, 'spec.md')).resolves.toContain('"Third"');
});

test('context stays within the project, and only memories carry their text', async () => {
  const { chat, engine } = await start();
  await using _chat = chat;
  const { id } = await engine.createDraft(P, T, EXAMPLE_CONTENT, agent);
  const file: SpecContextReference = { id: 'a', type: 'project_file', label: 'Notes', path: 'notes.md', selectedAt: 1 };
  // Every case spoils the valid `file` in a single way. The path 'docs/../notes.md' is refused for
  // its '..' although it would end up inside the project.
  const cases: [context: SpecContextReference[], code: string][] = [
    [[file, file], 'duplicate_id'],
    [[{ ...file, path: 'docs/../notes.md' }], 'invalid_context_path'],
    [[{ ...file, path: 'C:\\notes.md' }], 'invalid_context_path'],
    [[{ ...file, content: 'x' }], 'invalid_transition'],
    [[{ ...file, type: 'memory', content: 'x', contentHash: 'short' }], 'invalid_transition'],
  ];
  for (const [context, code] of cases)
    await expect(engine.setContext(P, T, id, 1, context)).rejects.toMatchObject({ code });
  // The unspoiled reference is accepted, and the next version takes it over because no new context
  // is given.
  await engine.setContext(P, T, id, 1, [file]);
  await expect(engine.createVersion(P, T, id, EXAMPLE_CONTENT, user)).resolves.toMatchObject({ context: [file] });
});

test('a version whose Markdown cannot be written is whole all the same', async () => {
  const { chat, engine, files } = await start();
  await using _chat = chat;
  const { id } = await engine.createDraft(P, T, EXAMPLE_CONTENT, agent);
  // A plain file is put where the folder was, so every write below that path fails.
  const folder = dirname(await files.absolutePath(P, T, 'spec.md'));
  rmSync(folder, { recursive: true });
  mkdirSync(dirname(folder), { recursive: true });
  writeFileSync(folder, 'in the way');
  // Whoever approves one has more to do then.
  expect(await engine.createVersion(P, T, id, contentWith('Second'), user)).toEqual(engine.getActive(P, T));
  // With the obstacle gone, the next save must bring the Markdown back without any repair step.
  rmSync(folder);
  await engine.saveDraft(P, T, id, 2, contentWith('Third'));
  await expect(files.read(P, T, 'spec.md')).resolves.toContain('"Third"');
});
