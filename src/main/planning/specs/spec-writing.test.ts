/*
 * Runs the writing of specifications against a real chat engine whose agent is a scripted driver.
 * Each test lines up scripts with driver.play, sends a prompt, waits for a thread status and then
 * looks at the stored versions, the lifecycle gate and the prompts the driver got. Scripts are
 * used up in the order they were played, so a turn that nobody expected would take the script of a
 * later one. The tests cover talk and writing, rejected replies, hand-ins during a turn, stops,
 * deleted threads and restarts.
 */
import { expect, test, vi } from 'vitest';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import type { ThreadStatus } from '../../../lib/types/thread.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT as P, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { testBrainstorm } from '../brainstorm/test-brainstorm.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { handIn } from '../documents/test-hand-in.ts';
import { EngineeringArtifacts } from '../lifecycle/engineering-artifacts.ts';
import { followStages } from '../lifecycle/follow-stages.ts';
import { SpecEngine } from './spec-engine.ts';
import { startSpecs } from './start-specs.ts';
import { resumePendingWork } from '../../chat/chat-engine/workflows/pending-workflows.ts';
import { disposeEngine } from '../../chat/chat-engine/lifecycle/engine-teardown.ts';
import { tearDownThread } from '../../chat/chat-engine/threads/thread-teardown.ts';

const T = 'thread';
const SETTINGS = { harnessId: 'pi' };
const document = JSON.stringify(EXAMPLE_CONTENT);
/**
 * Takes the place of the PRD and Assignment services: getActive answers null, so whoever asks
 * finds neither document. The cast lets it pass as both types, but a call to a method other than
 * getActive would throw.
 */
const none = { getActive: () => null } as never;
/** Other tests may keep the machine busy. */
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

/**
 * Returns the chat itself besides its parts because the tests bind it with "await using", which
 * disposes of the engine even when an assertion fails.
 */
async function start() {
  const driver = new ScriptedDriver();
  const chat = await testEngine([driver]);
  const { engine: host, events } = chat;
  await chat.createThread(T);
  const files = new FeatureFiles(host.storage, host.database);
  const specs = new SpecEngine(host.database, files);
  const brainstorms = new BrainstormEngine(host.database, files);
  const unit = startSpecs(host, { files, specs, prds: none, brainstorms, assignments: none });
  // With this stage selected, the thread's turns count as ones that specify. askedByAgents cancels
  // it again to test the opposite case.
  host.engineeringLifecycle.select(P, T, { stages: ['spec'] });
  const thread = () => host.threadManager.getThread(P, T);
  const reaches = (status: ThreadStatus) => soon(async () => expect((await thread())?.status).toBe(status));
  // Reads the thread anew for each prompt, so that settings changed by an earlier step of the test
  // go along with the next words.
  const say = async (text: string) => host.sendPrompt(P, T, (await thread())?.settings ?? {}, text);
  /** Talks it over, and wants it written then. */
  const request = async (text: string) => {
    // The talk has to be over before the writing is asked for, hence the wait for 'completed'. The
    // writing itself is not awaited, as the tests follow it by the thread's status. The empty
    // catch keeps a writing that fails on purpose from surfacing as an unhandled rejection, which
    // would fail the run.
    await say(text);
    await reaches('completed');
    unit.ensureInitialSpec(P, T).catch(() => {});
  };
  return { chat, host, events, driver, files, specs, brainstorms, unit, thread, reaches, say, request };
}

// Three scripts make up one request: the talk, a first attempt that is rejected, and the repair
// that succeeds. The test follows what each of them is told and what the thread shows meanwhile.
test('a request ends in a specification, which the thread shows being written', async () => {
  const { chat, host, events, driver, files, specs, unit, thread, reaches, request } = await start();
  await using _chat = chat;
  driver.play(
    answer('The exporter leaves the currency out.'),
    (turn) => {
      turn.tool('Read', { file_path: '/p/src/export.ts', path: 'src/export.ts' })('code');
      // A serialized object that lacks its end, and so its closing brace, cannot be parsed. That
      // makes this attempt 1, rejected, and the next script attempt 2.
      answer(document.slice(0, -30))(turn);
    },
    answer(`Here it is:\n${document}`),
  );
  await request('Exports need a currency');
  await reaches('spec');

  expect(specs.getActive(P, T)).toMatchObject({ version: 1, status: 'draft', content: EXAMPLE_CONTENT });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'spec_approval' });
  // The rejected reply is kept as a file whose name holds the attempt and the format. The repair
  // prompt below points to that same path instead of leaving the agent to start over.
  await expect(files.read(P, T, 'err-spec/attempt-1-json.json')).resolves.toContain('"generationVersion": 1');
  const [talk, first, repair] = driver.prompts;
  expect(talk?.systemPrompt).toContain('tdl:engineering-spec');
  // The writing prompt has to carry both sides of the talk, the user's request and what the agent
  // found out, since the document is to rest on both.
  expect(first?.text).toContain('Request:\nExports need a currency');
  expect(first?.text).toContain('The exporter leaves the currency out.');
  expect(repair?.text).toContain('err-spec/attempt-1-json.json');
  const own = (await thread())?.sessionId;
  expect(events).toContainEqual(expect.objectContaining({ type: 'spec.ready', sessionId: own, version: 1 }));
  // Looks only at status events under the thread's own session id, since that is where the
  // progress of the writing has to show up. Events without an activity label yield an empty list,
  // which flatMap drops.
  const labels = events.flatMap((event) =>
    event.type === 'session.status' && event.sessionId === own ? (event.status.activity?.label ?? []) : [],
  );
  expect(labels).toContain('Inspecting export.ts');
  // The last label belongs to the attempt that succeeded: the first was cut short, the second was
  // whole, so it reads 2 of 3.
  expect(labels.at(-1)).toBe('Formulating specification · attempt 2/3');
  expect(events.filter(({ type }) => type === 'spec.trace')).not.toHaveLength(0);

  // What the model got wrong is told to it in advance from then on, also for other threads of the project.
  await chat.createThread('other');
  host.engineeringLifecycle.select(P, 'other', { stages: ['spec'] });
  // This thread's only writing attempt is a good one, so the hint found in its prompt cannot stem
  // from a mistake of its own. It comes from the rejection in the first thread.
  driver.play(answer('Fine.'), answer(document));
  await host.sendPrompt(P, 'other', { harnessId: 'pi' }, 'Another');
  await unit.ensureInitialSpec(P, 'other');
  expect(driver.prompts.at(-1)?.text).toContain('Fill in every required field');
});

test('a document in the talk becomes the next version, and other words change nothing', async () => {
  const { chat, driver, host, specs, reaches, say } = await start();
  await using _chat = chat;
  driver.play(answer(document));
  await say('Exports need a currency');
  await reaches('spec');
  // The talk's answer was already a complete document, so it is taken over as version 1 and no
  // separate writing turn is started.
  expect(driver.prompts).toHaveLength(1);
  const messages = await host.threadManager.loadMessages(P, T);
  expect(JSON.stringify(messages.at(-1)?.parts)).toContain('Version 1 of the specification is ready for review.');

  // Braces in an answer do not make it a submission. This one holds a JSON object that is no
  // specification, and version 1 stays the active one without a repair being asked for.
  driver.play(answer('It uses {"currency": "EUR"} today.'));
  await say('What does it use?');
  await reaches('spec');
  expect(specs.getActive(P, T)).toMatchObject({ version: 1 });

  // The first of these is valid JSON but has no phases, so it counts as a submission with a
  // mistake and leads to a repair prompt. The second mends it.
  driver.play(answer(JSON.stringify({ ...EXAMPLE_CONTENT, phases: [] })), answer(document));
  await specs.addDecisionComment(P, T, specs.getActive(P, T)?.id ?? '', 1, 'review', 'Too long');
  await say('Change it');
  await reaches('spec');
  // Two turns have run by now: the talk, second to last, whose system prompt holds the review
  // note, and the repair, last, which names the missing part.
  expect(driver.prompts.at(-2)?.systemPrompt).toContain('Review notes:\n- Too long');
  expect(driver.prompts.at(-1)?.text).toContain('The specification is missing its phases');
  expect(specs.getActive(P, T)).toMatchObject({ version: 2, provenance: { parentVersion: 1 } });
});

test('a document that was handed in waits for its user also when the turn breaks off', async () => {
  const { chat, host, driver, specs, reaches, say } = await start();
  await using _chat = chat;
  const submit = handIn(host);
  // This script plays the turn by hand rather than with answer, because it has to hand in
  // documents and change the draft while the turn is still running.
  driver.play(async (turn) => {
    turn.accept();
    await submit(EXAMPLE_CONTENT);
    // The user writes in it while the agent waits for an answer.
    const { id = '' } = specs.getActive(P, T) ?? {};
    await specs.saveDraft(P, T, id, 1, { ...EXAMPLE_CONTENT, problem: 'Mine' }, 1);
    // The user has changed the draft since the agent's last submission, so the next one is
    // refused, with the user's wording in the error for the agent to take in. Submitting once more
    // after that goes through.
    await expect(submit(EXAMPLE_CONTENT)).rejects.toThrow('"problem":"Mine"');
    await submit(EXAMPLE_CONTENT);
    await host.abort(P, T);
  });
  await say('Exports need a currency');
  await reaches('interrupted');
  const spec = specs.getActive(P, T);
  // The accepted second submission became version 2, and the user's text is still to be found in
  // version 1. The gate is set although the turn ended as interrupted.
  expect(spec).toMatchObject({ version: 2, content: EXAMPLE_CONTENT });
  expect(specs.getVersion(P, T, spec?.id ?? '', 1)).toMatchObject({ content: { problem: 'Mine' } });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'spec_approval' });
});

test('a draft from before its stage waits for its user also when the talk changes nothing', async () => {
  const { chat, host, driver, specs, reaches, say } = await start();
  await using _chat = chat;
  // The draft exists before the thread's first prompt, and the answer below holds no document. So
  // the status 'spec' can only come from this draft.
  const { id } = await specs.createDraft(P, T, EXAMPLE_CONTENT, { source: 'markdown_import', actor: 'user' });
  driver.play(answer('Which currencies do you mean?'));
  await say('Revise it');
  await reaches('spec');
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'spec_approval' });
  // Resolving is the check here: if the version could not be put into review any more, the
  // rejection would fail the test.
  await specs.setReview(P, T, id, 1);
});

test('words that wait while a document is written are read once it is there', async () => {
  const { chat, driver, host, specs, reaches, request } = await start();
  await using _chat = chat;
  driver.play(
    answer('The exporter leaves the currency out.'),
    async (turn) => {
      // The user's words come in while the writing turn is running, just before it delivers. They
      // must neither get lost nor end up as part of the document's turn.
      await host.steerPrompt(P, T, 'Also for Switzerland');
      answer(document)(turn);
    },
    answer('Francs are in it.'),
  );
  await request('Exports need a currency');
  // Waits for the prompt and not for a status, as the prompt is what proves that the words were
  // passed on after the document.
  await soon(() => expect(driver.prompts.at(-1)?.text).toContain('Also for Switzerland'));
  // The reply to those words is plain talk, so there is still only the one version.
  expect(specs.getActive(P, T)).toMatchObject({ version: 1 });
  await reaches('spec');
  expect(JSON.stringify(await host.threadManager.loadMessages(P, T))).toContain('Francs are in it.');
});

// Follows the agreed Brainstorm down the line: into the talk, into the writing, and then into the
// turn that builds from the approved specification.
test('a specification rests on the Brainstorm before it, with what its user still said of that', async () => {
  const { chat, host, driver, specs, brainstorms, unit, thread, reaches, request } = await start();
  await using _chat = chat;
  brainstorms.chooseEntry(P, T, 'brainstorm');
  const { id } = await brainstorms.createDraft({
    projectId: P,
    threadId: T,
    content: testBrainstorm('Currencies'),
    provenance: { source: 'agent', actor: 'Sr. Engineer' },
  });
  // Annotation and closing note are two separate ways in which a user can speak about a finished
  // Brainstorm. Both are checked for below, next to the path of the document itself.
  await brainstorms.addAnnotation(P, T, id, 1, { section: 'goals', body: 'Francs too', author: 'user' });
  await brainstorms.finalize(P, T, id, 1, 'Begin with exports');
  driver.play(answer('The exporter leaves the currency out.'), answer(document));
  await request('Exports need a currency');
  await reaches('spec');
  const [talk, writing] = driver.prompts;
  // The talk hears of it in its system prompt and the writing turn in its text, so both places are
  // checked for the same three things.
  for (const heard of [talk?.systemPrompt, writing?.text]) {
    expect(heard).toMatch(/Brainstorm document: .+-v1-brainstorm\.md/);
    expect(heard).toContain('goals: Francs too');
    expect(heard).toContain('finalize: Begin with exports');
  }
  const spec = specs.getActive(P, T);
  expect(spec).toMatchObject({ provenance: { brainstormId: id, brainstormVersion: 1 } });

  // The same goes for whoever builds it.
  await specs.addAnnotation(P, T, spec?.id ?? '', 1, { section: 'problem', body: 'Old files too', author: 'user' });
  // Review comes before approval, and the implementing turn below speaks of the approved version.
  // The annotation added above is still open at that point, which is why it has to follow the
  // document's path in that prompt.
  await specs.setReview(P, T, spec?.id ?? '', 1);
  await specs.approve(P, T, spec?.id ?? '', 1);
  driver.play(answer('Built.'));
  await host.sendPrompt(P, T, { harnessId: 'pi' }, 'Implement it', { specAction: 'implement' });
  expect(driver.prompts.at(-1)?.systemPrompt).toMatch(
    /The approved specification: .+-v1.*\.md\n\nOpen annotations:\n- problem: Old files too/,
  );

  // So does what was agreed on later.
  brainstorms.resetWorkflow(P, T);
  // Begins a second Brainstorm in the same thread. The specification names the first one as its
  // source, so its file cannot tell the implementer of this later agreement.
  brainstorms.chooseEntry(P, T, 'brainstorm');
  const later = await brainstorms.createDraft({
    projectId: P,
    threadId: T,
    content: testBrainstorm('Discounts'),
    provenance: { source: 'agent', actor: 'Sr. Engineer' },
  });
  await brainstorms.finalize(P, T, later.id, 1);
  // The prompt for building has to name the later Brainstorm itself, with its own id and version
  // 1.
  expect(await unit.implementationPrompt((await thread())!)).toContain(`${later.id}-v1-brainstorm.md`);
});

// The first start finds an open draft and only puts it up for review. The second finds an approved
// specification that is older than a finished Brainstorm, and has version 2 written.
test('a run that comes to a specification from before has it reviewed, or its next version written', async () => {
  const { chat, host, driver, specs, brainstorms, unit, reaches } = await start();
  await using _chat = chat;
  // Connects the lifecycle's stages with the unit that writes, so that running a stage reaches it.
  // start does not do this, and the other tests mostly call the unit themselves.
  followStages(host, {} as never, { spec: unit } as never);
  const { engineeringLifecycle: lifecycle } = host;
  const begin = async () => {
    lifecycle.start(P, T, 'spec');
    await lifecycle.stageWaits.run(P, T, 'spec');
  };
  const { id } = await specs.createDraft(P, T, EXAMPLE_CONTENT, { source: 'markdown_import', actor: 'user' });
  await begin();
  expect(lifecycle.get(P, T)).toMatchObject({ humanGate: 'spec_approval' });
  await specs.setReview(P, T, id, 1);
  // Approval takes two steps: this one marks the version, and the lifecycle's own approval then
  // passes the gate that the thread was waiting at.
  await specs.approve(P, T, id, 1);
  lifecycle.approve(P, T, 'spec_approval');
  // No agent has been asked for anything up to here. That is also why prompts[0] further down is
  // the prompt that writes version 2.
  expect(driver.prompts).toEqual([]);

  brainstorms.chooseEntry(P, T, 'brainstorm');
  const content = testBrainstorm('Discounts');
  const provenance = { source: 'agent', actor: 'Sr. Engineer' } as const;
  const later = await brainstorms.createDraft({ projectId: P, threadId: T, content, provenance });
  await brainstorms.finalize(P, T, later.id, 1);
  lifecycle.select(P, T, { stages: ['spec'] });
  driver.play(answer(document));
  await begin();
  // The id stays the same while the version goes from 1 to 2: the document is carried on, not
  // replaced by a new one.
  await soon(() => expect(specs.getActive(P, T)).toMatchObject({ id, version: 2, status: 'draft' }));
  expect(driver.prompts[0]?.text).toContain(`${later.id}-v1-brainstorm.md`);
  await reaches('spec');
});

/** Without stages, an agent's own turn can ask for the specification. */
function askedByAgents({ host, files, specs, brainstorms, unit }: Awaited<ReturnType<typeof start>>) {
  const services = { files, specs, brainstorms, prds: none };
  const artifacts = new EngineeringArtifacts(host, services as never, { spec: unit } as never);
  // Adds a further kind of document turn behind the one that startSpecs has registered, so the
  // engine asks both about a turn.
  host.state.documentTurnKinds.push(artifacts);
  // Undoes the stage that start selected. Otherwise the turn would be one that specifies anyway,
  // and the agent's asking would make no difference.
  host.engineeringLifecycle.cancel(P, T);
  // Wraps a script: the turn is accepted, the specification is asked for, and only then does the
  // given script decide how the turn ends. So one helper covers turns that finish, fail and are
  // stopped after the same request.
  return (instructions: string, then: TurnScript): TurnScript =>
    async (turn) => {
      turn.accept();
      const context = { projectId: P, threadId: T, sessionId: turn.sessionId };
      await artifacts.create('spec', { instructions }, context as never);
      await then(turn);
    };
}

test('an agent that is asked for a specification again has its next version written, unless its turn is stopped', async () => {
  const started = await start();
  const { chat, host, driver, specs, reaches, say } = started;
  await using _chat = chat;
  const ask = askedByAgents(started);
  const breakOff: TurnScript = (turn) => {
    turn.fail('The agent broke off');
    turn.idle();
  };
  // Both turns ask for the specification and end without an answer. The first breaks off by
  // itself, the second is aborted through the host as a user would do it, and the statuses
  // 'failed' and 'interrupted' tell them apart.
  driver.play(
    ask('All of it', breakOff),
    ask('Only the totals', () => host.abort(P, T)),
  );
  await say('Specify the export');
  await reaches('failed');
  await say('Only its totals');
  await reaches('interrupted');
  // The next start would write it otherwise.
  const request = `projects/${P}/threads/${T}/initial-spec.json`;
  await soon(async () => expect(await host.storage.read(request)).toBeNull());
  // Nor is the next turn one that specifies.
  expect(host.engineeringLifecycle.isActive(P, T)).toBe(false);

  // What the user chose meanwhile, and ended with the turn, does not come back.
  host.engineeringLifecycle.cancel(P, T);
  // Here a stage is selected and cancelled again within the turn, with the agent's request in
  // between. Restoring the stage that was there at the time of the request would bring back what
  // has been cancelled.
  driver.play(async (turn) => {
    host.engineeringLifecycle.select(P, T, { stages: ['prd'] });
    await ask('Only the totals', () => {
      host.engineeringLifecycle.cancel(P, T);
      return host.abort(P, T);
    })(turn);
  });
  await say('Specify the import');
  await reaches('interrupted');
  expect(host.engineeringLifecycle.isActive(P, T)).toBe(false);

  const { id } = await specs.createDraft(P, T, EXAMPLE_CONTENT, { source: 'agent', actor: 'Sr. Engineer' });
  // Now a draft exists, so asking puts it up for review, which shows as a gate. The stop then has
  // to take that back, hence the two waits one after the other.
  driver.play(ask('Only the totals', () => host.abort(P, T)));
  await say('Mend the import');
  await soon(() => expect(host.engineeringLifecycle.get(P, T)?.humanGate).toBe('spec_approval'));
  // Nor is a draft from before that the agent only pointed to.
  await soon(() => expect(host.engineeringLifecycle.isActive(P, T)).toBe(false));
  // With version 1 approved, the next request cannot be met by the open draft any more and leads
  // to version 2.
  await specs.setReview(P, T, id, 1);
  await specs.approve(P, T, id, 1);
  host.engineeringLifecycle.cancel(P, T);
  await host.threadManager.updateSettings(P, T, { harnessId: 'pi', permissionLevel: 'full_access' });
  driver.play(
    ask('Also discounts', async (turn) => {
      // The level changes after the request was made but before the writing begins. The writing
      // turn must run with auto_review, not with the full_access that held at the time of asking.
      await host.threadManager.updateSettings(P, T, { harnessId: 'pi', permissionLevel: 'auto_review' });
      answer('It is being written.')(turn);
    }),
    answer(document),
  );
  await say('Specify the next feature');
  await soon(() => expect(specs.getActive(P, T)).toMatchObject({ id, version: 2, status: 'draft' }));
  expect(driver.prompts.at(-1)?.text).toContain('Also discounts');
  // What the user has chosen by then holds.
  expect(driver.prompts.at(-1)?.settings).toMatchObject({ permissionLevel: 'auto_review' });
  await reaches('spec');
  // Waits until the work that follows the end of a turn is done, so that none of it runs on while
  // the engine is being torn down.
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
});

test('the agent may ask in any words, and writes nothing unasked', async () => {
  const { chat, driver, specs, reaches, say, request } = await start();
  await using _chat = chat;
  driver.play(answer('Tell me which currencies it needs.'));
  await say('Exports need a currency');
  await reaches('completed');
  // The answer was a question back to the user, and a single prompt shows that no writing was
  // started because of it.
  expect(driver.prompts).toHaveLength(1);
  driver.play(answer('EUR it is.'), answer(document));
  await request('The first');
  await reaches('spec');
  expect(specs.getActive(P, T)).toMatchObject({ version: 1 });
});

test('what fails, or is stopped, is written when it is asked for again', async () => {
  const { chat, host, driver, unit, thread, reaches, request } = await start();
  await using _chat = chat;
  // One script for the talk and three for the writing, which uses up the three attempts that the
  // progress label counts. None of the replies holds JSON, so the third ends in failure.
  driver.play(answer('Talk.'), answer('No.'), answer('No.'), answer('No.'));
  await request('Exports need a currency');
  await reaches('failed');
  expect(await thread()).toMatchObject({ lastError: expect.stringContaining('The spec agent returned invalid JSON') });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ humanGate: 'terminal_failure' });

  // A script that does nothing: the turn neither answers nor ends, and stays open until something
  // else stops it.
  const hangs = vi.fn<() => void>();
  driver.play(hangs);
  // The expectation is set up before the abort, so the rejection has a handler at the moment it
  // comes. It is awaited only after the abort.
  const stopped = expect(unit.ensureInitialSpec(P, T)).rejects.toThrow('stopped by the user');
  await soon(() => expect(hangs).toHaveBeenCalled());
  await host.abort(P, T);
  await stopped;
  expect((await thread())?.status).toBe('interrupted');

  // By whoever is chosen then.
  await host.threadManager.updateSettings(P, T, { harnessId: 'pi', modelId: 'another' });
  // The writer takes the settings as they are now and records the model in the provenance. The
  // failure and the stop before it have left no version behind, so this is version 1.
  driver.play(answer(document));
  await expect(unit.ensureInitialSpec(P, T)).resolves.toMatchObject({
    version: 1,
    provenance: { modelId: 'another' },
  });
  expect((await thread())?.status).toBe('spec');
});

test('nobody writes on for a deleted thread, and the end of the app is no failure', async () => {
  const { chat, host, driver, unit, request } = await start();
  await using _chat = chat;
  const hangs = vi.fn<() => void>();
  driver.play(answer('Talk.'), hangs);
  await request('Exports need a currency');
  await soon(() => expect(hangs).toHaveBeenCalled());
  await tearDownThread(host, { projectId: P, id: T });
  // Tearing down the thread has to end the driver's hanging turn as well, not just forget about
  // it.
  expect(driver.busySessions.size).toBe(0);

  await chat.createThread('other');
  host.engineeringLifecycle.select(P, 'other', { stages: ['spec'] });
  driver.play(answer('Talk.'), hangs);
  await host.sendPrompt(P, 'other', { harnessId: 'pi' }, 'Another');
  await soon(async () => expect((await host.threadManager.getThread(P, 'other'))?.status).toBe('completed'));
  // Spelled out by hand, since the request helper is bound to the first thread.
  unit.ensureInitialSpec(P, 'other').catch(() => {});
  // The same mock also hung in the first thread, so the second call is the one of this thread.
  await soon(() => expect(hangs).toHaveBeenCalledTimes(2));
  await disposeEngine(host);
  // The stored request outlives the engine and still says 'generating', which lets a later start
  // know what it has to go on with.
  await expect(host.storage.read(`projects/${P}/threads/other/initial-spec.json`)).resolves.toMatchObject({
    state: 'generating',
  });
});

test.each(['its agent', 'a run'])('the end of the app is no failure of a specification that %s wants', async (by) => {
  const started = await start();
  const { chat, host, driver, unit, thread, reaches, say } = started;
  await using _chat = chat;
  const hangs = vi.fn<() => void>();
  const isAgent = by === 'its agent';
  const talk = answer('It is being written.');
  // The first script differs by case: an agent that asks for the specification in its own turn, or
  // plain talk after which a run begins the stage. The writing turn hangs in both.
  driver.play(isAgent ? askedByAgents(started)('All of it', talk) : talk, hangs);
  await say('Specify the export');
  if (!isAgent) {
    await reaches('completed');
    followStages(host, {} as never, { spec: unit } as never);
    // Not awaited, because the stage does not come to an end while the writing hangs.
    void host.engineeringLifecycle.stageWaits.run(P, T, 'spec');
  }
  await soon(() => expect(hangs).toHaveBeenCalled());
  // The two ways log at different levels, 'dev' for the agent's request and 'error' for the run.
  // The spy has to be in place before the engine is disposed of, or the message would be missed.
  const told = vi.spyOn(host.log, isAgent ? 'dev' : 'error');
  await disposeEngine(host);
  const failure = expect.stringMatching(/was not written|could not begin/);
  await soon(() => expect(told).toHaveBeenCalledWith(failure, expect.anything()));
  // The next start goes on with it.
  expect(await thread()).toMatchObject({ status: 'planning' });
  expect(host.engineeringLifecycle.get(P, T)).toMatchObject({ activeStage: 'spec' });
  // A gate would ask the user to decide something, but the writing was only cut short. The stage
  // remains active without one.
  expect(host.engineeringLifecycle.get(P, T)).not.toHaveProperty('humanGate');
});

test('a specification that the end of the app cut short is written after the next start, but not for ever', async () => {
  const { chat, host, driver, specs, reaches, thread } = await start();
  await using _chat = chat;
  const asked = { projectId: P, threadId: T, sessionId: '', source: 'Exports need a currency', settings: SETTINGS };
  // Puts in the stored request directly, as if an app that ended early had left it behind.
  await host.units['spec-lifecycle']?.queuePendingInitialSpec(asked);
  // Seven lost turns are more than a restart still puts up with, so the thread fails and the
  // driver gets no prompt.
  await host.threadManager.noteTries(P, T, { lostTurns: 7 });
  await resumePendingWork(host);
  expect([(await thread())?.status, driver.prompts]).toEqual(['failed', []]);

  // Called without counts, this clears the tries, and the same request is then written on the next
  // start.
  await host.threadManager.noteTries(P, T);
  await host.units['spec-lifecycle']?.queuePendingInitialSpec(asked);
  driver.play(answer(document));
  await resumePendingWork(host);
  await reaches('spec');
  expect(specs.getActive(P, T)).toMatchObject({ version: 1 });
  // A second start finds nothing left to do: the number of prompts stays at one.
  await resumePendingWork(host);
  expect(driver.prompts).toHaveLength(1);
});
