/*
 * Runs the PRD engine on a test chat engine's database and storage. The first test takes one
 * document from the entry choice through a revision to its finalization, with refused calls in
 * between; the second covers the dependence on a finalized Brainstorm. Each step builds on the
 * state left by the one before, so their order matters.
 */
import { expect, test } from 'vitest';
import { PRD_SECTION_DEFINITIONS } from '../../../lib/types/planning/prd.ts';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { testBrainstorm } from '../brainstorm/test-brainstorm.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { PrdEngine } from './prd-engine.ts';

const provenance = { source: 'manual', actor: 'User' } as const;
/**
 * Sections come from the shared definitions, so the sample has one entry for each defined section
 * and passes the parser.
 */
const prd = (title: string) => ({
  title,
  summary: 'People plan together.',
  sections: PRD_SECTION_DEFINITIONS.map(({ id, title: heading }) => ({ id, title: heading, markdown: `About ${id}` })),
});

/**
 * Both engines get the same database and files, which is how the PRD engine sees what the
 * Brainstorm engine finalized.
 */
async function start() {
  const chat = await testEngine([]);
  await chat.createThread('t');
  const { storage, database } = chat.engine;
  const files = new FeatureFiles(storage, database);
  return { chat, files, engine: new PrdEngine(database, files), brainstorms: new BrainstormEngine(database, files) };
}

test('a document is revised, remarked on and finalized once', async () => {
  const { chat, engine, files } = await start();
  // Disposes of the test engine when the test ends, also after a failed expectation.
  await using _chat = chat;
  expect(engine.ensureWorkflow(P, 't')).toMatchObject({ stage: 'choice_pending' });
  expect(() => engine.beginDrafting(P, 't')).toThrow('PRD workflow is not awaiting Brainstorm');
  // The content is valid here; the stage alone causes the refusal.
  await expect(engine.createDraft(P, 't', prd('Lists'), provenance)).rejects.toThrow('not ready for a new draft');
  engine.chooseEntry(P, 't', 'start_prd');
  expect(() => engine.chooseEntry(P, 't', 'brainstorm_first')).toThrow('PRD entry choice is already resolved');

  const { id } = await engine.createDraft(P, 't', prd('Lists'), provenance);
  const remark = { section: 'goals', body: 'Also offline', author: 'User' } as const;
  const remarked = await engine.addAnnotation(P, 't', id, 1, remark);
  // Parsing fails before anything is written, so the active document still equals the remarked
  // one.
  await expect(engine.createVersion(P, 't', id, { title: 'Half' }, provenance)).rejects.toThrow('must be an array');
  expect(engine.getActive(P, 't')).toEqual(remarked);
  const resolved = await engine.resolveAnnotation(P, 't', id, 1, remarked.annotations[0]?.id ?? '');
  expect(resolved.annotations).toMatchObject([{ status: 'resolved' }]);

  await engine.createVersion(P, 't', id, prd('Shared lists'), provenance);
  // The new version is the active one now, so v1 takes no more remarks.
  await expect(engine.addAnnotation(P, 't', id, 1, remark)).rejects.toThrow('Only the active PRD draft is mutable');
  // `prd.md` carries the newest content, beside the files of the single versions.
  await expect(files.read(P, 't', 'prd.md')).resolves.toMatch(/^# Shared lists\n/);
  const finalized = await engine.finalize(P, 't', id, 2);
  expect(engine.getWorkflowState(P, 't')).toMatchObject({ stage: 'finalized', finalizedPrdVersion: 2 });
  // Finalizing again returns the stored document instead of an error.
  await expect(engine.finalize(P, 't', id, 2)).resolves.toEqual(finalized);

  // Without its thread's row a document can no longer be reached, and reads give null or an empty
  // list.
  chat.engine.database.run('DELETE FROM threads');
  expect([engine.getActive(P, 't'), engine.listVersions(P, 't', id)]).toEqual([null, []]);
});

test('a document that waits for a Brainstorm begins once that is finalized', async () => {
  const { chat, engine, brainstorms } = await start();
  await using _chat = chat;
  engine.chooseEntry(P, 't', 'brainstorm_first');
  expect(() => engine.beginDrafting(P, 't')).toThrow('Finalize Brainstorm before starting the PRD');
  brainstorms.chooseEntry(P, 't', 'brainstorm');
  const { id } = await brainstorms.createDraft({
    projectId: P,
    threadId: 't',
    content: testBrainstorm('Lists'),
    provenance,
  });
  await brainstorms.finalize(P, 't', id, 1);
  expect(engine.beginDrafting(P, 't')).toMatchObject({ stage: 'drafting', entryChoice: 'brainstorm_first' });
  await chat.createThread('later');
  // Moves the finalized Brainstorm to a thread without a PRD workflow, so ensureWorkflow skips the
  // choice and starts with the draft.
  chat.engine.database.run("UPDATE brainstorm_workflow SET thread_id = 'later'");
  expect(engine.ensureWorkflow(P, 'later')).toMatchObject({ stage: 'drafting', entryChoice: 'start_prd' });
  // A known thread under the wrong project throws, unlike a deleted one.
  expect(() => engine.getWorkflowState('other', 't')).toThrow('does not belong to the requested project');
});
