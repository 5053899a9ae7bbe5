/*
 * Sets up a real engine, database and project folder for tests about which turn changed which
 * file, with a scripted driver in the agent's place. A test begins turns, starts tool calls on
 * them, writes files itself with `write` as though the tools had done it, then ends the calls. It
 * has to wait for `settle` before it reads a turn's record, and `finish` answers the completed
 * checkpoint.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import { CheckpointManager } from '../../../checkpoints/checkpoint-manager.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedDriverOptions, ScriptedTurn } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

/** All of a file's tests keep their contents there, so that they can run side by side. */
export function shareContents(): void {
  const folder = mkdtempSync(join(tmpdir(), 'turns-config-'));
  vi.stubEnv('RERORUV_CONFIG_ROOT', folder);
  afterAll(() => rmSync(folder, { recursive: true, force: true }));
}

/** Turns of several threads in one project, with real checkpoints. */
export async function startTurns(options?: ScriptedDriverOptions) {
  // The temp folder can be a symbolic link, as on macOS; with the real path, paths that are
  // compared as text agree.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'turns-')));
  const project = join(root, 'project');
  mkdirSync(project);
  const driver = new ScriptedDriver(options);
  const running = await testEngine([driver]);
  const { engine } = running;
  // There is no WHERE, so each project in the database works in this one folder, also one that a
  // test passes to `begin` as `projectId`.
  engine.database.run('UPDATE projects SET path = ?', project);
  const checkpoints = new CheckpointManager(engine.database, { dev: () => {}, info: () => {}, error: () => {} });
  Object.assign(engine, { checkpointManager: checkpoints });
  const write = (path: string, text: string) => writeFileSync(join(project, path), text);
  // Stands there before any turn begins, so a turn that writes it changes a file and doesn't
  // create one.
  write('old.txt', 'old');

  const begin = async (
    id: string,
    coordinatorThreadId?: string,
    projectId: string = TEST_PROJECT,
  ): Promise<ScriptedTurn> => {
    const thread = { id, projectId, providerId: 'test', title: id, settings: { harnessId: driver.id } };
    // A second `begin` with the same id starts another turn in the same thread.
    if (!(await engine.threadManager.getThread(projectId, id)))
      await engine.threadManager.createThread({ ...thread, ...(coordinatorThreadId && { coordinatorThreadId }) });
    const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
    // Queued before the prompt is sent, so that the script is there when the turn starts.
    driver.play((turn) => {
      turn.accept();
      resolve(turn);
    });
    await engine.sendPrompt(projectId, id, { harnessId: 'pi' }, 'Go on');
    return promise;
  };
  const recordOf = ({ sessionId }: ScriptedTurn): SessionRecord => {
    const record = engine.sessionRegistry.get(sessionId);
    if (!record) throw new Error('not registered');
    return record;
  };
  return {
    ...running,
    driver,
    checkpoints,
    project,
    write,
    begin,
    recordOf,
    /** A command that runs once the files were looked at. */
    async command(turn: ScriptedTurn, command: string) {
      const end = turn.tool('bash', { command });
      // What is written before this look has ended could be missing from the difference that the
      // command is judged by.
      await recordOf(turn).unboundedWindowStart;
      return end;
    },
    async settle(turn: ScriptedTurn) {
      const scans = recordOf(turn).pendingWindowScans;
      if (scans) await Promise.all(scans);
    },
    async finish(turn: ScriptedTurn): Promise<TurnCheckpoint> {
      // Read before the turn ends: the id tells its checkpoint from that of an earlier turn in the
      // thread.
      const { projectId, threadId, activeTurnId } = recordOf(turn);
      turn.complete(turn.say('Done.'));
      turn.idle();
      for (;;) {
        const done = await checkpoints.getLatestCompleted(projectId, threadId);
        if (done && done.id === activeTurnId) return done;
        await turn.wait(20);
      }
    },
    async [Symbol.asyncDispose]() {
      // This method replaces the one spread in from `running`, so it has to call that itself, and
      // before the folder goes.
      await running[Symbol.asyncDispose]();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
