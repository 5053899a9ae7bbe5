/*
 * Plays whole Brainstorm rounds against a scripted agent and a real chat engine: an interview
 * saves notes, asks for the document, and the user's answer decides whether a report turn follows.
 * Scripts are queued with driver.play and used up in order, one for each prompt the agent gets, so
 * the queue in a test also states how many turns are expected. Reports run in the background, so
 * the tests wait for events or a status before they look at the result. Within a test, later
 * rounds build on the documents and files of the earlier ones.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { brainstormDocumentQuestion, CREATE_DOCUMENT_ANSWER } from '../../../lib/planning/brainstorm-question.ts';
import { answer, ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import type { TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { PrdEngine } from '../prd/prd-engine.ts';
import { startPrd } from '../prd/start-prd.ts';
import { BrainstormEngine } from './brainstorm-engine.ts';
import { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { startBrainstorm } from './start-brainstorm.ts';
import { testBrainstorm } from './test-brainstorm.ts';

const T = 'thread';
/** Also on a busy machine. */
const soon = <Answer>(check: () => Answer | Promise<Answer>) => vi.waitFor(check, 20_000);
/**
 * A recorded prototype without its id and fidelity, which the last test adds for the look it
 * needs.
 */
const SKETCH = {
  title: 'Lists',
  entryFile: 'index.html',
  artifactPath: '.tdl/specs/lists/prototypes/L1',
  previewPath: 'tdl/lists-l1/',
  contentHash: 'a'.repeat(64),
  createdAt: 1,
};
/**
 * The sentence ahead of the JSON shows that a document is also found in an answer that holds more
 * than that.
 */
const written = (title: string) => answer(`Here it is:\n${JSON.stringify(testBrainstorm(title))}`);

/**
 * Builds the engine with the Brainstorm and PRD units as the app would, but with previews that
 * merely note their slug and folder in a map.
 */
async function start({ interactivePermissions = true } = {}) {
  const driver = new ScriptedDriver({ capabilities: { interactivePermissions } });
  const chat = await testEngine([driver]);
  const { engine: host, events } = chat;
  await chat.createThread(T);
  const files = new FeatureFiles(host.storage, host.database);
  const brainstorms = new BrainstormEngine(host.database, files);
  const prds = new PrdEngine(host.database, files);
  const previews = new Map<string, string>();
  const planning = {
    files,
    brainstorms,
    prds,
    prototypePreviews: { register: (slug: string, folder: string) => void previews.set(slug, folder) },
  };
  const brainstorm = await startBrainstorm(host, planning, startPrd(host, planning));
  const status = async () => (await host.threadManager.getThread(P, T))?.status;
  // Waits for the version by number, because the list of events keeps those of earlier rounds.
  const ready = (version: number) =>
    soon(() => expect(events).toContainEqual(expect.objectContaining({ type: 'brainstorm.ready', version })));
  /** An interview turn that saves notes and asks for its document. */
  const interview =
    (version: number, notes: string): TurnScript =>
    async (turn) => {
      turn.accept();
      // Units are typed more widely than needed here; the check narrows this one to the class that
      // can save notes.
      const review = host.units['brainstorm-review'];
      if (review instanceof ChatEngineBrainstormReview)
        await review.saveBrainstormAlignmentNotes(P, T, turn.sessionId, notes);
      // Made from the prompt's message id, so an answer to an earlier round's card can't be taken
      // for an answer to this one.
      const requestId = `approve-${turn.prompt.userMessageId}`;
      const questions = [
        { prompt: brainstormDocumentQuestion(version), options: [CREATE_DOCUMENT_ANSWER, 'Continue discussion'] },
      ];
      driver.emit({ type: 'question.asked', sessionId: turn.sessionId, requestId, questions });
      // Holds the turn open until the user's answer has reached the agent, as a real agent waits
      // for its question. Ending it sooner would leave the card without a turn.
      await soon(() => expect(driver.replies.some((reply) => reply.requestId === requestId)).toBe(true));
      turn.complete(turn.say('Understood.'));
      turn.idle();
    };
  const reply = async (text: string) => {
    // The card appears some time after the prompt was sent, so the answer has to wait for it.
    const card = await soon(async () => {
      const [asked] = await host.units['questions-ask'].listQuestions(P, T);
      if (!asked) throw new Error('Nothing was asked yet.');
      return asked;
    });
    // One list for each question on the card, here a single question with a single answer.
    await host.units['questions-ask'].answerQuestion(P, T, card.requestId, [[text]]);
  };
  return { chat, host, driver, events, brainstorm, brainstorms, files, previews, status, ready, interview, reply };
}

test('an approved interview becomes the next version, once and only by the user', async () => {
  const app = await start();
  await using _chat = app.chat;
  const { driver, host, brainstorm, brainstorms, files, events, status, ready, interview, reply } = app;
  const unlabelled = testBrainstorm('Lists');
  // Without confidence labels in the sections the document still parses, but its research counts
  // as incomplete.
  unlabelled.sections = unlabelled.sections.map((section) => ({ ...section, markdown: 'No labels here' }));
  // Three turns: the interview, a report that is refused for its missing labels, and the repaired
  // report.
  driver.play(interview(1, 'Offline first.'), answer(JSON.stringify(unlabelled)), written('Shared lists'));

  await expect(brainstorm.chooseBrainstormEntry(P, T, 'brainstorm')).resolves.toBeNull();
  expect(driver.prompts[0]?.systemPrompt).toContain('Alignment round for Brainstorm v1');
  await reply('Yes, create the document.');
  await ready(1);
  expect(await status()).toBe('spec');
  expect(brainstorms.getActive(P, T)).toMatchObject({ version: 1, content: { title: 'Shared lists' } });
  // Skips the interview's own prompt. The two that follow are the first request for the report and
  // the request to mend it.
  const [, first, repair] = driver.prompts;
  expect(first?.text).toContain('Current alignment notes:\nOffline first.');
  // The repair names what is lacking and the file where the refused answer was kept, so the agent
  // can start from its own text.
  expect(repair?.text).toContain('Brainstorm research is incomplete: evidence confidence labels');
  expect(repair?.text).toContain('err-brainstorm/attempt-1-json.json');
  await expect(files.read(P, T, 'err-brainstorm/attempt-1-json.json')).resolves.toContain('No labels here');

  // The messages of the report's turns carry ids with this prefix, which sets them apart from the
  // interview.
  const shown = (await host.threadManager.loadMessages(P, T)).filter(({ id }) => id.startsWith('brainstorm-research-'));
  expect(shown).toHaveLength(2);
  expect(JSON.stringify(shown)).toContain('The Brainstorm session report is ready.');
  // The document's JSON must not leak into the trace that the user watches.
  expect(JSON.stringify(events.filter(({ type }) => type === 'brainstorm.trace'))).not.toContain('sections');

  driver.play(interview(2, 'Also on phones.'));
  const { settings = {} } = (await host.threadManager.getThread(P, T)) ?? {};
  await host.sendPrompt(P, T, settings, 'What about phones?');
  // Declining ends the turn as an ordinary one: the notes for version 2 are saved, no report
  // begins, and version 1 stays active.
  await reply('Continue discussion');
  await soon(async () => expect(await status()).toBe('completed'));
  expect(brainstorms.getActive(P, T)).toMatchObject({ version: 1 });

  // A sketch that the agent wrote becomes part of the document, and one that it forgot is asked for.
  const folder = join(host.storage.root, '.tdl/specs', files.place(P, T).slug, 'prototypes');
  // Both folders exist but lack an index.html, so neither counts as a prototype yet. L3 stays that
  // way throughout this round.
  await Promise.all(['L1', 'L3'].map((id) => mkdir(join(folder, id), { recursive: true })));
  // The bullet and bold marks around the request are skipped when it is read, which gives one LoFi
  // prototype, L1. The first report forgets the file and the second writes it before answering.
  driver.play(interview(2, 'Also on phones.\n\n- **Prototypes:** 1 LoFi'), written('Lists'), async (turn) => {
    await writeFile(join(folder, 'L1/index.html'), '<h1>Lists</h1>');
    return written('Lists everywhere')(turn);
  });
  await host.sendPrompt(P, T, settings, 'Now it is clear.');
  await reply(CREATE_DOCUMENT_ANSWER);
  await ready(2);
  // The agent declared no title for L1, so it is named after its fidelity and id.
  expect(brainstorms.getActive(P, T)).toMatchObject({
    content: { title: 'Lists everywhere', prototypes: [{ id: 'L1', fidelity: 'lofi', title: 'LoFi L1' }] },
  });
  const [research, mend] = driver.prompts.slice(-2);
  expect(research?.text).toContain('prototypes/L1/index.html (a LoFi sketch)');
  // The missing file is named by path in the repair, so the agent knows what to write.
  expect(mend?.text).toMatch(/diagnostic: Not written yet: \S+\/L1\/index\.html\n/);
  expect(app.previews.size).toBe(1);

  // One that can't be recorded costs neither the document nor the others.
  await mkdir(join(host.storage.root, 'tdl', `${files.place(P, T).slug}-l3`), { recursive: true });
  // With its entry file L3 is now picked up from the folder, although this round never asked for
  // it. Its preview folder is already taken, so recording it fails.
  await writeFile(join(folder, 'L3/index.html'), '<h1>Phones</h1>');
  const { id = '' } = brainstorms.getActive(P, T) ?? {};
  // The user had begun to write there before, and saves it now.
  const saved =
    (summary: string): TurnScript =>
    async (turn) => {
      await brainstorms.saveDraft(P, T, id, 2, { ...testBrainstorm('Lists'), summary });
      return written('Lists on watches')(turn);
    };
  // One interview and three reports. The user's save during the first two reports makes each of
  // them out of date, so the agent is asked again with the saved text. After the third no further
  // attempt is made.
  driver.play(interview(3, 'Also on watches.'), saved('Mine'), saved('Mine, too'), saved('Late'));
  await host.sendPrompt(P, T, settings, 'And watches?');
  await reply(CREATE_DOCUMENT_ANSWER);
  await ready(3);
  // Counted from the end: for index 0 this is the last prompt but one, which carries the first
  // save, and for index 1 the last, which carries the second.
  for (const [index, summary] of ['Mine', 'Mine, too'].entries())
    expect(driver.prompts.at(index - 2)?.text).toContain(`"summary":"${summary}"`);
  // The third save, `Late`, came too late to be worked in. Version 3 is published all the same,
  // and the user is told what it lacks.
  expect(events).toContainEqual(
    expect.objectContaining({ message: expect.stringContaining('version 2 at the last moment is not in version 3') }),
  );
  // L1 was recorded again from its folder, and only L3 is left out.
  expect(brainstorms.getActive(P, T)?.content.prototypes).toMatchObject([{ id: 'L1' }]);
  const told = expect.stringMatching(/^The Brainstorm has no prototype L3\. Prototype preview path already exists/);
  expect(events).toContainEqual(expect.objectContaining({ message: told }));
});

test('an agent that asks for the document without notes is sent to save them, and nobody else is asked', async () => {
  const app = await start();
  await using _chat = app.chat;
  const { driver, host, brainstorm, brainstorms, status, interview, reply, ready } = app;
  const questions = [{ prompt: brainstormDocumentQuestion(1), options: [CREATE_DOCUMENT_ANSWER] }];
  // This interview asks for the document at once and saves no notes, so there is nothing an
  // approval could be bound to.
  driver.play(async (turn) => {
    turn.accept();
    driver.emit({ type: 'question.asked', sessionId: turn.sessionId, requestId: 'early', questions });
    await soon(() => expect(driver.replies).toHaveLength(1));
    turn.complete(turn.say('I forgot my notes.'));
    turn.idle();
  });
  await brainstorm.chooseBrainstormEntry(P, T, 'brainstorm');
  // The agent's question is answered by the app itself, with the advice to save notes first.
  await soon(() => expect(JSON.stringify(driver.replies)).toContain('Save the alignment notes'));
  // No card may reach the user for a request that could not be granted.
  await expect(host.units['questions-ask'].listQuestions(P, T)).resolves.toEqual([]);

  driver.play(interview(1, 'Offline first.'), written('Lists'));
  const { settings = {} } = (await host.threadManager.getThread(P, T)) ?? {};
  await host.sendPrompt(P, T, settings, 'Go on.');
  await reply(CREATE_DOCUMENT_ANSWER);
  await ready(1);

  // Neither the notes nor the user's word count for another Brainstorm.
  await brainstorms.finalize(P, T, brainstorms.getActive(P, T)?.id ?? '', 1);
  // Drops the workflow but not the documents, so the choice that follows opens a second Brainstorm
  // in the same thread.
  brainstorms.resetWorkflow(P, T);
  brainstorms.chooseEntry(P, T, 'brainstorm');
  driver.play(answer('Who needs it?'));
  await host.sendPrompt(P, T, settings, 'Now something else.');
  await soon(async () => expect(await status()).toBe('completed'));
  // The notes of the first Brainstorm still lie in their file; the new one counts its rounds apart
  // from it and finds none.
  expect(driver.prompts.at(-1)?.systemPrompt).toContain('No notes have been saved for this round yet.');
  expect(brainstorms.getActive(P, T)).toBeNull();
});

test('a stopped report leaves the thread interrupted, and one that fails says why', async () => {
  const app = await start();
  await using _chat = app.chat;
  const { driver, host, brainstorm, brainstorms, status, ready, interview, reply } = app;
  // The second script accepts the report's prompt and never completes, which leaves a running turn
  // to stop.
  driver.play(interview(1, 'Offline first.'), (turn) => turn.accept());
  await brainstorm.chooseBrainstormEntry(P, T, 'brainstorm');
  await reply(CREATE_DOCUMENT_ANSWER);
  // The interview and the report. Stopping before the second prompt has arrived would test another
  // case, which comes next.
  await soon(() => expect(driver.prompts).toHaveLength(2));
  await host.abort(P, T);
  await soon(async () => expect(await status()).toBe('interrupted'));

  // Nor does one begin whose session opens only after the stop.
  driver.play(interview(1, 'Offline first.'));
  await brainstorm.beginBrainstorm(P, T);
  // Replaces just the next opening of a session, which is the report's. It stops the thread first
  // and then opens the session for real: the inner call finds the replacement used up and reaches
  // the driver's own method.
  vi.spyOn(driver, 'createSession').mockImplementationOnce(async () => {
    await host.abort(P, T);
    return driver.createSession();
  });
  await reply(CREATE_DOCUMENT_ANSWER);
  await soon(async () => expect(await status()).toBe('interrupted'));
  // Two interviews and the first report. A fourth prompt would mean that the second report began
  // in spite of the stop.
  expect(driver.prompts).toHaveLength(3);

  // Notes alone are no word for a document.
  driver.play(interview(1, 'Offline only.'), (turn) => turn.fail('The model is gone'));
  await brainstorm.beginBrainstorm(P, T);
  await reply(CREATE_DOCUMENT_ANSWER);
  await soon(async () =>
    expect(await host.threadManager.getThread(P, T)).toMatchObject({
      status: 'failed',
      lastError: 'The model is gone',
    }),
  );

  // Tried again, it asks nobody a second time.
  driver.play(written('Lists'));
  await brainstorm.beginBrainstorm(P, T);
  expect(brainstorms.getActive(P, T)).toMatchObject({ version: 1, content: { title: 'Lists' } });

  // Nor for the next version, also where the app ended in the middle of it, and the agent only goes on.
  driver.play(interview(2, 'Also on phones.'), (turn) => turn.fail('The model is gone'));
  const { settings = {} } = (await host.threadManager.getThread(P, T)) ?? {};
  await host.sendPrompt(P, T, settings, 'What about phones?');
  await reply(CREATE_DOCUMENT_ANSWER);
  await soon(async () => expect(await status()).toBe('failed'));
  // Sets the status that a report leaves when the app ends in the middle of it, so that recovery
  // has something to find.
  await host.threadManager.setStatus(P, T, 'planning');
  await brainstorm.recoverInterruptedBrainstormEntries();
  // Recovery marks the thread as failed and starts nothing by itself; the next prompt takes the
  // approval up again.
  expect(await status()).toBe('failed');
  // The agent's turn saves nothing and asks nothing. The report still follows it, because version
  // 2 is approved and not yet written.
  driver.play(answer('I go on.'), written('Lists on phones'));
  await host.sendInternalPrompt(P, T, settings, 'Go on');
  await ready(2);
  expect(brainstorms.getActive(P, T)).toMatchObject({ version: 2, content: { title: 'Lists on phones' } });
  // There is nothing to write: what is there waits for the user.
  const prompts = driver.prompts.length;
  await brainstorm.beginBrainstorm(P, T);
  // Without an open approval for version 3 no prompt goes out, and the thread returns to showing
  // its finished document.
  expect([await status(), driver.prompts.length]).toEqual(['spec', prompts]);
});

test('an agent that may write nothing leaves the prototypes out, and a run goes on from its Brainstorm by itself', async () => {
  const app = await start({ interactivePermissions: false });
  await using _chat = app.chat;
  const { driver, host, brainstorm, brainstorms, events, ready, interview, reply } = app;
  const { engineeringLifecycle: lifecycle } = host;
  // A run of two stages, which lets the end of the test check that finalizing leads straight on to
  // the assignment.
  lifecycle.select(P, T, { stages: ['brainstorm', 'assignment'] });
  const { settings = {} } = (await host.threadManager.getThread(P, T)) ?? {};
  // Each round asks for as many prototypes as its version number. Both are written without any,
  // since this agent can't ask for permission to write files.
  for (const version of [1, 2]) {
    driver.play(interview(version, `Prototypes: ${version} LoFi`), written('Lists'));
    await host.sendPrompt(P, T, settings, 'Let us think.');
    await reply(CREATE_DOCUMENT_ANSWER);
    await ready(version);
  }
  // The key is absent, not an empty list.
  expect(brainstorms.getActive(P, T)?.content).not.toHaveProperty('prototypes');
  expect(events).toContainEqual(
    expect.objectContaining({ message: expect.stringMatching(/^The Brainstorm has no prototypes\./) }),
  );

  const document = brainstorms.getActive(P, T);
  if (!document) throw new Error('No Brainstorm was written');
  const { id, content } = document;
  const look = (fidelity: 'lofi' | 'hifi') => ({ ...SKETCH, id: fidelity === 'lofi' ? 'L1' : 'H1', fidelity });
  // A copy with a list of its own. The stored document stays without prototypes, and publishing is
  // tried with what the copy holds.
  const sketched = { ...document, content: { ...content, prototypes: [look('lofi')] } };
  await brainstorm.publishBrainstormReady(sketched);
  // With LoFi sketches alone, the run waits for the user to pick one.
  expect(lifecycle.get(P, T)?.humanGate).toBe('prototype_selection');
  // Adds a finished look to the copy's list, and the same document now waits to be finalized
  // instead.
  sketched.content.prototypes.push(look('hifi'));
  await brainstorm.publishBrainstormReady(sketched);
  expect(lifecycle.get(P, T)?.humanGate).toBe('brainstorm_finalization');

  const finalized = { status: 'finalized', version: 2 };
  // Finalizes twice, as two open windows might. The second call must return the same result rather
  // than fail.
  for (const _window of [1, 2])
    await expect(brainstorm.finalizeBrainstorm(P, T, id, 2)).resolves.toMatchObject(finalized);
  // The repeated call counts the stage once and doesn't push the run past the assignment.
  expect(lifecycle.get(P, T)).toMatchObject({ selection: 'assignment', completedStages: ['brainstorm'] });
});
