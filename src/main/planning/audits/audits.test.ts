/*
 * Plays whole audits on a ChatEngine whose harness is a ScriptedDriver. A test queues turn
 * scripts, prompts as the user would, and waits until status, audit state and stored reports are
 * as expected. Leads, workers and auditors draw their scripts from one queue, so the order in play
 * must be the order in which turns begin. The driver's prompts pile up over a whole test, which is
 * why the expected counts grow from step to step. testAudits builds the setting, and some tests
 * write to the database or the thread manager directly to reach a state without playing the way
 * there.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { EXAMPLE_AUDIT, EXAMPLE_FAILED_AUDIT } from '../../../lib/planning/test-audit.ts';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import type { AuditReportContent } from '../../../lib/types/planning/audit-report.ts';
import { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { PLAIN_OPTIONS, takeDrivers } from '../../chat/chat-engine/test-services.ts';
import { testTask } from '../assignments/test-assignments.ts';
import { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { testBrainstorm } from '../brainstorm/test-brainstorm.ts';
import { HERE, testCoordinator } from '../coordinator/test-coordinator.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { ownsDecisions } from '../lifecycle/achievement-decisions.ts';
import { EngineeringArtifacts } from '../lifecycle/engineering-artifacts.ts';
import { AuditEngine } from './audit-engine.ts';
import { AuditRequests } from './audit-requests.ts';
import { joinAudits } from './start-audits.ts';
import { sendContinuation } from '../../chat/chat-engine/turns/continuation-turn.ts';
import { resumePendingWork, resumePendingWorkflow } from '../../chat/chat-engine/workflows/pending-workflows.ts';

const SETTINGS = { harnessId: 'pi', providerId: 'local', modelId: 'm' };
/**
 * The check is repeated until it passes, for up to 20 seconds, so it may run many times.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

/** Runs the one check that the example claims to have run. */
const audit =
  (content: AuditReportContent): TurnScript =>
  (turn) => {
    // A script has to accept its prompt before it does anything else. Scripts that do nothing more
    // leave the turn open, which other tests use to stop or interrupt it.
    turn.accept();
    // The call goes into the auditor's transcript, where the app looks for proof of the test run
    // that the report claims. Without it, the evidence of the example would not count as complete.
    turn.tool('bash', { command: 'npm test' })('12 tests pass');
    answer(JSON.stringify(content))(turn);
  };

/**
 * Joins the audit services to the coordinator's setting. The returned object holds both, so a test
 * reaches threads, assignments, audits, review and loop from one place.
 */
async function testAudits(driver: ScriptedDriver) {
  const started = await testCoordinator(driver);
  const { host, assignments, assignmentRun, partners, specs, threads } = started;
  const { database, storage } = host;
  const files = new FeatureFiles(storage, database);
  const auditReports = new AuditEngine(database, files);
  const services = {
    assignments,
    assignmentRun,
    assignmentPartners: partners,
    auditReports,
    brainstorms: new BrainstormEngine(database, files),
    files,
    specs,
  };
  const audits = joinAudits(host, services);
  // The partners exist before the audits are joined, so their link is set afterwards. The restart
  // in a later test has to set it again for its new engine.
  partners.audits = audits.audit;
  return {
    ...started,
    auditReports,
    services,
    ...audits,
    // All versions of the active report in rising order, or an empty list before the first audit.
    // Audits of the same work add versions, so the length tells how many reports were stored.
    reports: () => {
      const active = auditReports.getActive(...HERE);
      return active ? auditReports.listVersions(...HERE, active.id) : [];
    },
    thread: async () => {
      const thread = await threads.getThread(...HERE);
      if (!thread) throw new Error('The thread is gone');
      return thread;
    },
    // Calls the disposer on the object it came from, so that its `this` is the original and not
    // the copy made by the spread.
    async [Symbol.asyncDispose]() {
      await started[Symbol.asyncDispose]();
    },
  };
}

test('an Achievement that an agent begins without a goal works toward what the user asked for', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const artifacts = new EngineeringArtifacts(app.host, app.services as never, {} as never);
  const begin = () => {
    const [projectId, threadId] = HERE;
    // The empty input names no goal, so create has to find one in the thread or refuse.
    return artifacts.create('achievement', {}, { projectId, threadId, sessionId: 's' } as never);
  };
  // Nobody has said anything in the thread yet, so there is no request to take the goal from.
  // After the prompt below, the same call succeeds.
  await expect(begin()).rejects.toThrow('Say in the instructions what has to be achieved');
  await app.host.sendPrompt(...HERE, SETTINGS, 'Build the export');
  await soon(async () => expect(await app.status()).toBe('completed'));
  await begin();
  const { title, achievementGoal } = await app.thread();
  expect(achievementGoal).toBe(`Thread: ${title}\n\nLatest request from the user:\nBuild the export`);
});

test('a document that an agent asked for is written also when its turn breaks off and goes on', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  // The stub writes no document. What counts here is how often writing is begun, not what comes of
  // it.
  const ensureInitialSpec = vi.fn(async () => undefined);
  const services = { ...app.services, prds: { getActive: () => null } };
  const artifacts = new EngineeringArtifacts(app.host, services as never, { spec: { ensureInitialSpec } } as never);
  app.host.state.documentTurnKinds.push(artifacts);
  const [projectId, threadId] = HERE;
  const create = (sessionId: string) => artifacts.create('spec', {}, { projectId, threadId, sessionId } as never);
  // Asks for the document in the middle of the turn and then breaks off, so the request must
  // outlive the turn that made it.
  const ask: TurnScript = async (turn) => {
    turn.accept();
    await create(turn.sessionId);
    turn.fail('The agent broke off');
    turn.idle();
  };
  driver.play(ask, answer('It is being written.'));
  await app.host.sendPrompt(...HERE, SETTINGS, 'Specify the export');
  await soon(async () => expect(await app.status()).toBe('failed'));
  // The continuation takes the second script, which asks for nothing. The one call expected below
  // can therefore only come from the request of the failed turn.
  await sendContinuation(app.host, await app.thread());
  await soon(() => expect(ensureInitialSpec).toHaveBeenCalledOnce());

  // One is written at a time, and a turn that implements something may ask as well.
  driver.play(async (turn) => {
    turn.accept();
    await create(turn.sessionId);
    // The second request comes while the first still waits for the end of its turn, so it is
    // refused instead of replacing it or being queued.
    await expect(create(turn.sessionId)).rejects.toThrow('This turn has asked for a document already');
    answer('It is being written.')(turn);
  });
  await app.threads.setStatus(...HERE, 'completed');
  await app.host.sendPrompt(...HERE, SETTINGS, 'Specify it again');
  await soon(() => expect(ensureInitialSpec).toHaveBeenCalledTimes(2));
  // The refusal holds for that turn only; once it is over, a request is accepted again.
  expect(await create('s')).toMatchObject({ artifact: 'spec' });

  // The talk may lead to the document before that.
  await app.threads.setStatus(...HERE, 'completed');
  driver.play(ask, answer('Here it is.'));
  await app.host.sendPrompt(...HERE, SETTINGS, 'Specify the import');
  await soon(async () => expect(await app.status()).toBe('failed'));
  // Stands in for a specification that came about in the talk, after the request and before the
  // next turn.
  await app.specs.createDraft(...HERE, EXAMPLE_CONTENT, { source: 'agent', actor: 'agent' });
  await app.host.sendPrompt(...HERE, SETTINGS, 'Why so long?');
  await soon(async () => expect(await app.status()).toBe('completed'));
  // Still two: the draft has already met the request of the failed turn, so the end of the next
  // turn begins no third document.
  expect(ensureInitialSpec).toHaveBeenCalledTimes(2);
});

test('a thread whose document cannot even be begun says so', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const ensureInitialSpec = () => Promise.reject(new Error('Send an initial engineering request'));
  const services = { ...app.services, prds: { getActive: () => null } };
  const artifacts = new EngineeringArtifacts(app.host, services as never, { spec: { ensureInitialSpec } } as never);
  app.host.state.documentTurnKinds.push(artifacts);
  const [projectId, threadId] = HERE;
  driver.play(async (turn) => {
    turn.accept();
    await artifacts.create('spec', {}, { projectId, threadId, sessionId: turn.sessionId } as never);
    answer('It is being written.')(turn);
  });
  await app.host.sendPrompt(...HERE, SETTINGS, 'Specify it');
  // The turn itself ends well, and the failure comes only when the document is begun afterwards.
  // It must still show on the thread, as nobody else waits for that promise.
  await soon(async () =>
    expect(await app.thread()).toMatchObject({ status: 'failed', lastError: expect.stringContaining('initial') }),
  );
});

test('work is also judged by what its user has said since they approved the specification', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  // Draft, review and approval have to follow in this order, each for version 1. What the user
  // says after the approval is then an addition to the contract.
  const { id } = await app.specs.createDraft(...HERE, EXAMPLE_CONTENT, { source: 'agent', actor: 'Sr. Engineer' });
  await app.specs.setReview(...HERE, id, 1);
  await app.specs.approve(...HERE, id, 1);
  driver.play(answer('Built.'), audit(EXAMPLE_AUDIT));
  await app.host.sendPrompt(...HERE, { ...SETTINGS, loopMode: true }, 'As a table instead');
  // The first prompt builds and the second goes to the auditor. The pattern [^]* also spans line
  // breaks, so the user's words must come as a list item somewhere after the sentence about the
  // contract.
  await soon(() => expect(driver.prompts[1]?.text).toMatch(/which is the contract: [^]*\n- As a table instead/));
  // Waits for the report as well, so that the setting is not taken down while the audit still
  // runs.
  await soon(() => expect(app.reports()).toHaveLength(1));
});

test('a Brainstorm that was finalized after the specification holds for its auditor, too', async () => {
  await using app = await testAudits(new ScriptedDriver());
  const { brainstorms } = app.services;
  const [projectId, threadId] = HERE;
  const provenance = { source: 'agent', actor: 'Sr. Engineer' } as const;
  const { id } = await app.specs.createDraft(...HERE, EXAMPLE_CONTENT, provenance);
  await app.specs.setReview(...HERE, id, 1);
  await app.specs.approve(...HERE, id, 1);
  // The Brainstorm is begun and finalized after the approval. That order is the point: where the
  // two differ, the later document has to win.
  brainstorms.chooseEntry(...HERE, 'brainstorm');
  const content = testBrainstorm('Discounts');
  const later = await brainstorms.createDraft({ projectId, threadId, content, provenance });
  await brainstorms.finalize(...HERE, later.id, 1);
  const requests = new AuditRequests(app.host, app.services);
  // Ties the plan to the approved version, as the prompt for an Assignment takes its specification
  // from there.
  const plan = { ...(await app.draft(testTask('a'))), specId: id, specVersion: 1 };
  const thread = await app.thread();
  // Both ways of asking an auditor are checked, since an implementation and an Assignment have
  // prompts of their own.
  for (const { text } of [await requests.implementation(thread), await requests.assignment(plan, thread)])
    expect(text).toContain(`holds where they differ: ${await brainstorms.markdownPath(...HERE, later.id, 1)}`);
});

test('a lead that hears of one report hears of all that came in with it, and of what the user told the workers', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { threads, assignments } = app;
  await threads.updateSettings(...HERE, SETTINGS);
  await app.draft(testTask('a'), testTask('b'));
  const { id } = await assignments.activate(...HERE);
  // Both tasks are reported before the lead is told of either, so the first notice already has two
  // reports to gather. The user's words to the two workers make up the first two prompts.
  for (const task of ['a', 'b']) {
    const { thread } = await assignments.tasks.assignTask(id, task, task);
    await app.host.sendPrompt(HERE[0], thread!.id, SETTINGS, `In euros, ${task}`);
    const report = { status: 'blocked' as const, summary: `No key for ${task}`, evidence: [], reportedAt: Date.now() };
    await assignments.tasks.reportTask(id, task, thread!.id, report, `${task} reports`);
  }
  // The lead's turn stays open, so a second notice would show up as a steer.
  driver.play((turn) => turn.accept());
  const plan = assignments.getActive(...HERE)!;
  await Promise.all(['a', 'b'].map((task) => app.audit.promptCoordinatorForAudit(plan, task)));
  expect(driver.prompts[2]?.text).toMatch(
    /reported the task “.*” as blocked, not as done\.[^]*Also waiting for you: “/,
  );
  for (const task of ['a', 'b'])
    for (const words of [`\n- On “Task ${task}”: In euros, ${task}`, `"No key for ${task}"`])
      expect(driver.prompts[2]?.text).toContain(words);
  // Two prompts to the workers and one to the lead make three. The second call adds neither a
  // prompt nor a steer, because its report went out with the first.
  expect([driver.prompts.length, driver.steers.length]).toEqual([3, 0]);
});

test('the lead is told where to look for the files of a worker that has a checkout of its own', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { threads, assignments } = app;
  await threads.updateSettings(...HERE, SETTINGS);
  await app.draft(testTask('a'), testTask('b'));
  const plan = await assignments.activate(...HERE);
  const hear = async (task: string, workingDirectory?: string) => {
    const { assignment, thread } = await assignments.tasks.assignTask(plan.id, task, task);
    const found = vi.spyOn(threads, 'getThread');
    // The two answers are used up in the order of the reads: first the lead, then the worker with
    // its other directory. If promptCoordinatorForAudit read the threads in another order, the
    // directory would land on the wrong one.
    if (workingDirectory && thread)
      found.mockResolvedValueOnce(await app.thread()).mockResolvedValueOnce({ ...thread, workingDirectory });
    driver.play((turn) => turn.accept());
    await app.audit.promptCoordinatorForAudit(assignment, task);
    // The lead's first turn is never ended, so the second notice may reach it as a steer and not
    // as a prompt. Steers come last in the list and win if there are any.
    return [...driver.prompts, ...driver.steers].at(-1)?.text;
  };
  expect(await hear('a')).not.toContain('another checkout');
  expect(await hear('b', '/trees/b')).toContain('another checkout than yours: /trees/b. Review them there.');
});

test('an Achievement is audited and reworked until an audit passes, and the eighth that does not is the last', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { host, threads, reports, thread } = app;
  const looping = { ...SETTINGS, loopMode: true };
  // One script for each turn of the loop: build, failed audit, rework, passed audit.
  driver.play(answer('Built.'), audit(EXAMPLE_FAILED_AUDIT), answer('Mended.'), audit(EXAMPLE_AUDIT));
  await host.sendPrompt(...HERE, looping, 'Build the export');
  // The loop turns loopMode off when it is done, which makes this the sign to wait for. The status
  // could already read completed between two turns.
  await soon(async () => expect((await thread()).settings?.loopMode).toBe(false));
  await soon(async () => expect(await app.status()).toBe('completed'));

  expect(reports()).toMatchObject([
    { version: 1, outcome: 'rework_required', evidenceValidation: 'complete' },
    { version: 2, outcome: 'passed' },
  ]);
  const { auditState, auditorThreadId = '' } = await thread();
  expect(auditState).toBeUndefined();
  expect(await threads.getThread(HERE[0], auditorThreadId)).toMatchObject({
    achievementRole: 'auditor',
    userInputLocked: true,
    settings: { permissionLevel: 'auto_review', loopMode: false },
  });
  const [, first, rework, second] = driver.prompts;
  expect(first?.systemPrompt).toContain('You are the audit agent');
  expect(first?.text).toContain('Build the export');
  expect(first?.structuredOutput).toBeDefined();
  expect(first?.allowedTools).not.toContain('write');
  expect(rework?.text).toMatch(/^Achievement audit 1 found required corrections\.[^]*-audit-v1\.md/);
  // The second audit goes on in the session of the first, so the auditor can check its earlier
  // findings.
  expect(second?.sessionId).toBe(first?.sessionId);
  const action = { label: 'Open', projectId: HERE[0], threadId: HERE[1] };
  const told = (type: string, message: string) =>
    expect(app.app.events).toContainEqual({ id: `achievement-${HERE[1]}`, type, message, action });
  told('info', 'Achievement completed after 2 audits.');

  await threads.updateSettings(...HERE, looping);
  // Seven audits count as done, so the next failed one is the eighth. It ends the loop without a
  // rework: building and auditing add two prompts to the four before, which makes six.
  await threads.setLoopIteration(...HERE, 7);
  driver.play(answer('Built more.'), audit(EXAMPLE_FAILED_AUDIT));
  await host.sendPrompt(...HERE, looping, 'Build more');
  await soon(async () => expect((await thread()).settings?.loopMode).toBe(false));
  const gaveUp = 'Achievement stopped after 8 audits without satisfying the goal.';
  await soon(() => told('error', gaveUp));
  expect(await thread()).toMatchObject({ status: 'failed', lastError: gaveUp });
  expect(driver.prompts).toHaveLength(6);

  const [finding] = EXAMPLE_FAILED_AUDIT.findings;
  // Only the title differs, which makes it another finding. The first rework is answered with
  // something new and the loop goes on; the second gets the same finding back without having
  // changed a file, and the loop stops at this run's third audit.
  const unmigrated = { ...EXAMPLE_FAILED_AUDIT, findings: [{ ...finding!, title: 'The migration was not run' }] };
  driver.play(answer('Built.'), audit(EXAMPLE_FAILED_AUDIT), answer('Installed it.'), audit(unmigrated));
  driver.play(answer('All is well.'), audit(unmigrated));
  await host.sendPrompt(...HERE, looping, 'Build even more');
  await soon(() => told('error', expect.stringContaining('the rework changed no file')));
  // Takes the six prompts of this run out of the list and checks their number at once. Six remain,
  // and the counts below start from there.
  expect(driver.prompts.splice(6)).toHaveLength(6);

  // The app has ended with each of its last audits.
  await threads.setStatus(...HERE, 'completed');
  await threads.updateSettings(...HERE, looping);
  await threads.updateThread(...HERE, { achievementGoal: 'Build the export' });
  await threads.setAuditState(...HERE, 'running');
  // With seven lost turns noted, resuming gives up and does not ask the auditor again, so the
  // number of prompts stays at six.
  await threads.noteTries(...HERE, { lostTurns: 7 });
  await resumePendingWork(host);
  await soon(async () => expect((await thread()).settings?.loopMode).toBe(false));
  told('error', expect.stringContaining('Achievement stopped: Reroruv stopped before'));
  expect(driver.prompts).toHaveLength(6);

  // The last script leaves the rework open so that it can be stopped. Build, audit and rework
  // bring the count from six to nine.
  driver.play(answer('Built.'), audit(EXAMPLE_FAILED_AUDIT), (turn) => turn.accept());
  await host.sendPrompt(...HERE, looping, 'Build the rest');
  await soon(() => expect(driver.prompts).toHaveLength(9));
  await host.abort(...HERE);
  const stopped = await thread();
  expect(stopped.auditState).toBe('reworking');
  // The next start of the app begins nothing that the user stopped.
  expect(await resumePendingWorkflow(host, stopped)).toBe(false);
  // Until the user tries it again.
  driver.play((turn) => turn.accept());
  // An explicit new try sends the tenth prompt and takes back the mark of the stop, which had held
  // off the resumption just before.
  await app.loop.begin(stopped);
  expect([driver.prompts.length, await threads.wasStoppedByUser(...HERE)]).toEqual([10, false]);
});

test('what the user says while an Achievement is audited is audited, too, and a stop holds until their next word', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { host, reports, thread } = app;
  const say = (text: string) => host.sendPrompt(...HERE, { ...SETTINGS, loopMode: true }, text);
  const isMet = () =>
    soon(async () => expect(await thread()).toMatchObject({ status: 'completed', settings: { loopMode: false } }));
  // Holds back the turn for the user's addition until the test has seen the first report. Without
  // this gate, the second one could already be there when the first is counted.
  const added = Promise.withResolvers<void>();
  // Runs something while the auditor's turn is open and answers only afterwards, so the user's
  // message is sure to fall into the audit.
  const whileAudited =
    (meanwhile: () => Promise<unknown>, content: AuditReportContent): TurnScript =>
    async (turn) => {
      turn.accept();
      await meanwhile();
      await audit(content)(turn);
    };
  // The third script belongs to the message sent during the audit. Although that audit passes, it
  // did not judge the addition, so a fourth turn has to audit again.
  driver.play(
    answer('Built.'),
    whileAudited(() => say('Also as a table'), EXAMPLE_AUDIT),
    async (turn) => {
      turn.accept();
      await added.promise;
      answer('Added.')(turn);
    },
    audit(EXAMPLE_AUDIT),
  );
  await say('Build the export');
  await soon(() => expect(reports()).toHaveLength(1));
  added.resolve();
  await soon(() => expect(reports()).toHaveLength(2));
  await isMet();

  // The user speaks to the lead and then stops it, while the auditor goes on to its report.
  const stopped = async () => {
    await say('In colour');
    await host.abort(...HERE);
  };
  driver.play(answer('Built.'), whileAudited(stopped, EXAMPLE_FAILED_AUDIT), (turn) => turn.accept());
  await say('Build more');
  await soon(() => expect(reports()).toHaveLength(3));
  // The failed report is stored but starts no rework, because the stop still holds. It waits until
  // the user speaks again.
  await soon(async () => expect((await thread()).auditState).toBe('report_ready'));
  driver.play(answer('In grey.'), answer('Mended.'), audit(EXAMPLE_AUDIT));
  await say('Rather in grey');
  await isMet();
  // The last four prompts show the order after the stop: the message that was stopped, the user's
  // next word, the rework of the waiting report, and its audit.
  expect(driver.prompts.slice(-4).map(({ text }) => text.slice(0, 20))).toEqual([
    'In colour',
    expect.stringContaining('grey'),
    expect.stringContaining('Achievement audit'),
    expect.stringContaining('[audit-run:'),
  ]);
});

test('an audited lead that works for its user meanwhile shows that', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const completed = { ...(await app.draft(testTask('sum'))), status: 'completed' };
  // Writes the completed state straight into the database, so that no worker has to play its task
  // and review first.
  app.host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(completed));
  // The first script is the auditor's turn, and the prompt within it makes the lead take the
  // second, which never ends. The lead is thus still at work when the report arrives.
  driver.play(
    async (turn) => {
      turn.accept();
      await app.host.sendPrompt(...HERE, SETTINGS, 'Where is it?');
      await audit(EXAMPLE_AUDIT)(turn);
    },
    (turn) => turn.accept(),
  );
  await app.audit.generateAssignmentAudit(...HERE, SETTINGS);
  // The audit sets its own state and leaves the status to the turn that runs. Otherwise the lead
  // would seem idle while it works for the user.
  expect(await app.thread()).toMatchObject({ status: 'executing', auditState: 'report_ready' });
});

test.each(['accepted', 'stopped', 'left unsigned'])(
  'an Achievement is no longer about an Assignment that was %s',
  async (end) => {
    const driver = new ScriptedDriver();
    await using app = await testAudits(driver);
    const { assignments, host, thread } = app;
    await app.draft(testTask('sum'));
    // The three cases differ only here: a draft that was never activated, an Assignment that was
    // activated and stopped, and one whose work and audit cycle are both completed.
    if (end !== 'left unsigned') await assignments.activate(...HERE);
    if (end === 'stopped') await assignments.stop(...HERE);
    if (end === 'accepted') {
      const accepted = { ...assignments.getActive(...HERE), status: 'completed', auditCycle: { status: 'completed' } };
      host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(accepted));
    }
    host.engineeringLifecycle.select(...HERE, { stages: ['achievement'] });
    host.engineeringLifecycle.start(...HERE, 'achievement');
    const looping = { ...SETTINGS, loopMode: true };
    await app.threads.updateSettings(...HERE, looping);
    // With the old Assignment out of the way, the Achievement decides for itself in all three
    // cases.
    expect(ownsDecisions(host, app.services, await thread())).toBe(true);

    driver.play(answer('Built.'), audit(EXAMPLE_AUDIT));
    await host.sendPrompt(...HERE, looping, 'Build the export');
    await soon(() => expect(app.reports()).toMatchObject([{ outcome: 'passed' }]));
    await soon(async () =>
      expect(await thread()).toMatchObject({ status: 'completed', settings: { loopMode: false } }),
    );

    // The user takes the acceptance back, has the work audited again, and sends that report back.
    const [report] = app.reports();
    await app.threads.setAuditState(...HERE, 'report_ready', report);
    await app.review.returnAchievementAuditToOffer(...HERE);
    driver.play(audit(EXAMPLE_AUDIT), answer('Mended.'), audit(EXAMPLE_AUDIT));
    await app.audit.generateAudit(...HERE, { settings: SETTINGS });
    // The id is that of the first report, with version 2 from the audit just run: versions share
    // one id. The feedback leads to a rework and a third report.
    await app.review.submitAchievementAuditFeedback(...HERE, report?.id, 2, 'Keep the line');
    await soon(() => expect(app.reports()).toHaveLength(3));
    // An Assignment is still stored for this thread, so a report could wrongly be tied to it. None
    // of the three may be.
    expect(app.reports().some(({ assignmentId }) => assignmentId)).toBe(false);
  },
);

test('an Assignment is audited again when its Achievement is tried again, and after it was accepted', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { assignments, threads, thread } = app;
  await threads.updateSettings(...HERE, SETTINGS);
  const completed = { ...(await app.draft(testTask('sum'))), status: 'completed' };
  app.host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(completed));
  driver.play(audit(EXAMPLE_FAILED_AUDIT), audit(EXAMPLE_AUDIT), audit(EXAMPLE_FAILED_AUDIT));
  await app.audit.generateAudit(...HERE, { settings: SETTINGS });
  // As an Achievement leaves it that gives up.
  await threads.setAuditState(...HERE, null);
  await app.loop.begin(await thread());
  // The second audit passes and closes the cycle. The third is asked for after that, opens it
  // again as report_ready and counts on from version 2 to 3.
  expect(assignments.getActive(...HERE)?.auditCycle).toMatchObject({ status: 'completed', reportVersion: 2 });
  await app.audit.generateAudit(...HERE, { settings: SETTINGS });
  expect(assignments.getActive(...HERE)?.auditCycle).toMatchObject({ status: 'report_ready', reportVersion: 3 });
});

test('the audit of an Assignment keeps its attempts and evidence, and its report goes back to the coordinator once', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { assignments, audit: unit, review, threads, reports, thread } = app;
  const plan = await app.draft(testTask('sum'));
  await app.app.createThread('worker');
  // Stored as words that came from the user. The auditor's prompt must repeat them under the
  // worker's task, which is found through the threadId set below.
  const parts = [{ id: 'words', messageID: 'said', type: 'text' as const, text: 'In euros' }];
  const said = { id: 'said', role: 'user' as const, transportOrigin: 'user' as const, parts, createdAt: 1 };
  await threads.upsertMessages(HERE[0], 'worker', [said]);
  // As after the last review of its tasks.
  const completed = {
    ...plan,
    status: 'completed',
    content: { ...plan.content, tasks: [testTask('sum', { status: 'completed', threadId: 'worker', completedAt: 1 })] },
  };
  app.host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(completed));
  await threads.updateThread(...HERE, { assignmentRole: 'coordinator', assignmentId: plan.id });

  // JSON.stringify leaves out a key that is undefined, so the auditor's answer lacks auditedFiles
  // altogether. An Assignment audit requires them and sends the answer back.
  const unsupported = { ...EXAMPLE_FAILED_AUDIT, auditedFiles: undefined };
  // Three attempts of one audit: words that are no JSON, a report that lacks a part, and a valid
  // one. The last finds faults in the work but is accepted as a report.
  driver.play(answer('I am done.'), audit(unsupported), audit(EXAMPLE_FAILED_AUDIT));
  const [{ report, auditorThread }, joined] = await Promise.all([
    unit.generateAssignmentAudit(...HERE, SETTINGS),
    unit.generateAssignmentAudit(...HERE, SETTINGS),
  ]);
  // The second call joined the first: both hold the very same object, and the three prompts are
  // the attempts of a single audit.
  expect(joined.report).toBe(report);
  expect(driver.prompts.map(({ text }) => text)).toEqual([
    expect.stringMatching(
      /Task sum: Task sum\nExpected files:\n {2}- None\nAudit checklist:\n {2}- It works\n[^]*\n- On “Task sum”: In euros$/,
    ),
    expect.stringMatching(/^Your previous audit response was not valid JSON/),
    expect.stringMatching(/attempt-2\.json failed[^]*- auditedFiles is required for an Assignment audit/),
  ]);
  expect(auditorThread).toMatchObject({ assignmentId: plan.id, status: 'completed' });
  expect(assignments.getActive(...HERE)?.auditCycle).toMatchObject({ status: 'report_ready', reportId: report.id });
  expect(await thread()).toMatchObject({ status: 'spec', auditState: 'report_ready', activeAuditVersion: 1 });
  // The app fills in result and path from the recorded call, and the file holds the output that
  // the script gave. The auditor's own word is not the evidence.
  const check = report.content.verification?.checks.find(({ kind }) => kind === 'test');
  expect(check?.evidence).toBe('Passed with exit code 0.');
  const { path } = app.services.files.place(...HERE).project;
  expect(await readFile(join(path, check?.evidencePath ?? ''), 'utf8')).toMatch(/Output:\n12 tests pass\n$/);

  const feedback = (text: string) => review.submitAssignmentAuditFeedback(...HERE, report.id, 1, text);
  // The two texts differ only in the blanks around them, so they count as the same feedback. One
  // prompt follows the three of the audit, which makes four.
  await Promise.all([feedback('Keep the line'), feedback(' Keep the line ')]);
  await soon(async () => expect(await app.status()).toBe('completed'));
  expect(driver.prompts).toHaveLength(4);
  expect(driver.prompts.at(-1)?.text).toMatch(/^\[assignment-audit-rework:[^]*User feedback:\nKeep the line\n/);
  expect(assignments.getActive(...HERE)?.auditCycle).toMatchObject({ status: 'reworking', reworkCycle: 1 });
  await expect(review.submitAssignmentAuditFeedback(...HERE, report.id, 2, '')).rejects.toThrow(
    'not ready for feedback',
  );
  expect(reports()).toHaveLength(1);

  // What the user sends back goes on after the end of the app, whatever they had stopped before.
  await threads.markStoppedByUser(...HERE);
  driver.play((turn) => {
    turn.accept();
    turn.idle();
  });
  // Other words than before are new feedback and are sent although the rework has already begun.
  // They also lift the mark of the stop, as the resumption below shows.
  await feedback('And the colour');
  await soon(async () => expect(await app.status()).toBe('completed'));
  await threads.setStatus(...HERE, 'interrupted');
  expect(await resumePendingWorkflow(app.host, await thread())).toBe(true);
  expect(driver.prompts.at(-1)?.text).toMatch(/^Continue this request[^]*And the colour/);

  // An audit ends when a worker is told more meanwhile. That is no failure, and the Achievement goes on after that task.
  const role = { assignmentRole: 'worker', assignmentId: plan.id, coordinatorThreadId: HERE[1] } as const;
  await threads.updateThread(HERE[0], 'worker', role);
  await soon(async () => expect(await app.status()).toBe('completed'));
  await threads.updateSettings(...HERE, { ...SETTINGS, loopMode: true });
  // The same interruption is tried for an audit that the user asks for and for one that the loop
  // begins.
  const ways = [() => unit.generateAudit(...HERE, { settings: SETTINGS }), () => app.loop.continueLoop(...HERE)];
  for (const begin of ways) {
    // What the user tells the worker in the first round changes the Assignment, so each round
    // starts again from the completed one.
    app.host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(completed));
    driver.play(
      async (turn) => {
        turn.accept();
        await app.host.sendPrompt(HERE[0], 'worker', SETTINGS, 'In dollars');
      },
      (turn) => turn.accept(),
    );
    const asked = driver.prompts.length;
    // The audit resolves without a report and does not reject. Its own prompt and the one to the
    // worker are the two that were added, so no further attempt was made.
    expect(await begin()).toBeUndefined();
    expect(driver.prompts).toHaveLength(asked + 2);
    const { auditState, settings } = await thread();
    expect([auditState, settings?.loopMode]).toEqual([undefined, true]);
    // Ends the worker's turn, which its script left open, before the next round.
    await app.host.abort(HERE[0], 'worker');
    // A worker is looked at every two seconds.
    app.host.state.workingStatusReconciledAt.clear();
  }

  // The app may have ended before the audit did.
  await threads.setAuditState(...HERE, 'running');
  // Resuming must clear the note of a running audit here, or the thread would seem to be audited
  // with nobody at work on it.
  await resumePendingWorkflow(app.host, await thread());
  expect((await thread()).auditState).toBeUndefined();
});

test('an audit that ended with the app goes on, and one that was answered by then is not asked again', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { host, threads, reports, thread } = app;
  const { storage, database, threadManager, checkpointManager, state: services } = host;
  await host.sendPrompt(...HERE, SETTINGS, 'Build the export');
  await soon(async () => expect(await app.status()).toBe('completed'));
  await threads.setIndependentAudit(...HERE, true);

  /** The next process hears the harness in place of the one that ended. */
  const restart = async () => {
    // The new engine takes over storage, database and thread manager, so it knows what was stored.
    // What the old one held in memory, such as who waits for an auditor, is gone.
    const next = new ChatEngine({
      ...PLAIN_OPTIONS,
      storage,
      database,
      threadManager,
      checkpointManager,
      services,
    });
    takeDrivers(next, [driver]);
    const { audit: audits } = joinAudits(next, app.services);
    app.partners.audits = audits;
    const { auditorThreadId = '' } = await thread();
    // Leaves the auditor as the end of the app would, so that the resumption takes up its audit.
    await threads.setStatus(HERE[0], auditorThreadId, 'interrupted');
    await resumePendingWork(next);
    return audits;
  };
  // The tests are run but no report is given, which leaves the audit unfinished when the engine is
  // replaced.
  driver.play((turn) => {
    turn.accept();
    turn.tool('bash', { command: 'npm test' })('12 tests pass');
  });
  // Not awaited, because the engine that asked is replaced before any answer comes.
  void app.audit.generateAudit(...HERE, { settings: SETTINGS });
  await soon(() => expect(driver.prompts).toHaveLength(2));
  await soon(async () => expect((await thread()).auditState).toBe('running'));
  await threads.noteTries(HERE[0], (await thread()).auditorThreadId ?? '', { lostTurns: 7 });
  await restart();
  // It has brought the app down too often.
  await soon(async () => expect((await thread()).auditState).toBe('offered'));
  // Without counts this clears the lost turns, and the state below is set by hand, so the same
  // audit gets another chance.
  await threads.noteTries(HERE[0], (await thread()).auditorThreadId ?? '');
  await threads.setAuditState(...HERE, 'running');
  // Its tests were run before the end, and count.
  driver.play(answer(JSON.stringify(EXAMPLE_FAILED_AUDIT)));
  const second = await restart();
  await soon(async () => expect((await thread()).auditState).toBe('report_ready'));
  expect(reports()).toMatchObject([{ version: 1, independent: true, evidenceValidation: 'complete' }]);
  expect(driver.prompts.at(-1)?.text).toMatch(/^\[audit-run:[^]*You were interrupted[^]*USER: Build the export/);
  // Build, first audit and resumed audit. The restart that gave up has sent nothing.
  expect(driver.prompts).toHaveLength(3);

  driver.play((turn) => {
    turn.accept();
    turn.tool('bash', { command: 'npm test' })('13 tests pass');
    // Nobody hears of the end.
    turn.complete(turn.say(JSON.stringify(EXAMPLE_AUDIT)));
  });
  // The check itself begins the audit and is repeated until that has led to a prompt. Repeated
  // calls do no harm, as they join an audit that already runs.
  await soon(() => {
    // As long as the last audit has not quite ended, it answers.
    void second.generateAudit(...HERE, { settings: SETTINGS });
    expect(driver.prompts).toHaveLength(4);
  });
  const third = await restart();
  await soon(() => expect(reports()).toMatchObject([{ version: 1 }, { version: 2, outcome: 'passed' }]));
  await soon(async () => expect(await app.status()).toBe('spec'));
  // The report was already in the harness's transcript, so the restart read it from there and sent
  // no fifth prompt.
  expect(driver.prompts).toHaveLength(4);

  // The harness had not noted the next audit yet, and its last word is the report of the one before.
  const { sessionId = '' } = (await threads.getThread(HERE[0], (await thread()).auditorThreadId ?? '')) ?? {};
  const read = driver.loadMessages.bind(driver);
  // Keeps the transcript as it was before the fifth prompt. Its last word is the report that
  // became version 2.
  const noted = await read('', sessionId);
  driver.play((turn) => turn.accept());
  await soon(() => {
    void third.generateAudit(...HERE, { settings: SETTINGS });
    expect(driver.prompts).toHaveLength(5);
  });
  // Up to the sixth prompt the harness shows only the old transcript, without the prompt that was
  // asked last. Reading must then go by time and drop what is older than that prompt, or the old
  // report would be taken for the new answer.
  vi.spyOn(driver, 'loadMessages').mockImplementation(async (...of) =>
    driver.prompts.length > 5 ? read(...of) : noted,
  );
  driver.play(audit(EXAMPLE_FAILED_AUDIT));
  await restart();
  await soon(() => expect(reports()).toMatchObject([{}, {}, { version: 3, outcome: 'rework_required' }]));
  // The sixth prompt shows that the auditor was asked again, and version 3 holds its new verdict
  // and not a copy of the one before.
  expect(driver.prompts).toHaveLength(6);
});

test('the user stops an independent audit, begins a fresh one and sends its report back', async () => {
  const driver = new ScriptedDriver();
  await using app = await testAudits(driver);
  const { host, audit: unit, review, threads, reports, thread } = app;
  // The thread has built nothing yet and no independent audit is switched on, so there is nothing
  // to judge.
  await expect(unit.generateAudit(...HERE, { settings: SETTINGS })).rejects.toThrow('Implementation audits require');
  await host.sendPrompt(...HERE, SETTINGS, 'Build the export');
  await soon(async () => expect(await app.status()).toBe('completed'));
  await threads.setIndependentAudit(...HERE, true);
  await expect(unit.stopIndependentAudit(...HERE)).rejects.toThrow('No independent audit is running');

  driver.play((turn) => turn.accept());
  // The promise is kept, not awaited: the open turn settles it only when the audit is stopped
  // below.
  const stopped = unit.generateAudit(...HERE, { settings: SETTINGS });
  await soon(() => expect(driver.prompts).toHaveLength(2));
  await expect(unit.startFreshIndependentAudit(...HERE, { settings: SETTINGS })).rejects.toThrow('still running');
  const { auditorThreadId } = await thread();
  await unit.stopIndependentAudit(...HERE);
  // A stop by the user is no error to the caller, who gets undefined in place of a report.
  expect(await stopped).toBeUndefined();
  expect(await thread()).toMatchObject({ auditState: 'offered', independentAuditInitialized: true });

  driver.play(audit(EXAMPLE_FAILED_AUDIT));
  const report = await unit.startFreshIndependentAudit(...HERE, { settings: SETTINGS });
  expect(await thread()).toMatchObject({ status: 'spec', auditState: 'report_ready', activeAuditId: report?.id });
  // A fresh audit has an auditor thread of its own, so it does not build on what the stopped one
  // had seen.
  expect((await thread()).auditorThreadId).not.toBe(auditorThreadId);
  expect(reports()).toHaveLength(1);

  const sendBack = (words: string) => review.submitAchievementAuditFeedback(...HERE, report?.id, 1, words);
  // Nothing and a single blank are the same feedback once trimmed, so two clicks lead to one
  // rework. It is the fourth prompt, after the build, the stopped audit and the fresh one.
  expect(await Promise.all([sendBack(''), sendBack(' ')])).toMatchObject([{ auditState: 'reworking' }, {}]);
  await soon(async () => expect(await app.status()).toBe('completed'));
  expect(driver.prompts).toHaveLength(4);
  // Outside a loop nobody audits the rework by itself, so the lead is told that a fresh audit has
  // to be requested.
  expect(driver.prompts.at(-1)?.text).toMatch(/^\[achievement-audit-rework:[^]*request a fresh audit/);
  await sendBack('Keep the line');
  expect(driver.prompts).toHaveLength(5);
  // The user had accepted it meanwhile, and took that back.
  await soon(async () => expect(await app.status()).toBe('completed'));
  await app.threads.setAuditState(...HERE, 'report_ready', report);
  // The same words are sent a second time, since the report became ready again in between. Without
  // that, they would count as a repetition.
  await sendBack('Keep the line');
  expect(driver.prompts).toHaveLength(6);
  expect((await thread()).settings?.loopMode).not.toBe(true);
});
