/*
 * Runs a thread through the drafting of product requirements against a scripted agent, from the
 * interview to the finalized document. Each test builds a fresh engine with start(), queues
 * replies with play, and then sends a prompt or calls the unit, whose turns use up those replies.
 * A reply therefore has to be queued before the prompt that consumes it. Outcomes are read back
 * from the thread's status, the PRD engine's active document and the human gate of the lifecycle.
 */
import { expect, test, vi } from 'vitest';
import { PRD_SECTION_DEFINITIONS } from '../../../lib/types/planning/prd.ts';
import { answer, ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { handIn } from '../documents/test-hand-in.ts';
import { PrdEngine } from './prd-engine.ts';
import { startPrd } from './start-prd.ts';

const T = 'thread';
/** Also on a busy machine. */
const soon = <Answer>(check: () => Answer | Promise<Answer>) => vi.waitFor(check, 20_000);
/**
 * Gives one entry for each defined section, so that the document passes validation. Tests that
 * want a refusal hand in an object with nothing but a title.
 */
const prd = (title: string) => ({
  title,
  summary: 'People plan together.',
  sections: PRD_SECTION_DEFINITIONS.map(({ id, title: heading }) => ({ id, title: heading, markdown: `About ${id}` })),
});

async function start() {
  const driver = new ScriptedDriver();
  const chat = await testEngine([driver]);
  const { engine: host } = chat;
  await chat.createThread(T);
  const files = new FeatureFiles(host.storage, host.database);
  const prds = new PrdEngine(host.database, files);
  const unit = startPrd(host, { prds, files, brainstorms: new BrainstormEngine(host.database, files) });
  // With the PRD stage selected and started by hand, the thread is already in that stage when the
  // first prompt arrives.
  host.engineeringLifecycle.select(P, T, { stages: ['prd'] });
  host.engineeringLifecycle.start(P, T);
  const thread = () => host.threadManager.getThread(P, T);
  // Returns once the thread has left 'executing', so a test can check the outcome of the turn
  // right after it. The settings are read anew for each prompt.
  const say = async (text: string) => {
    await host.sendPrompt(P, T, (await thread())?.settings ?? {}, text);
    await soon(async () => expect((await thread())?.status).not.toBe('executing'));
  };
  return { chat, host, driver, prds, unit, thread, say };
}

test('the talk of the PRD stage goes on until a document comes of it, and later ones revise that', async () => {
  const { chat, host, driver, prds, unit, thread, say } = await start();
  await using _chat = chat;
  // A reply in plain prose is part of the interview: the turn ends as 'completed' and no document
  // comes of it.
  driver.play(answer('Who is it for?'));
  await unit.choosePrdEntry(P, T, 'start_prd');
  await soon(async () => expect((await thread())?.status).toBe('completed'));
  expect(driver.prompts[0]?.systemPrompt).toContain('product requirements document');
  expect(prds.getActive(P, T)).toBeNull();

  // A reply that is a whole document in JSON counts as handed in, without any tool call.
  driver.play(answer(JSON.stringify(prd('Lists'))));
  await say('For families.');
  expect((await thread())?.status).toBe('spec');
  expect(prds.getActive(P, T)).toMatchObject({ version: 1, provenance: { actor: 'Sr. Engineer', harnessId: 'pi' } });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'prd_finalization' });
  const messages = await host.threadManager.loadMessages(P, T);
  expect(JSON.stringify(messages.at(-1)?.parts)).toContain('Lists: product requirements v1 are ready for review.');

  // A refused submission does not use up the turn: the half document throws, and the complete one
  // after it in the same turn becomes version 2.
  driver.play(async (turn) => {
    await expect(unit.submitPrd(turn.sessionId, { title: 'Half' })).rejects.toThrow('PRD sections must be an array');
    await unit.submitPrd(turn.sessionId, prd('Shared lists'));
    answer('Changed.')(turn);
  });
  await say('Call it shared lists.');
  expect(prds.getActive(P, T)).toMatchObject({ version: 2, content: { title: 'Shared lists' } });
  expect(chat.events).toContainEqual(expect.objectContaining({ type: 'prd.ready', version: 2 }));

  // JSON quoted within a sentence is talk, even where it has a title as a document would. Such a
  // reply must not fail the turn.
  for (const quoted of ['{"port": 8080}', '{"title": "Milk"}']) {
    driver.play(answer(`Today it reads ${quoted}. Shall that stay?`));
    await say('What does it read?');
    expect(await thread()).not.toMatchObject({ status: 'failed' });
  }

  // The same kind of object as the whole reply is taken for an attempt at the document. It has no
  // sections array, so the thread fails with the validator's message.
  driver.play(answer('{"title":"Half"}'));
  await say('And shorter.');
  expect(await thread()).toMatchObject({ status: 'failed', lastError: expect.stringContaining('must be an array') });
  // Finalizing ends the drafting: the complete document in the next reply neither makes a version
  // 3 nor reopens version 2.
  await prds.finalize(P, T, prds.getActive(P, T)?.id ?? '', 2);
  driver.play(answer(JSON.stringify(prd('Too late'))));
  await say('One more?');
  expect(prds.getActive(P, T)).toMatchObject({ version: 2, status: 'finalized' });
});

test('a document that was handed in stays when the turn breaks off', async () => {
  const { chat, host, driver, prds, say } = await start();
  await using _chat = chat;
  prds.chooseEntry(P, T, 'start_prd');
  const submit = handIn(host);
  driver.play(async (turn) => {
    turn.accept();
    await submit(prd('Lists'));
    // The abort comes from within the turn, after the submission and before any closing reply.
    // Version 1 and the gate must therefore follow from what was handed in alone.
    await host.abort(P, T);
  });
  await say('For families.');
  expect(prds.getActive(P, T)).toMatchObject({ version: 1 });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'prd_finalization' });
});

test('what the user notes while the agent waits for an answer is told to it before the next version', async () => {
  const { chat, host, driver, prds, say } = await start();
  await using _chat = chat;
  prds.chooseEntry(P, T, 'start_prd');
  const submit = handIn(host);
  // Two replies are queued at once: the first answers the first prompt with version 1, the
  // function plays the second turn.
  driver.play(answer(JSON.stringify(prd('Lists'))), async (turn) => {
    turn.accept();
    const { id = '' } = prds.getActive(P, T) ?? {};
    const note = { section: PRD_SECTION_DEFINITIONS[0].id, body: 'Also for teams', author: 'user' };
    // The note is added to version 1 while the second turn is already running, so the prompt of
    // that turn cannot have contained it.
    await prds.addAnnotation(P, T, id, 1, note);
    // The refusal is what carries the note to the agent. The same document passes the second time,
    // because the agent has been told by then.
    await expect(submit(prd('Shared lists'))).rejects.toThrow('Also for teams');
    await submit(prd('Shared lists'));
    answer('Changed.')(turn);
  });
  await say('For families.');
  await say('Call it shared lists.');
  expect(prds.getActive(P, T)).toMatchObject({ version: 2, content: { title: 'Shared lists' } });
});

test('a document is written in a session of its own, and mended there', async () => {
  const { chat, driver, prds, unit, thread } = await start();
  await using _chat = chat;
  prds.chooseEntry(P, T, 'start_prd');
  // The first reply holds no document, which leads to a second prompt that names the failed
  // validation. The second reply shows that a document inside a fenced JSON block is accepted.
  driver.play(answer('I would rather talk.'), answer(`\`\`\`json\n${JSON.stringify(prd('Lists'))}\n\`\`\``));
  // Not awaited here, so that the next call meets a document still being written and is turned
  // away.
  const written = unit.generatePrd(P, T, 'For families.');
  await expect(unit.generatePrd(P, T, 'For everybody.')).rejects.toThrow('already writing');
  await expect(written).resolves.toMatchObject({ version: 1 });
  expect(driver.prompts.map(({ text }) => text)).toEqual([
    expect.stringContaining('For families.'),
    expect.stringContaining('The previous PRD output failed deterministic validation.'),
  ]);
  expect((await thread())?.status).toBe('spec');
});

test('a document that the end of the app cut short is told of, and written after the next start', async () => {
  const { chat, host, driver, prds, unit, thread } = await start();
  await using _chat = chat;
  prds.chooseEntry(P, T, 'start_prd');
  // Stands for the state that a stopped app leaves behind: the thread says 'planning', yet nothing
  // in this process is working on it.
  await host.threadManager.setStatus(P, T, 'planning');
  await unit.recoverInterruptedPrds();
  expect(await thread()).toMatchObject({ status: 'failed', lastError: expect.stringContaining('The app ended') });
  expect(host.engineeringLifecycle.get(P, T)?.humanGate).toBe('terminal_failure');
  // As after the start, where the user lets work go on.
  host.engineeringLifecycle.stageWaits.add((...ids) => unit.generatePrd(ids[0], ids[1]));
  driver.play(answer(JSON.stringify(prd('Lists'))));
  // Returns before the document is written, hence the two waits that follow.
  unit.resumeInterruptedPrds();
  await soon(() => expect(prds.getActive(P, T)).toMatchObject({ version: 1 }));
  await soon(async () => expect((await thread())?.status).toBe('spec'));
  // A thread that got its document is no longer interrupted, so a further recovery leaves its
  // status alone.
  await unit.recoverInterruptedPrds();
  expect((await thread())?.status).toBe('spec');
});
