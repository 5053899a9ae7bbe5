/*
 * Runs the Brainstorm engine against a real test database and feature files, without an agent. The
 * first test follows one document through choice, draft, edits, revision and finalization, so its
 * steps depend on the state that earlier ones left. The second checks that a draft whose files
 * can't be written leaves no trace in the database.
 */
import { expect, test } from 'vitest';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { BrainstormEngine } from './brainstorm-engine.ts';
import { testBrainstorm } from './test-brainstorm.ts';

const T = 'thread';
const provenance = { source: 'agent', actor: 'Sr. Engineer' } as const;
/**
 * The spaces around the body are there to show that it is trimmed when stored.
 */
const remark = { section: 'goals', body: ' Also offline ', author: 'User' } as const;

async function start() {
  const chat = await testEngine([]);
  await chat.createThread(T);
  const files = new FeatureFiles(chat.engine.storage, chat.engine.database);
  const engine = new BrainstormEngine(chat.engine.database, files);
  return { chat, engine, files, database: chat.engine.database };
}

test('a Brainstorm is revised, remarked on and finalized once', async () => {
  const { chat, engine, files, database } = await start();
  await using _chat = chat;
  // Even the refused call leaves a workflow row behind, with its choice still pending; the choice
  // below is made on that row.
  await expect(engine.createDraft({ projectId: P, threadId: T, content: {}, provenance })).rejects.toThrow(
    'A brainstorm draft requires the brainstorm entry choice',
  );
  engine.chooseEntry(P, T, 'brainstorm');
  expect(() => engine.chooseEntry(P, T, 'spec')).toThrow('Brainstorm entry choice is already brainstorm');
  // Repeating the same choice is no error and returns the workflow as it is.
  expect(engine.chooseEntry(P, T, 'brainstorm')).toMatchObject({ stage: 'drafting' });

  const first = await engine.createDraft({ projectId: P, threadId: T, content: testBrainstorm('Lists'), provenance });
  const { id } = first;
  // Saves into version 1 itself: the title changes, while generatedContent keeps what the agent
  // wrote.
  await engine.saveDraft(P, T, id, 1, testBrainstorm('Shared lists'));
  const remarked = await engine.addAnnotation(P, T, id, 1, remark);
  expect(remarked).toMatchObject({
    content: { title: 'Shared lists' },
    generatedContent: { title: 'Lists' },
    editedAt: expect.any(Number),
    annotations: [{ section: 'goals', body: 'Also offline', status: 'open' }],
  });
  await expect(engine.addAnnotation(P, T, id, 1, { ...remark, section: 'additional_info' })).rejects.toThrow(
    'Section additional_info is absent',
  );
  // A blank comment returns the stored document, so nothing is written and the result equals the
  // previous one.
  expect(await engine.addDecisionComment(P, T, id, 1, 'review', '  ')).toEqual(remarked);
  await expect(engine.getFinalizedViaWorker(P, T)).resolves.toBeNull();

  const revision = { projectId: P, threadId: T, brainstormId: id, content: testBrainstorm('Plans'), provenance };
  // Version 1 is the active one, so a revision that claims to build on version 2 is refused.
  await expect(engine.createVersion({ ...revision, baseVersion: 2 })).rejects.toThrow(
    'Brainstorm v2 is no longer active',
  );
  const second = await engine.createVersion({ ...revision, baseVersion: 1 });
  expect(second).toMatchObject({ id, version: 2, annotations: [], provenance: { parentVersion: 1 } });
  // The remark stays with the version it was made on, and the new draft begins without remarks.
  expect(engine.listVersions(P, T, id).map(({ status, annotations }) => [status, annotations.length])).toEqual([
    ['superseded', 1],
    ['draft', 0],
  ]);
  // The plain file follows the newest version, while the file of version 1 keeps the user's last
  // edit of it.
  await expect(files.read(P, T, 'brainstorm.md')).resolves.toMatch(/^# Plans\n/);
  await expect(files.read(P, T, `versions/${id}-v1-brainstorm.md`)).resolves.toMatch(/^# Shared lists\n/);
  await expect(engine.saveDraft(P, T, id, 1, testBrainstorm('Late'))).rejects.toMatchObject({ code: 'immutable' });

  const finalized = await engine.finalize(P, T, id, 2, ' Go ');
  expect(finalized).toMatchObject({ status: 'finalized', decisionComments: [{ action: 'finalize', body: 'Go' }] });
  await expect(engine.getFinalizedViaWorker(P, T)).resolves.toEqual(finalized);
  await expect(engine.addAnnotation(P, T, id, 2, remark)).rejects.toMatchObject({ code: 'immutable' });
  // Puts the workflow row back to drafting while the document stays finalized, to see that a
  // repeated call repairs the row and returns the same document.
  database.run("UPDATE brainstorm_workflow SET stage = 'drafting', finalized_brainstorm_version = NULL");
  await expect(engine.finalize(P, T, id, 2)).resolves.toEqual(finalized);
  expect(engine.getWorkflowState(P, T)).toMatchObject({
    stage: 'finalized',
    finalizedBrainstormVersion: 2,
    finalizedInputHash: finalized.finalizedInputHash,
  });
  // With the row deleted, finalizing the document again must not bring the abandoned attempt back.
  engine.resetWorkflow(P, T);
  await engine.finalize(P, T, id, 2);
  expect(engine.getWorkflowState(P, T)).toBeNull();
});

test('a project without a folder keeps nothing of a refused draft', async () => {
  const { chat, engine, database } = await start();
  await using _chat = chat;
  engine.chooseEntry(P, T, 'brainstorm');
  // A project of this source has no local folder, so writing the document's files fails.
  database.run("UPDATE projects SET source = 'ssh'");
  const draft = { projectId: P, threadId: T, content: testBrainstorm('Lists'), provenance };
  await expect(engine.createDraft(draft)).rejects.toThrow('has no local filesystem root');
  database.run("UPDATE projects SET source = 'local'");
  // Succeeds as version 1 only because the refusal was undone in full: an active document left in
  // the workflow would make this call fail with "already exists".
  await expect(engine.createDraft(draft)).resolves.toMatchObject({ version: 1 });
});
