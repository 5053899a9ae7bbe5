import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import { CheckpointManager } from '../../../checkpoints/checkpoint-manager.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedTurn } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { reassertTurnToolEvidence } from './tool-write-evidence.ts';

const pause = (ms: number) =>
  new Promise((resolve) => {
    setTimeout(resolve, ms);
  });

/** Two threads in one folder, with real checkpoints. */
async function start() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'write-evidence-')));
  const project = join(root, 'project');
  mkdirSync(project);
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
  const driver = new ScriptedDriver();
  const running = await testEngine([driver]);
  const { engine } = running;
  engine.database.run('UPDATE projects SET path = ?', project);
  const checkpoints = new CheckpointManager(engine.database, { dev: () => {}, info: () => {}, error: () => {} });
  Object.assign(engine, { checkpointManager: checkpoints });
  const write = (path: string, text: string) => writeFileSync(join(project, path), text);
  write('old.txt', 'old');

  const begin = async (id: string, coordinatorThreadId?: string): Promise<ScriptedTurn> => {
    const thread = { id, projectId: TEST_PROJECT, providerId: 'test', title: id, settings: { harnessId: driver.id } };
    await engine.threadManager.createThread({ ...thread, ...(coordinatorThreadId && { coordinatorThreadId }) });
    const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
    driver.play((turn) => {
      turn.accept();
      resolve(turn);
    });
    await engine.sendPrompt(TEST_PROJECT, id, { harnessId: 'pi' }, 'Go on');
    return promise;
  };
  const recordOf = ({ sessionId }: ScriptedTurn) => {
    const record = engine.sessionRegistry.get(sessionId);
    if (!record) throw new Error('not registered');
    return record;
  };
  return {
    ...running,
    checkpoints,
    write,
    begin,
    recordOf,
    /** A command that runs once the files were looked at. */
    async command(turn: ScriptedTurn, command: string) {
      const end = turn.tool('bash', { command });
      await recordOf(turn).unboundedWindowStart;
      return end;
    },
    async settle(turn: ScriptedTurn) {
      const scans = recordOf(turn).pendingWindowScans;
      if (scans) await Promise.all(scans);
    },
    async finish(turn: ScriptedTurn) {
      const { threadId } = recordOf(turn);
      turn.complete(turn.say('Done.'));
      turn.idle();
      return vi.waitFor(async () => {
        const done = await checkpoints.getLatestCompleted(TEST_PROJECT, threadId);
        if (!done) throw new Error('The turn still runs');
        return done;
      }, 10_000);
    },
    async [Symbol.asyncDispose]() {
      await running[Symbol.asyncDispose]();
      vi.unstubAllEnvs();
      rmSync(root, { recursive: true, force: true });
    },
  };
}

test("what a command wrote without naming it is its own turn's, also beside another thread that writes", async () => {
  await using running = await start();
  const { begin, command, write, settle, finish, events, errors } = running;
  const [builder, editor] = [await begin('builder'), await begin('editor')];
  const endBuild = await command(builder, 'make');
  const endEdit = editor.tool('Write', { file_path: 'edited.txt' });
  write('built.txt', 'built');
  write('edited.txt', 'edited');
  endEdit('ok');
  endBuild('ok');
  await settle(builder);
  expect(events.filter(({ type }) => type === 'checkpoint.liveUpdated')).toContainEqual({
    type: 'checkpoint.liveUpdated',
    sessionId: builder.sessionId,
    projectId: TEST_PROJECT,
    threadId: 'builder',
  });
  const live = await running.engine.units['threads-title'].activeTurnChangeSummary(TEST_PROJECT, 'builder');
  expect(live?.changes).toMatchObject([{ path: 'built.txt', kind: 'created', sources: [{ tool: 'bash' }] }]);

  const built = await finish(builder);
  const edited = await finish(editor);
  expect([built, edited].map(({ changes }) => changes.map(({ path }) => path))).toEqual([
    ['built.txt'],
    ['edited.txt'],
  ]);
  expect(built.changeSourceRefs).toMatchObject({ 'built.txt': [{ verification: 'shell-window-and-content' }] });
  expect(errors).toEqual([]);
});

test('a worker keeps what it wrote while a command of its lead ran, whose turn ended first', async () => {
  await using running = await start();
  const { begin, command, write, settle, finish } = running;
  const lead = await begin('lead');
  const endAssign = await command(lead, 'assign');
  const worker = await begin('worker', 'lead');
  const endWrite = await command(worker, 'echo 1 > total.txt');
  write('total.txt', '1');
  endWrite('ok');
  await settle(worker);
  endAssign('ok');
  await settle(lead);
  const paths = ({ changes }: TurnCheckpoint) => changes.map(({ path }) => path);
  expect(paths(await finish(lead))).toEqual(['total.txt']);
  expect(paths(await finish(worker))).toEqual(['total.txt']);
});

test('nobody is charged with what either of two commands may have written', async () => {
  await using running = await start();
  const { begin, command, write, settle, finish } = running;
  const [one, two] = [await begin('one'), await begin('two')];
  const endOne = await command(one, 'make');
  const endTwo = await command(two, 'make test');
  write('either.txt', 'x');
  endOne('ok');
  await settle(one);
  write('second.txt', 'x');
  endTwo('ok');
  await settle(two);
  expect(running.recordOf(one).changeSources?.size).toBe(0);
  await pause(600);
  const endLast = await command(two, 'make all');
  write('last.txt', 'x');
  endLast('ok');
  await settle(two);
  expect(
    (await finish(two)).changes.map(({ path }) => path),
    'the other command was over by then',
  ).toEqual(['last.txt']);
});

test("a command keeps only the files that it did write, and none of the user's", async () => {
  await using running = await start();
  const { begin, command, write, settle, recordOf } = running;
  const turn = await begin('t');
  const record = recordOf(turn);
  await pause(50);
  const end = await command(turn, 'echo a > made.txt; false && echo b > old.txt; echo c > saved.txt');
  record.userTouchedPaths = new Set(['saved.txt']);
  write('made.txt', 'a');
  write('saved.txt', 'mine');
  end('', 'error');
  await settle(turn);
  expect([...(record.changeSources?.keys() ?? [])]).toEqual(['made.txt']);
  expect([...(record.changedPaths ?? [])]).toEqual(['made.txt']);

  await pause(600);
  const quick = turn.tool('bash', { command: 'echo d > old.txt' });
  write('old.txt', 'd');
  quick('');
  await settle(turn);
  expect([...(record.changeSources?.keys() ?? [])], 'written before anybody looked').toEqual(['made.txt', 'old.txt']);

  const parts = turn.transcript.flatMap((message) =>
    message.parts.filter((part): part is ToolPart => part.type === 'tool'),
  );
  const first = parts[0]?.id;
  reassertTurnToolEvidence(record, turn.transcript);
  expect(
    record.changeSources?.get('old.txt')?.map(({ toolPartId }) => toolPartId),
    'ruled out for good',
  ).not.toContain(first);
  expect(record.changedPaths?.has('saved.txt')).toBe(false);
});
