/*
 * Checks to whom a changed file is credited: the agent of a turn, the user or a program of theirs,
 * or another thread. `Scene` copies a prepared repository into a project, begins a turn and offers
 * the moves of both sides: saves, renames, tools, commands and requests for leave. Two tables play
 * such moves, finish the turn and compare either the paths on its card or the text of a file after
 * undo and redo; longer tests follow for moved and large files, scripts left running and several
 * threads. Timing carries meaning throughout: `pause` separates what must be told apart, and a
 * missing pause is often the point of a case.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import { TestRepository } from '../../../../../test/support/git-repository.ts';
import { leftInWords, warningsOf } from '../../../../lib/conversation/undo-words.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import { getProjectPath } from '../../../base/config-root.ts';
import { toTurnCheckpointSummary } from '../../../database/checkpoint-summary.ts';
import { changeByHand, moveByHand } from '../../../checkpoints/changes-by-hand.ts';
import { CheckpointManager } from '../../../checkpoints/checkpoint-manager.ts';
import type { ScriptedTurn } from '../scripted-driver.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { NO_PROCESSES } from '../test-services.ts';
import { TEST_PROJECT } from '../test-engine.ts';
import { shareContents, startTurns } from './test-turns.ts';

shareContents();
// Git takes its time where all of these stand side by side.
vi.setConfig({ testTimeout: 90_000 });

/** Longer than it takes to tell a tool's work from what somebody does right before or after it. */
const A_WHILE = 700;

/** What every project looks like as a turn begins. */
const TEMPLATE = mkdtempSync(join(tmpdir(), 'template-'));
afterAll(() => rmSync(TEMPLATE, { recursive: true }));
/**
 * The tests rely on these texts: on main, chapter.md is `one`, a.csv `1`, b.csv `2` and app.log
 * `0`. The feature branch has another chapter.md and adds feature.ts, and a stash holds a changed
 * chapter.md and a new notes.md.
 */
const template = TestRepository.create(TEMPLATE);
template.commit('Start', { 'chapter.md': 'one', 'data/a.csv': '1', 'data/b.csv': '2', 'app.log': '0' });
template.git('switch', '-qc', 'feature');
template.commit('Feature', { 'chapter.md': 'another', 'feature.ts': 'new' });
template.git('switch', '-q', 'main');
template.write({ 'chapter.md': 'stashed', 'notes.md': 'stashed' });
// With `-u` the untracked notes.md goes into the stash, too. The folder is then back at the first
// commit and has no notes.md until somebody makes one or pops the stash.
template.git('stash', '-qu');

/** One turn of an agent, and what else happens in its folder. */
class Scene {
  readonly turns: Awaited<ReturnType<typeof startTurns>>;
  readonly turn: ScriptedTurn;

  /**
   * Private because a turn can only be begun asynchronously, which a constructor cannot wait for;
   * `begin` is the way to a scene.
   */
  private constructor(turns: Scene['turns'], turn: ScriptedTurn) {
    [this.turns, this.turn] = [turns, turn];
  }

  /**
   * The files are copied before the turn begins, so they count as its starting state. The pause
   * afterwards keeps the first move of a test clear of that beginning.
   */
  static async begin(turns: Scene['turns']): Promise<Scene> {
    cpSync(TEMPLATE, turns.project, { recursive: true });
    const scene = new Scene(turns, await turns.begin('thread'));
    await scene.pause();
    return scene;
  }

  /**
   * An arrow function in a field, like those below, stays bound to its scene. Tests depend on that
   * when they take `save` or `pause` out of the scene and call it alone.
   */
  pause = (): Promise<void> => this.turn.wait(A_WHILE);

  /** In a terminal. */
  git = (...args: string[]): string => new TestRepository(this.turns.project).git(...args);

  /** The user or a program of theirs, outside of the app. */
  save = (path: string, text = 'by the user'): void => writeFileSync(join(this.turns.project, path), text);

  /**
   * Tells the app of the save while it happens, whereas after `save` the app has to find the
   * change by itself. `folder` may be a part of the project or a link to it, so the reported path
   * can be spelled differently from the project's own.
   */
  saveInApp = (path: string, text: string, folder = this.turns.project): Promise<void> =>
    this.turns.engine.units['messages-write'].recordUserFileSave(join(folder, path), async () =>
      writeFileSync(join(folder, path), text),
    );

  move = (from: string, to: string): void => renameSync(join(this.turns.project, from), join(this.turns.project, to));

  /**
   * `moveByHand` gets the old path and runs the rename itself; the callback's result tells it the
   * new path.
   */
  moveInApp = (from: string, to: string): Promise<unknown> =>
    moveByHand(this.turns.checkpoints, TEST_PROJECT, this.turns.project, from, async () => {
      this.move(from, to);
      return { path: to };
    });

  /**
   * Takes files as well as folders, and throws if the path does not exist, since `force` is not
   * set.
   */
  remove = (path: string): void => rmSync(join(this.turns.project, path), { recursive: true });

  /** The agent's command does this while it runs. */
  async run(command: string, work: () => unknown = () => {}, turn = this.turn): Promise<void> {
    // Whatever `work` does falls between the start and the end of the command, no matter who is
    // meant to have done it. The app has just the text of the command and the times to go by.
    // Settling afterwards lets it finish with this command before the test moves on.
    const end = await this.turns.command(turn, command);
    await work();
    end('');
    await this.turns.settle(turn);
  }

  /** For leave to run a command. Answers what ends it. */
  async ask(command: string): Promise<ReturnType<ScriptedTurn['tool']>> {
    // Leaves the command waiting. The caller has to reply to the request called `leave` and then
    // call the returned function, which ends the command.
    const { turn, turns } = this;
    const [end, metadata] = [turn.tool('bash', { command }), { command }];
    // The call's message is the last one of the transcript, so this has to come after `turn.tool`.
    // The id of the call is the message's id followed by `-call`, which ties the request to it.
    const messageID = turn.transcript.at(-1)?.id ?? '';
    const tool = { messageID, callID: `${messageID}-call` };
    const permission = { id: 'leave', sessionId: turn.sessionId, permission: 'bash', patterns: [], metadata, tool };
    turn.emit({ type: 'permission.asked', sessionId: turn.sessionId, permission });
    // A reply needs a request to refer to, so the request must have arrived first. The exact count
    // means that no other may be open meanwhile.
    await vi.waitFor(() => expect(turns.engine.state.pendingPermissions.size).toBe(1), 10_000);
    return end;
  }

  edit(path: string, turn = this.turn): void {
    // Start, write and end follow without an await, so no asynchronous work of the app gets in
    // between. `replace` is the counterpart that stops for leave before it writes.
    const end = turn.tool('Write', { file_path: path });
    this.save(path, 'by the agent');
    end('ok');
  }

  /** With a tool that asks first, as most do. Before it gets leave, somebody else may do something. */
  async replace(path: string, text: string, { meanwhile = () => {}, fails = false } = {}): Promise<void> {
    const { turn, turns } = this;
    const input = { file_path: path };
    const end = turn.tool('Write', input);
    // Runs after the tool has started but before it asks, so what is saved here is the last text
    // that the agent has not touched.
    meanwhile();
    const messageID = turn.transcript.at(-1)?.id ?? '';
    // The id contains the message, because the wait below searches all replies so far. With a
    // fixed id, the reply to an earlier call would end the wait of the next one too soon.
    const [id, tool] = [`leave-${messageID}`, { messageID, callID: `${messageID}-call` }];
    const permission = { id, sessionId: turn.sessionId, permission: 'write', patterns: [path], metadata: input, tool };
    turn.emit({ type: 'permission.asked', sessionId: turn.sessionId, permission });
    // Nobody answers by hand here: the app grants this write by itself, and the file must stay
    // untouched until the driver has received that reply.
    await vi.waitFor(() => expect(turns.driver.replies).toContainEqual({ requestId: id, reply: 'once' }), 10_000);
    // A failing tool has named the path and has got leave, but leaves the file as it was.
    if (!fails) this.save(path, text);
    end('', fails ? 'error' : 'completed');
    await this.pause();
  }
}

/** What a turn lists, with a sign where an undo asks first. */
const listed = ({ changes, unnamedPaths, sharedPaths }: TurnCheckpoint): string[] =>
  changes.map(({ path }) => (unnamedPaths?.includes(path) || sharedPaths?.includes(path) ? `${path}?` : path));

// Each row runs in a project of its own and ends with the paths that its card must show. A bare
// path is the agent's, a question mark means that somebody else may have had a part in it, and a
// missing path is put down to others.
test.concurrent.each<[who: string, work: (scene: Scene) => unknown, expected: string[]]>([
  // Others, while the agent only talks
  [
    "the user's editor",
    ({ save }) => {
      save('chapter.md');
      save('notes.md');
    },
    [],
  ],
  [
    "the app's editor, during a command that names the file, in a part of the folder, and through a link",
    (scene) =>
      scene.run('sed -i s/two/three/ chapter.md', async () => {
        // The link leads to the same folder under another name, so a save through it has to be
        // recognized as one of data/b.csv.
        symlinkSync(scene.turns.project, `${scene.turns.project}-link`);
        await scene.saveInApp('chapter.md', 'by the user');
        await scene.saveInApp('a.csv', 'by the user', join(scene.turns.project, 'data'));
        await scene.saveInApp('b.csv', 'by the user', `${scene.turns.project}-link/data`);
      }),
    [],
  ],
  [
    'the user, who saves a file in the app and discards that again, during a command',
    (scene) =>
      scene.run('make', async () => {
        await scene.saveInApp('chapter.md', 'by the user');
        await scene.pause();
        scene.save('chapter.md', 'one');
        // The discard itself happens outside `recordUserFileSave`, so this note tells the
        // checkpoints whose change it was. Otherwise the running command would be a candidate for
        // it.
        await scene.turns.checkpoints.noteUserChanges(TEST_PROJECT, scene.turns.project, ['chapter.md']);
      }),
    [],
  ],
  ['the user, who deletes a folder', ({ remove }) => remove('data'), []],
  ['git switch in a terminal', ({ git }) => git('switch', '-q', 'feature'), []],
  ['git stash pop in a terminal', ({ git }) => git('stash', 'pop', '-q'), []],

  // Others, while a command of the agent runs
  [
    "the user's editor, during a command",
    (scene) => scene.run('make', () => scene.save('chapter.md')),
    ['chapter.md?'],
  ],
  [
    "the user's editor, during a command that only reads",
    (scene) => scene.run('sleep 1 && cat chapter.md | head -n 3', () => scene.save('chapter.md')),
    [],
  ],
  [
    'git switch in a terminal, during a command',
    (scene) => scene.run('make', () => scene.git('switch', '-q', 'feature')),
    [],
  ],
  [
    'git stash pop in a terminal, during a command',
    (scene) => scene.run('make', () => scene.git('stash', 'pop', '-q')),
    ['chapter.md?', 'notes.md?'],
  ],
  [
    'the user, while a command waits for leave',
    async (scene) => {
      // chapter.md is saved before leave is given, when the command cannot have run yet, and stays
      // off the card. made.js appears between leave and end, so it may be the command's and gets
      // the sign.
      const end = await scene.ask('rm -rf /home');
      scene.save('chapter.md');
      await scene.pause();
      await scene.turns.engine.replyPermission(TEST_PROJECT, 'leave', 'once');
      scene.save('made.js');
      end('');
    },
    ['made.js?'],
  ],
  [
    'the user, while an edit waits for leave that it does not get',
    async ({ turn, turns: { engine }, pause, save }) => {
      // The tool names chapter.md while its request concerns .mcp.json, which leaves it pending
      // until the test rejects it. Both saves of chapter.md stay the user's, one before the
      // refusal and one after it, although a tool had named the file.
      const end = turn.tool('Write', { file_path: 'chapter.md' });
      const messageID = turn.transcript.at(-1)?.id ?? '';
      const tool = { messageID, callID: `${messageID}-call` };
      const permission = {
        id: 'no',
        sessionId: turn.sessionId,
        permission: 'write',
        patterns: ['.mcp.json'],
        metadata: {},
        tool,
      };
      turn.emit({ type: 'permission.asked', sessionId: turn.sessionId, permission });
      await vi.waitFor(() => expect(engine.state.pendingPermissions.size).toBe(1), 10_000);
      await pause();
      save('chapter.md');
      await pause();
      await engine.replyPermission(TEST_PROJECT, 'no', 'reject', 'Leave it');
      end('', 'error');
      await pause();
      save('chapter.md', 'by the user, too');
    },
    [],
  ],
  [
    "a user's program, right when a command begins and when the user refuses it",
    async (scene) => {
      // None of the three saves falls into a time when a command ran: the first comes right before
      // the request, the second while it waits, the third right after the refusal. The earlier
      // `make` has ended a pause before.
      const { pause, save } = scene;
      await scene.run('make');
      await pause();
      save('app.log', '0 again');
      const end = await scene.ask('rm -rf /home');
      await pause();
      save('app.log', '1');
      await scene.turns.engine.replyPermission(TEST_PROJECT, 'leave', 'reject', 'Leave it');
      end('', 'error');
      save('app.log', '2');
    },
    [],
  ],
  [
    "a user's program that writes all the time",
    async (scene) => {
      // The first append happens before a command runs, so the file is known to change on its own.
      // That sets this row apart from a single save during `make`, which is listed with the sign.
      const log = () => appendFileSync(join(scene.turns.project, 'app.log'), '1');
      log();
      await scene.pause();
      await scene.run('make', log);
    },
    [],
  ],

  // The agent
  ['a tool that names its file', (scene) => scene.edit('chapter.md'), ['chapter.md']],
  [
    'a tool that names a link to its file',
    async (scene) => {
      // The tool names CLAUDE.md, but the write goes through the link. The card has to show the
      // file whose content has changed, and not the link, which the user made.
      symlinkSync('chapter.md', join(scene.turns.project, 'CLAUDE.md'));
      await scene.pause();
      scene.edit('CLAUDE.md');
    },
    ['chapter.md'],
  ],
  [
    'a command that names its files',
    (scene) =>
      scene.run('echo > notes.md; rm -r data', () => {
        scene.save('notes.md');
        // The command names just the folder, yet both files in it are listed one by one and
        // without the sign.
        scene.remove('data');
      }),
    ['data/a.csv', 'data/b.csv', 'notes.md'],
  ],
  [
    'a command that names its files by a pattern, as far as the turn had found them',
    (scene) =>
      scene.run('sed -i s/1/2/ data/*.csv *.md', () => {
        // a.csv and chapter.md fit the patterns and existed when the turn began, so they are
        // certain. c.csv fits as well but is new, and app.log fits neither pattern, so these two
        // get the sign.
        for (const path of ['data/a.csv', 'data/c.csv', 'chapter.md', 'app.log']) scene.save(path);
      }),
    ['app.log?', 'chapter.md', 'data/a.csv', 'data/c.csv?'],
  ],
  [
    'a command that gets its files from a search, and the user, who later saves another that it could have found',
    async (scene) => {
      // The search covers the folder data, which makes a.csv certain, while app.log lies outside
      // of it and gets the sign. b.csv could have been found, too, but is saved after the command
      // has ended and stays off the card.
      await scene.run('grep -rl 1 data | xargs sed -i s/1/2/', () => {
        scene.save('data/a.csv');
        scene.save('app.log');
      });
      await scene.pause();
      scene.save('data/b.csv');
    },
    ['app.log?', 'data/a.csv'],
  ],
  [
    'a command that switches the branch',
    (scene) => scene.run('git switch feature', () => scene.git('switch', '-q', 'feature')),
    ['chapter.md?', 'feature.ts?'],
  ],
  [
    'a command that copies a folder',
    (scene) =>
      scene.run('cp -r data copy', () => {
        // The command does not spell out copy/a.csv. That the file lies in the named target folder
        // is enough to list it without the sign.
        mkdirSync(join(scene.turns.project, 'copy'));
        scene.save('copy/a.csv');
      }),
    ['copy/a.csv'],
  ],
  ['a command that names nothing', (scene) => scene.run('make', () => scene.save('made.js')), ['made.js?']],
  [
    'a command that cleans up, before the user saves something beside',
    async (scene) => {
      // `make clean` names no file, so the deletion gets the sign. The new file beside it comes a
      // pause later and is not listed.
      await scene.run('make clean', () => scene.remove('data/a.csv'));
      await scene.pause();
      scene.save('data/c.csv');
    },
    ['data/a.csv?'],
  ],
  [
    'a command that deletes a file, before the user moves its folder in the app',
    async (scene) => {
      // The deletion keeps the path under which it happened, although the folder has another name
      // by the end. The move in the app adds nothing to the card.
      await scene.run('rm data/a.csv', () => scene.remove('data/a.csv'));
      await scene.pause();
      await scene.moveInApp('data', 'raw');
    },
    ['data/a.csv'],
  ],
  [
    'a script that the agent has left running',
    async (scene) => {
      // Reports a process of the agent that is still at work. From then on a save well after the
      // command's end may be the script's, so it is listed with the sign.
      scene.turns.engine.state.agentProcesses.leftBy = async () => 'work';
      await scene.run('./train.sh &');
      await scene.pause();
      scene.save('model.bin');
    },
    ['model.bin?'],
  ],
  [
    'a tool that may write at any time',
    async (scene) => {
      // The call is over as soon as it answers `started`, and it has named no path. A tool of this
      // kind may still write afterwards, so the later file gets the sign.
      scene.turn.tool('mcp__files__sync')('started');
      await scene.pause();
      scene.save('synced.md');
    },
    ['synced.md?'],
  ],

  // Both
  [
    'the user, and then a tool of the agent',
    async (scene) => {
      scene.save('chapter.md');
      await scene.pause();
      scene.edit('chapter.md');
    },
    ['chapter.md'],
  ],
  [
    'the user, who moves a file during a command and writes on, and then tools that name it',
    async (scene) => {
      // These changes fall into `make`, which names nothing, and so they are doubtful. The later
      // edits do name intro.md and app.log, but that does not take the sign away from what
      // happened before.
      await scene.run('make', () => {
        scene.move('chapter.md', 'intro.md');
        scene.save('app.log');
      });
      await scene.pause();
      scene.edit('intro.md');
      scene.edit('app.log');
    },
    ['app.log?', 'chapter.md?', 'intro.md?'],
  ],
  [
    'the user, and then a command that moves another file there',
    async (scene) => {
      // The user's save of chapter.md comes first and is then replaced by the renamed file. The
      // `mv` names both ends, so both are listed without the sign.
      scene.save('chapter.md');
      await scene.pause();
      await scene.run('ls');
      await scene.run('mv app.log chapter.md', () => scene.move('app.log', 'chapter.md'));
    },
    ['app.log', 'chapter.md'],
  ],
  [
    'edits that failed, and the user, who goes on with both files, with one of them during a command',
    async (scene) => {
      // Both failed tools have named a file without writing it. That must not make the user's
      // later saves look like the agent's: chapter.md is not listed at all, and app.log is there
      // just because `make` was running.
      scene.save('chapter.md', 'half an hour');
      await scene.pause();
      for (const path of ['chapter.md', 'app.log']) await scene.replace(path, '', { fails: true });
      scene.save('chapter.md', 'an hour');
      await scene.pause();
      await scene.run('make', () => scene.save('app.log'));
    },
    ['app.log?'],
  ],
  [
    'a command that copies into one folder and makes another, and then the user in both, also during another command',
    async (scene) => {
      // Two targets have to be kept apart from what follows in the same folders. The removal of
      // a.csv and the new copy/notes.md come after the command, so they are not listed. photo.jpg
      // falls into `make`, and that the agent once made its folder does not make it certain.
      await scene.run('cp app.log data; cp -r data copy', () => {
        scene.save('data/app.log');
        mkdirSync(join(scene.turns.project, 'copy'));
        scene.save('copy/a.csv');
      });
      await scene.pause();
      scene.remove('data/a.csv');
      scene.save('copy/notes.md');
      await scene.pause();
      await scene.run('make', () => scene.save('copy/photo.jpg'));
    },
    ['copy/a.csv', 'copy/photo.jpg?', 'data/app.log'],
  ],
  [
    'a command that names nothing, and then the user',
    async (scene) => {
      // The agent's change keeps the file on the card although the last text is the user's. An
      // undo would take that text away as well, hence the sign.
      await scene.run('make', () => scene.save('chapter.md', 'by the agent'));
      await scene.pause();
      scene.save('chapter.md');
    },
    ['chapter.md?'],
  ],
  [
    'a command that names nothing, then the user, and at once another command',
    async (scene) => {
      // As in the row before, but the next command starts right at the user's save, without a
      // pause. The result must not depend on that.
      await scene.run('make', () => scene.save('chapter.md', 'by the agent'));
      await scene.pause();
      scene.save('chapter.md');
      await scene.run('ls');
    },
    ['chapter.md?'],
  ],
  [
    'a command that reckons the new name of a file, and writes there',
    (scene) =>
      scene.run('for f in *.md; do new=$(echo "$f" | tr a-z A-Z); mv "$f" "$new"; echo >> "$new"; done', () => {
        // Neither name is spelled out in the command: chapter.md fits `*.md`, and CHAPTER.MD is
        // what `tr a-z A-Z` makes of it. Both are listed as certain all the same.
        scene.remove('chapter.md');
        scene.save('CHAPTER.MD');
      }),
    ['CHAPTER.MD', 'chapter.md'],
  ],
  [
    'a command that moves a file out of the project while the user makes one',
    (scene) =>
      scene.run('for f in *.md; do mv "$f" "/var/old/$(date +%F) $f"; done', () => {
        // The move leads out of the project, so a removal is what can be seen of it here.
        // letter.md fits `*.md` but appears while the loop runs and is no target of it, so it gets
        // the sign.
        scene.remove('chapter.md');
        scene.save('letter.md');
      }),
    ['chapter.md', 'letter.md?'],
  ],
  [
    'a command that waits for leave to delete logs by their pattern, while a program goes on with one',
    async (scene) => {
      const end = await scene.ask('rm -rf *.log');
      await scene.pause();
      await scene.pause();
      scene.save('app.log', '1');
      await scene.turns.engine.replyPermission(TEST_PROJECT, 'leave', 'once');
      scene.remove('app.log');
      end('');
      // Before anybody looks.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
      // The wait above blocks the whole thread, so 200 ms have passed since the command ended
      // without the app getting to run. When it looks at last, the deleted file is there again
      // with a text of the program.
      scene.save('app.log', '2');
      await scene.turns.settle(scene.turn);
      await scene.pause();
      scene.save('app.log', '3');
      await scene.run('ls');
    },
    ['app.log?'],
  ],
  [
    'a command of the agent, and then the user',
    async (scene) => {
      // The command names the file, which alone would make it certain. The user's save after it
      // adds the sign, because an undo would now take their text away, too.
      await scene.run('echo > chapter.md', () => scene.save('chapter.md', 'by the agent'));
      await scene.pause();
      scene.save('chapter.md');
    },
    ['chapter.md?'],
  ],
])('what a turn lists after %s', async (_who, work, expected) => {
  await using turns = await startTurns();
  // A copy, since rows such as the one with the script replace `leftBy` on it; a shared object
  // would carry that into tests running at the same time.
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  await work(scene);
  expect(listed(await turns.finish(scene.turn))).toEqual(expected);
});

/**
 * The first sentence warns that the file may hold somebody else's work. The second is added where
 * a text that was saved between two writes of the agent has been overwritten and cannot be brought
 * back.
 */
const MAY_BE_OTHERS = 'You or another program may have written chapter.md, too.';
const IS_LOST = 'If so, what was saved in chapter.md before the agent wrote there can’t be brought back.';

// Each row gives the text that chapter.md must have after the undo and the question asked before
// it, where an empty one means that nothing is asked. `an hour` stands for work of the user that
// must survive, `one` for the text at the start of the turn.
test.concurrent.each<[when: string, work: (scene: Scene) => unknown, text: string, question: string]>([
  [
    'before the agent writes it',
    async (scene) => {
      // Two writes of the agent follow, so the undo has to go back before the first of them and
      // not to the text in between.
      scene.save('chapter.md', 'an hour');
      await scene.pause();
      await scene.replace('chapter.md', 'by the agent');
      await scene.replace('chapter.md', 'by the agent, again');
    },
    'an hour',
    '',
  ],
  [
    'once more while the tool waits for leave',
    async (scene) => {
      scene.save('chapter.md', 'half an hour');
      await scene.pause();
      // An earlier look at the folder would have found `half an hour`. The text to keep is saved
      // after the tool has started, so it must be read again before the agent writes.
      await scene.replace('chapter.md', 'by the agent', { meanwhile: () => scene.save('chapter.md', 'an hour') });
    },
    'an hour',
    '',
  ],
  [
    'until a command gets leave that replaces it',
    async (scene) => {
      // The user saves two pauses after the request and right before the reply. What comes back
      // therefore cannot be a copy from the time of the request.
      const end = await scene.ask('rm -rf *.md; date > chapter.md');
      await scene.pause();
      await scene.pause();
      scene.save('chapter.md', 'an hour');
      await scene.turns.engine.replyPermission(TEST_PROJECT, 'leave', 'once');
      scene.save('chapter.md', 'by the agent');
      end('');
      await scene.pause();
    },
    'an hour',
    '',
  ],
  [
    'once more after a tool has failed',
    async (scene) => {
      scene.save('chapter.md', 'half an hour');
      await scene.pause();
      // A tool that failed must not fix `half an hour` as the text to return to, since the user
      // goes on writing afterwards.
      await scene.replace('chapter.md', '', { fails: true });
      scene.save('chapter.md', 'an hour');
      await scene.pause();
      await scene.replace('chapter.md', 'by the agent');
    },
    'an hour',
    '',
  ],
  [
    'right before a tool that fails because of it',
    async (scene) => {
      scene.save('chapter.md', 'an hour');
      // Far shorter than `A_WHILE`, so by its time the save could pass for the tool's own work.
      // The failure of the tool speaks against that, and `an hour` has to be kept as the user's.
      await sleep(20);
      scene.turn.tool('Write', { file_path: 'chapter.md' })('', 'error');
      await scene.pause();
      await scene.replace('chapter.md', 'by the agent');
    },
    'an hour',
    '',
  ],
  [
    'between two changes of the agent, which both go back',
    async (scene) => {
      // The user's text sits between two writes of the agent that both go back, so the undo ends
      // at `one`. What was saved in between is lost, and the question has to say so.
      await scene.replace('chapter.md', 'by the agent');
      scene.save('chapter.md', 'by the agent and the user');
      await scene.pause();
      await scene.replace('chapter.md', 'by the agent, again');
    },
    'one',
    `${MAY_BE_OTHERS} ${IS_LOST}`,
  ],
  [
    'before a tool writes it that asks nobody',
    async (scene) => {
      scene.save('chapter.md', 'an hour');
      // `edit` asks for no leave, so there is no such moment at which to read the file before the
      // write. The pause gives the app time to notice `an hour` by itself.
      await scene.pause();
      scene.edit('chapter.md');
    },
    'an hour',
    '',
  ],
  [
    'in the app, before a tool writes it that asks nobody',
    async (scene) => {
      await scene.saveInApp('chapter.md', 'half an hour');
      await scene.pause();
      await scene.saveInApp('chapter.md', 'an hour');
      await scene.pause();
      scene.edit('chapter.md');
    },
    'an hour',
    '',
  ],
  [
    'in the app, during the command that then changes it',
    (scene) =>
      scene.run('sleep 6; sed -i s/hour/day/ chapter.md', async () => {
        // The save and the change by the command fall into the same command. Because the save goes
        // through the app, its text is known, and the undo stops there instead of at `one`.
        await scene.saveInApp('chapter.md', 'an hour');
        await scene.pause();
        scene.save('chapter.md', 'a day');
      }),
    'an hour',
    '',
  ],
  [
    'in the app, after the agent has written it, which may also write unseen',
    async (scene) => {
      // The sync tool may still write unseen, and the user's save builds on the agent's text. The
      // undo goes back past both to `one` and warns first.
      scene.turn.tool('mcp__files__sync')('started');
      scene.edit('chapter.md');
      await scene.pause();
      await scene.saveInApp('chapter.md', 'by the agent and the user');
    },
    'one',
    MAY_BE_OTHERS,
  ],
  [
    'in the app, after a command has changed it without naming it',
    async (scene) => {
      await scene.run('make', () => scene.save('chapter.md', 'by the agent'));
      await scene.pause();
      await scene.saveInApp('chapter.md', 'by the agent and the user');
    },
    'one',
    MAY_BE_OTHERS,
  ],
  [
    'in the app, during the command that had changed it before',
    (scene) =>
      scene.run('make', async () => {
        // Here the agent's change and the user's save on top of it share one command that names
        // nothing, so the undo cannot keep the later text and asks.
        scene.save('chapter.md', 'by the agent');
        await scene.pause();
        await scene.saveInApp('chapter.md', 'by the agent and the user');
      }),
    'one',
    MAY_BE_OTHERS,
  ],
  [
    'in the app, before a command changes it and once more after',
    async (scene) => {
      // The undo has to stop at the last text before the agent's part, `an hour`. It must fall
      // back neither to `one` nor to the save that came after the command.
      await scene.saveInApp('chapter.md', 'an hour');
      await scene.pause();
      await scene.run('make', () => scene.save('chapter.md', 'a day'));
      await scene.pause();
      await scene.saveInApp('chapter.md', 'a day and a night');
    },
    'an hour',
    MAY_BE_OTHERS,
  ],
  [
    'in the app, after a tool has changed it unseen',
    async (scene) => {
      scene.turn.tool('mcp__files__sync')('started');
      scene.save('chapter.md', 'by the agent');
      await scene.pause();
      await scene.saveInApp('chapter.md', 'by the agent and the user');
    },
    'one',
    MAY_BE_OTHERS,
  ],
  [
    'in the app and moved it, before a command changes it',
    async (scene) => {
      // The text is saved under the name app.log and moved to chapter.md before the command
      // changes it. The undo has to find it under the new name, and not return to the `one` that
      // chapter.md held at first.
      await scene.saveInApp('app.log', 'an hour');
      await scene.run('ls');
      scene.move('app.log', 'chapter.md');
      await scene.pause();
      await scene.run('sed -i s/hour/day/ chapter.md', () => scene.save('chapter.md', 'a day'));
    },
    'an hour',
    '',
  ],
  [
    'and moved it, before a command changes it',
    async (scene) => {
      scene.save('app.log', 'an hour');
      await scene.pause();
      await scene.run('ls');
      scene.move('app.log', 'chapter.md');
      await scene.pause();
      await scene.run('sed -i s/hour/day/ chapter.md', () => scene.save('chapter.md', 'a day'));
    },
    'an hour',
    '',
  ],
])('an undo after somebody saved a file %s', async (_when, work, text, question) => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  await work(scene);
  const { id, threadId } = await turns.finish(scene.turn);
  const now = () => readFileSync(join(turns.project, 'chapter.md'), 'utf8');
  const latest = now();
  // The plan is asked for first, as it describes what an undo would do to the files as they are
  // now. Going to `after` then has to bring back `latest`, including what the user saved after the
  // agent.
  expect(warningsOf(await turns.checkpoints.planUndo(TEST_PROJECT, threadId, id, 'before'))).toBe(question);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  expect(now()).toBe(text);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'after');
  expect(now()).toBe(latest);
});

test.concurrent('what an agent changes in files that the user has moved meanwhile goes back where they are now', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  await scene.run('echo 1 > app.log', () => scene.save('app.log', '1'));
  await scene.pause();
  scene.move('chapter.md', 'intro.md');
  await scene.pause();
  await scene.run('sed -i s/one/two/ intro.md', () => {
    // Replaces the file instead of writing into it, as `sed -i` does, so the file cannot simply be
    // followed by its identity on the disk.
    scene.remove('intro.md');
    scene.save('intro.md', 'two');
  });
  await scene.pause();
  scene.move('data', 'raw');
  await scene.pause();
  await scene.replace('raw/a.csv', 'by the agent');
  scene.move('app.log', 'old.log');
  await scene.pause();
  const done = await turns.finish(scene.turn);
  // The card uses the present names: chapter.md has become intro.md, app.log old.log and data raw.
  // raw/b.csv has moved along, but the agent did not change it, so it is missing.
  expect(listed(done)).toEqual(['intro.md', 'old.log', 'raw/a.csv']);
  await turns.checkpoints.undoTurn(TEST_PROJECT, done.threadId, done.id, 'before');
  const { project } = turns;
  // The first three get their starting texts back where they are now, and b.csv keeps its `2`. The
  // check after this makes sure that no old name returns.
  expect(
    ['intro.md', 'old.log', 'raw/a.csv', 'raw/b.csv'].map((path) => readFileSync(join(project, path), 'utf8')),
  ).toEqual(['one', '0', '1', '2']);
  expect(['app.log', 'chapter.md', 'data'].filter((path) => existsSync(join(project, path)))).toEqual([]);
});

test.concurrent('an undo loses no file where the user has numbered them anew', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  await scene.replace('data/b.csv', 'by the agent');
  await scene.run('ls');
  // b.csv has to make way before a.csv takes its name. Afterwards c.csv holds the agent's text and
  // b.csv the `1` that belonged to a.csv.
  scene.move('data/b.csv', 'data/c.csv');
  scene.move('data/a.csv', 'data/b.csv');
  await scene.pause();
  await scene.run('ls');
  await scene.run('sed -i s/by/BY/ data/c.csv', () => scene.save('data/c.csv', 'BY the agent'));
  const done = await turns.finish(scene.turn);
  expect(listed(done)).toEqual(['data/c.csv']);
  await turns.checkpoints.undoTurn(TEST_PROJECT, done.threadId, done.id, 'before');
  const texts = ['a', 'b', 'c'].map((name) => join(turns.project, `data/${name}.csv`));
  // The `2` returns to c.csv, where the changed file is now. Written to its old name b.csv, it
  // would overwrite the `1`. `false` stands for a.csv, which no longer exists.
  expect(texts.map((path) => existsSync(path) && readFileSync(path, 'utf8'))).toEqual([false, '1', '2']);
});

test.concurrent('an undo leaves a file that the user has moved while the disk was full', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  scene.edit('chapter.md');
  await scene.run('ls');
  // The name of the file to block contains the id of the running turn, so it has to be looked up.
  // A folder in that place makes writing fail, much as a full disk would.
  const { activeTurnId } = turns.recordOf(scene.turn);
  // Where the app writes first what it keeps of the turn.
  mkdirSync(join(getProjectPath(TEST_PROJECT), 'running-turns', `${activeTurnId}.tmp`));
  scene.move('chapter.md', 'intro.md');
  await scene.pause();
  const { id, threadId } = await turns.finish(scene.turn);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  // The agent's text stays in the moved file: the undo neither deletes intro.md nor puts an older
  // text there.
  expect(readFileSync(join(turns.project, 'intro.md'), 'utf8')).toBe('by the agent');
});

// Alone: the turns of other tests would let go of what this one holds.
test('a large file that a new script of the agent replaces is on the card, and comes back', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const large = join(turns.project, 'week.csv');
  writeFileSync(large, 'measured');
  // `truncateSync` also lengthens: it fills the file up to 17 MiB with zero bytes after
  // `measured`, which is why the first eight characters are enough to recognize it later.
  truncateSync(large, 17 * 1024 ** 2);
  const scene = await Scene.begin(turns);
  scene.edit('clean.py');
  await scene.pause();
  await scene.run('python3 clean.py', () => {
    // The new version arrives by a rename, so week.csv becomes a different file and the old
    // content is not written over in place. The command does not name week.csv; the script does
    // its work unseen.
    scene.save('week.csv.new', 'cleaned');
    scene.move('week.csv.new', 'week.csv');
  });
  const { changes, threadId, id } = await turns.finish(scene.turn);
  // Compares the bare paths, so whether the undo asks first is left open here.
  expect(changes.map(({ path }) => path)).toEqual(['clean.py', 'week.csv']);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  expect(readFileSync(large, 'utf8').slice(0, 8)).toBe('measured');
});

test('a large file that the agent deletes is its work alone, however soon the turn begins after the file was held', async () => {
  await using turns = await startTurns();
  const large = join(turns.project, 'week.csv');
  writeFileSync(large, 'measured');
  truncateSync(large, 17 * 1024 ** 2);
  // The clock stands still from then on.
  const now = Date.now.bind(Date);
  // More than one link means that the app has taken hold of the file by a hard link. Linking
  // changes the file's ctime, so from then on the clock shows that very moment in whole
  // milliseconds, and the turn seems to begin right then. Until that happens the real time is
  // returned.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => {
    const { nlink, ctimeMs } = lstatSync(large);
    return nlink > 1 ? Math.floor(ctimeMs) : now();
  });
  // The clock runs again as soon as the scene has begun, or has failed to, because the command
  // after it needs times that differ.
  const scene = await Scene.begin(turns).finally(() => clock.mockRestore());
  await scene.run('rm week.csv', () => scene.remove('week.csv'));
  expect(listed(await turns.finish(scene.turn))).toEqual(['week.csv']);
});

test('what a script that the agent has left running writes after the turn is on its card, and comes back', async () => {
  await using turns = await startTurns();
  let running: 'work' | 'service' | undefined;
  // `leftBy` reads the variable when it is called, so the test can change the answer later:
  // nothing at first, `work` once the script runs, and `service` before the next turn.
  turns.engine.state.agentProcesses = { ...NO_PROCESSES, leftBy: async () => running };
  const large = join(turns.project, 'week.csv');
  writeFileSync(large, 'measured');
  truncateSync(large, 17 * 1024 ** 2);
  writeFileSync(join(turns.project, 'list.txt'), 'first');
  const scene = await Scene.begin(turns);
  scene.save('notes.md');
  scene.edit('clean.py');
  await scene.pause();
  running = 'work';
  await scene.run('sed -i s/first/x/ *.txt; npm run dev & python3 clean.py &', () => scene.save('list.txt'));
  const { threadId, id } = await turns.finish(scene.turn);
  await scene.pause();
  // A save in the app is known to be the user's, so it stays off the card although a script of the
  // agent is at work.
  await scene.saveInApp('app.log', 'by the user');
  scene.save('week.csv.new', 'cleaned');
  scene.move('week.csv.new', 'week.csv');
  scene.save('chapter.md', 'by the script');
  // Now a server is all that is left. The turn that follows lists nothing, because what was
  // written before it belongs to the script of the first turn.
  running = 'service';
  expect(listed(await turns.finish(await turns.begin('thread')))).toEqual([]);
  // The card has grown since its turn was finished, so it is fetched again. The two files written
  // after the turn have the sign, while clean.py and list.txt were named during it.
  const done = (await turns.checkpoints.list(TEST_PROJECT, threadId)).find((turn) => turn.id === id);
  expect(done && listed(done)).toEqual(['chapter.md?', 'clean.py', 'list.txt', 'week.csv?']);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  expect(readFileSync(large, 'utf8').slice(0, 8)).toBe('measured');
});

test('what a script writes for longer is on the card of the turn at whose time it was, and what is saved beside a server on none', async () => {
  await using turns = await startTurns();
  let running: 'work' | 'service' | undefined = 'work';
  turns.engine.state.agentProcesses = { ...NO_PROCESSES, leftBy: async () => running };
  const scene = await Scene.begin(turns);
  await scene.run('python3 clean.py &');
  await turns.finish(scene.turn);
  await scene.pause();
  // No turn is running here, so between.md goes to the turn that left the script. during.md and
  // after.md go to the next one, which has begun by the time they are written.
  scene.save('between.md');
  const next = await turns.begin('thread');
  scene.save('during.md');
  await turns.finish(next);
  await scene.pause();
  scene.save('after.md');
  const cards = async () => (await turns.checkpoints.list(TEST_PROJECT, 'thread')).map(listed);
  const now = Date.now;
  // Sets the clock 11 minutes ahead, which spares the test a real wait. `now` was taken before the
  // spy, so the replacement does not call itself.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 11 * 60_000);
  await vi.waitFor(async () => expect(await cards()).toEqual([['after.md?', 'during.md?'], ['between.md?']]), 10_000);
  clock.mockRestore();
  // With a server left, or nothing, chapter.md is credited to nobody. The newest card comes first
  // in the list, so the two empty ones stand before the older two.
  running = 'service';
  await turns.finish(await turns.begin('thread'));
  await scene.pause();
  scene.save('chapter.md');
  running = undefined;
  await turns.finish(await turns.begin('thread'));
  expect(await cards()).toEqual([[], [], ['after.md?', 'during.md?'], ['between.md?']]);
});

test.concurrent('photos that the user copies beside a turn do not fill the memory', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  for (let number = 0; number < 12; number += 1) {
    scene.save(`${number}.jpg`);
    // Each photo grows to 10 MiB, which makes 120 MiB for the twelve of them.
    truncateSync(join(turns.project, `${number}.jpg`), 10 * 1024 ** 2);
  }
  await scene.pause();
  await scene.run('ls');
  const { watch } = turns.recordOf(scene.turn);
  // A look at the folder may still be under way, and `saved` could be incomplete until it ends.
  await watch?.look;
  const held = [...(watch?.saved.values() ?? [])].map(({ content }) => content.length);
  // Seven entries are held although twelve files were saved, so there is a bound to what is kept.
  // None of the photos is on the card either.
  expect(held).toHaveLength(7);
  expect(listed(await turns.finish(scene.turn))).toEqual([]);
});

test.concurrent('each of two threads has what it did, and neither what both may have done', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const { turn: waiting, save, remove } = scene;
  const [working, building] = [await turns.begin('working'), await turns.begin('building')];
  // Keeps a command of the first thread running while the second one works. As `sleep` only waits,
  // it must not make the other's files contested.
  const stopWaiting = await turns.command(waiting, 'sleep 45');
  await scene.run(
    './summarize.sh && rm -r data',
    () => {
      save('summary.md');
      remove('data');
    },
    working,
  );
  expect(listed(await turns.finish(working))).toEqual(['data/a.csv', 'data/b.csv', 'summary.md?']);

  // Whoever ends last takes nothing that the other had to leave.
  const built = await turns.command(building, 'make');
  // either.js appears while commands of two threads run that both name nothing, so neither card
  // gets it. theirs.md is written by a tool of the other thread that names it, and goes to that
  // thread with the sign.
  await scene.run('make test', () => {
    save('either.js');
    scene.edit('theirs.md', building);
  });
  built('');
  await turns.settle(building);
  stopWaiting('');
  await turns.settle(waiting);
  const [first, last] = [await turns.finish(building), await turns.finish(waiting)];
  expect([first, last].map(listed)).toEqual([['theirs.md?'], []]);
  // Neither card is silent about it.
  const told = (turn: TurnCheckpoint) =>
    toTurnCheckpointSummary(turn).notKept?.map(({ path, reason }) => [path, reason]);
  // A file that was left off both cards is reported by both, with `contested` as the reason.
  expect([first, last].map(told)).toEqual([[['either.js', 'contested']], [['either.js', 'contested']]]);
  // Whoever undoes one of them hears of what stays for that.
  const stays = async ({ threadId, id }: TurnCheckpoint) => {
    // Just a plan, which changes no file. It can therefore be asked for again after either.js is
    // removed, when the wording has to follow the new state.
    const { left } = await turns.checkpoints.planUndo(TEST_PROJECT, threadId, id, 'before');
    return leftInWords(left, 'this turn');
  };
  const perhapsAnothers = 'either.js stays as it is: another thread was at work, too, and may have written there.';
  expect([await stays(first), await stays(last)]).toEqual([perhapsAnothers, perhapsAnothers]);
  remove('either.js');
  expect(await stays(last)).toBe('either.js stays as it is: deleted, perhaps by another thread.');
});

test.concurrent('a file that the commands of two threads have changed is on both cards, whoever ends first', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const other = await turns.begin('other');
  // The two commands run one after the other and both name the file, so both threads have a claim,
  // and the sign shows that each has the other's work on top or beneath. They are finished in the
  // reverse order, which must not matter.
  await scene.run('sed -i s/one/two/ chapter.md', () => scene.save('chapter.md', 'two'));
  await scene.run('sed -i s/two/three/ chapter.md', () => scene.save('chapter.md', 'three'), other);
  expect(listed(await turns.finish(other))).toEqual(['chapter.md?']);
  expect(listed(await turns.finish(scene.turn))).toEqual(['chapter.md?']);
});

test.concurrent('a file that another thread writes again before the app has looked at it stays on the card', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const other = await turns.begin('other');
  const [end, endOther] = [
    await turns.command(scene.turn, 'sed -i s/one/two/ chapter.md'),
    await turns.command(other, 'sed -i s/two/three/ chapter.md'),
  ];
  scene.save('chapter.md', 'two');
  // A gate before each fingerprint: until `look` is called, the app cannot read a file. That
  // leaves room for the second thread to write before the first write has been looked at. The real
  // method is bound so that it keeps its `this`.
  const { promise: late, resolve: look } = Promise.withResolvers<void>();
  const fingerprint = turns.checkpoints.fingerprint.bind(turns.checkpoints);
  turns.checkpoints.fingerprint = async (...args) => {
    await late;
    return fingerprint(...args);
  };
  end('');
  // A busy machine hears of it late, and what is written after that is told apart by the time.
  await vi.waitFor(() => expect(turns.recordOf(scene.turn).pendingWindowScans?.size).toBe(1), 30_000);
  await scene.pause();
  scene.save('chapter.md', 'three');
  // Opened before the turns are settled, since a scan that waits at the gate could not finish.
  look();
  endOther('');
  await Promise.all([turns.settle(scene.turn), turns.settle(other)]);
  expect(listed(await turns.finish(other))).toEqual(['chapter.md?']);
  expect(listed(await turns.finish(scene.turn))).toEqual(['chapter.md?']);
});

test.concurrent('what the user saves in the app while a turn begins is no work of its first command', async () => {
  await using turns = await startTurns();
  await Scene.begin(turns);
  const { engine, project, begin, command, settle, finish } = turns;
  const save = engine.units['messages-write'].recordUserFileSave.bind(engine.units['messages-write']);
  // The save begins first, and within it a turn begins and starts a command before the file is
  // written. By time alone the write would be the command's, but it belongs to the save around it.
  const [late, end] = await save(join(project, 'chapter.md'), async () => {
    const turn = await begin('late');
    const running = await command(turn, 'make');
    writeFileSync(join(project, 'chapter.md'), 'by the user');
    return [turn, running] as const;
  });
  end('');
  await settle(late);
  expect(listed(await finish(late))).toEqual([]);
});

test.concurrent('what a program writes once a turn has looked at the files is no work of its agent', async () => {
  await using turns = await startTurns();
  const { checkpoints, engine, write, begin, finish } = turns;
  const looked = Promise.withResolvers<void>();
  const beginTurn = checkpoints.beginTurn.bind(checkpoints);
  // The wrapper runs the real `beginTurn` and then opens `looked`, even after a failure, so that
  // the hook below is not left waiting.
  vi.spyOn(checkpoints, 'beginTurn').mockImplementation((turn) => beginTurn(turn).finally(looked.resolve));
  engine.turnStarting.add(async () => {
    // Writes live.csv after the turn has looked at the files and while it is still starting, with
    // 50 ms on both sides to set the write apart from its neighbours.
    await looked.promise;
    await sleep(50);
    write('live.csv', '1');
    await sleep(50);
  });
  expect(listed(await finish(await begin('late')))).toEqual([]);
});

test.concurrent('a turn that goes on after a failure is asked about no file that it had written before', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const place = { projectId: TEST_PROJECT, threadId: 'again', projectPath: turns.project };
  // Both beginnings carry the same message id, so the second turn goes on with what the first had
  // left unfinished.
  const begin = { ...place, label: 'Again', sourceMessageId: 'message', includeGitMetadata: true };
  const end = async (status: 'failed' | 'completed', named: string) => {
    const { id: turnId } = await turns.checkpoints.beginTurn(begin);
    const since = Date.now();
    scene.save(named);
    // One call that named the file, running since just before it was written. This is the evidence
    // by which the file counts as the agent's.
    const runs = new Map([['call', { from: since, paths: [named] }]]);
    const authors = { since, runs, own: new Map<string, number>(), others: new Set<string>() };
    const options = {
      authors,
      ownThreadIds: new Set(['again', 'thread']),
      evidencedPaths: new Set(['report.md', named]),
    };
    return turns.checkpoints.completeTurn({ ...place, turnId, status, options });
  };
  expect(listed(await end('failed', 'report.md'))).toEqual(['report.md']);
  await scene.pause();
  // The card of the second attempt also covers report.md from the failed one, and without the
  // sign, although its own run names just summary.md.
  expect(listed(await end('completed', 'summary.md'))).toEqual(['report.md', 'summary.md']);
});

test.concurrent('a thread answers for those that work for it', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  // The second argument makes this a helper of the thread called `thread`, whose card has to take
  // in what the helper does.
  const helper = await turns.begin('helper', 'thread');
  await scene.run('make', () => scene.save('made.js'), helper);
  await scene.run('mv app.log old.log', () => scene.move('app.log', 'old.log'), helper);
  await scene.run('echo > chapter.md', () => scene.save('chapter.md', 'by the helper'), helper);
  await scene.run('echo > intro.md', () => scene.save('intro.md', 'by the helper'), helper);
  // The thread hands out the next task meanwhile.
  await scene.pause();
  // The helper edits while a command of its lead is running. Between two threads that belong
  // together this is no contest, so the file is certain on both cards.
  await scene.run('curl assign-task', () => scene.edit('summary.md', helper));
  await scene.pause();
  await scene.run('ls');
  expect(listed(await turns.finish(helper))).toEqual([
    'app.log',
    'chapter.md',
    'intro.md',
    'made.js?',
    'old.log',
    'summary.md',
  ]);
  scene.save('intro.md');
  await scene.run('echo > notes.md', () => scene.save('notes.md', 'by the agent'));
  await scene.pause();
  // Neither of them can have written this.
  scene.save('notes.md');
  await scene.pause();
  // The lead takes over the helper's six paths and adds its own notes.md. intro.md and notes.md
  // have the sign because somebody saved them after the agents, and made.js brings its doubt
  // along.
  expect(listed(await turns.finish(scene.turn))).toEqual([
    'app.log?',
    'chapter.md',
    'intro.md?',
    'made.js?',
    'notes.md?',
    'old.log',
    'summary.md',
  ]);
});

test.concurrent('a file that two workers wrote is the work of their lead, unless somebody else wrote there, too', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const [one, other] = [await turns.begin('one', 'thread'), await turns.begin('other', 'thread')];
  await scene.pause();
  // In the order one, other, one, each worker's text is followed by the other's. mixed.md also
  // gets a save by the user after both rounds of the first worker, which is what sets it apart
  // from page.md.
  for (const worker of [one, other, one]) {
    scene.edit('page.md', worker);
    scene.edit('mixed.md', worker);
    await scene.pause();
    // The text is the default one of `save`, but it is written during a command that names the
    // file, so it counts as the worker's.
    await scene.run('sed -i s/1/2/ chapter.md', () => scene.save('chapter.md'), worker);
    await scene.pause();
    if (worker === one) scene.save('mixed.md');
    await scene.pause();
  }
  await turns.finish(one);
  await turns.finish(other);
  expect(listed(await turns.finish(scene.turn))).toEqual(['chapter.md', 'mixed.md?', 'page.md']);
});

test.concurrent.each([
  ['still works', false],
  ['has ended', true],
])(
  'what a worker that %s wrote while its lead rested is on the card of the lead, and nothing of the user',
  async (_, isOver) => {
    await using turns = await startTurns();
    // The user is in a side chat with the lead.
    const side = { sessionId: 'side', projectId: TEST_PROJECT, threadId: 'thread', projectPath: turns.project };
    registerSession(turns.engine, { ...side, permissionLevel: 'auto_review', driverId: 'pi', ephemeral: true });
    // This session belongs to the lead's thread and is at work, yet the lead itself has to count
    // as resting once its own turn is over.
    turns.engine.sessionStatuses.set('side', { state: 'working' });
    const scene = await Scene.begin(turns);
    scene.edit('plan.md');
    const worker = await turns.begin('worker', 'thread');
    const first = await turns.finish(scene.turn);
    await scene.pause();
    scene.edit('page.md', worker);
    scene.edit('mixed.md', worker);
    await scene.run('echo > chapter.md', () => scene.save('chapter.md', 'by the worker'), worker);
    await scene.run('make', () => scene.save('made.js'), worker);
    await scene.pause();
    scene.save('mixed.md');
    scene.save('notes.md');
    await scene.pause();
    const written = ['chapter.md', 'made.js?', 'mixed.md?', 'page.md'];
    // The two rows differ in when this runs: before the lead begins its next turn, or after that
    // turn has ended. The card of the lead must be the same in both.
    const end = async () => {
      expect(listed(await turns.finish(worker))).toEqual(written);
      await scene.pause();
    };
    if (isOver) await end();
    // The worker's report wakes it.
    const next = await turns.begin('thread');
    scene.edit('review.md', next);
    // The new turn has just its own edit. What the worker wrote in between joins the lead's
    // earlier card, which is therefore fetched again below.
    expect(listed(await turns.finish(next))).toEqual(['review.md']);
    const card = (await turns.checkpoints.list(TEST_PROJECT, 'thread')).find(({ id }) => id === first.id);
    expect(card && listed(card)).toEqual([...written, 'plan.md']);
    if (!isOver) await end();
  },
);

test.concurrent('so is what it writes after a restart, before anybody has opened the lead', async () => {
  await using turns = await startTurns();
  const { engine, checkpoints } = turns;
  const scene = await Scene.begin(turns);
  scene.edit('plan.md');
  const { id } = await turns.finish(scene.turn);
  const card = async () => {
    const all = await checkpoints.list(TEST_PROJECT, 'thread');
    // At most one card has this id, so the result is its list of paths, or an empty list if there
    // is none.
    return all.filter((each) => each.id === id).flatMap(listed);
  };
  const restart = () => {
    // A new manager on the same database starts without what the old one held in memory. Removing
    // the session makes the lead a thread that nobody has opened since.
    Object.assign(engine, { checkpointManager: new CheckpointManager(engine.database) });
    engine.sessionRegistry.delete(scene.turn.sessionId);
  };
  restart();
  const worker = await turns.begin('worker', 'thread');
  await scene.pause();
  scene.edit('chapter.md', worker);
  await scene.pause();
  await turns.finish(worker);
  // The lead's card follows after the worker's turn has ended, so it is waited for. The diff has
  // to start at `one`, the text from before the worker's edit.
  await vi.waitFor(async () => expect(await card()).toEqual(['chapter.md', 'plan.md']), 10_000);
  expect(await checkpoints.getFileDiff(TEST_PROJECT, 'thread', id, 'chapter.md')).toMatchObject({ before: 'one' });
  restart();
  const other = await turns.begin('other', 'thread');
  await scene.pause();
  scene.edit('app.log', other);
  await scene.pause();
  // Its report wakes the lead before its turn has ended.
  expect(listed(await turns.finish(await turns.begin('thread')))).toEqual([]);
  // This time the worker is still busy when the lead begins again. The new turn stays empty, and
  // app.log joins the old card.
  expect(await card()).toEqual(['app.log', 'chapter.md', 'plan.md']);
  expect(await checkpoints.getFileDiff(TEST_PROJECT, 'thread', id, 'app.log')).toMatchObject({ before: '0' });
});

test.concurrent('what another thread writes beside a worker is not on the card of the lead', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const [worker, other] = [await turns.begin('worker', 'thread'), await turns.begin('other')];
  const { id } = await turns.finish(scene.turn);
  await scene.pause();
  // Played during the worker's `make`, so theirs.md falls into commands of both threads. The other
  // thread's command names it and `make` does not, so it reaches neither the worker's card nor the
  // lead's.
  const write = () => scene.run('echo > theirs.md', () => scene.save('theirs.md', 'by the other'), other);
  await scene.run('make', write, worker);
  scene.edit('page.md', worker);
  await scene.pause();
  await turns.finish(other);
  expect(listed(await turns.finish(worker))).toEqual(['page.md']);
  await scene.pause();
  const card = (await turns.checkpoints.list(TEST_PROJECT, 'thread')).find((each) => each.id === id);
  expect(card && listed(card)).toEqual(['page.md']);
});

test.concurrent('threads in separate work trees contest nothing', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const tree = `${turns.project}-tree`;
  scene.git('worktree', 'add', '-q', tree, 'feature');
  const place = { projectId: TEST_PROJECT, threadId: 'elsewhere', projectPath: tree };
  // Begun at the checkpoints directly, because this turn has to live in the other work tree and
  // not in the project's folder.
  const elsewhere = await turns.checkpoints.beginTurn({ ...place, label: 'Elsewhere', includeGitMetadata: true });
  // Who works for it there has no part in what the user saves here.
  turns.recordOf(await turns.begin('helper', 'thread')).projectPath = tree;
  scene.save('chapter.md');
  await scene.pause();
  await scene.run('make', () => scene.save('made.js'));
  // The same name in another tree is another file. Each turn lists its own made.js, with the sign
  // because nothing names it, and neither is left out as contested.
  writeFileSync(join(tree, 'made.js'), 'in the other tree');
  expect(listed(await turns.finish(scene.turn))).toEqual(['made.js?']);
  const options = { contestedDiff: false };
  const done = await turns.checkpoints.completeTurn({ ...place, turnId: elsewhere.id, status: 'completed', options });
  expect(listed(done)).toEqual(['made.js?']);
});

test.concurrent('a part of a project that is opened as another one has the same files', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  const { turn: whole } = scene;
  // Registers the folder data as a project of its own, so two projects now cover the same files
  // under different relative paths.
  turns.engine.database.run(
    `INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('part', 'Part', ?, 70, 0, 0)`,
    join(turns.project, 'data'),
  );
  const part = await turns.begin('part', undefined, 'part');
  await scene.pause();
  const write = (turn: ScriptedTurn, path: string) => {
    // The absolute path suits both turns, whose folders differ.
    const end = turn.tool('Write', { file_path: join(turns.project, path) });
    scene.save(path, 'by the agent');
    end('ok');
  };
  // Twice a tool of one project writes while a command of the other runs. The tool names its file,
  // so the file goes to that turn alone and without the sign.
  await scene.run('make', () => write(part, 'data/a.csv'));
  await scene.pause();
  await scene.run('make', () => write(whole, 'data/b.csv'), part);
  await scene.pause();
  await scene.run('make', () => scene.save('made.js'));
  await scene.pause();
  await scene.run('make', () => scene.save('data/made.js'), part);
  const ends = [await turns.finish(part), await turns.finish(whole)];
  // The paths are relative to each project: a.csv is data/a.csv seen from the part. The two
  // made.js are different files, one in the outer folder and one in data.
  expect(ends.map(listed)).toEqual([
    ['a.csv', 'made.js?'],
    ['data/b.csv', 'made.js?'],
  ]);

  // What the user takes back in the one is no work of who runs something in the other.
  const next = await turns.begin('next');
  await scene.pause();
  const [{ threadId, id }] = ends as [TurnCheckpoint, TurnCheckpoint];
  const changeFiles = async () => {
    rmSync(join(turns.project, 'data/b.csv'));
    scene.save('data/pasted.csv');
  };
  await scene.run(
    'make',
    async () => {
      await turns.checkpoints.undoTurn('part', threadId, id, 'before');
      // The last argument tells which files the callback has changed, relative to the part.
      // Together with the undo it puts three changes into the time of a command, and none of them
      // may end up on that turn's card.
      await changeByHand(turns.checkpoints, 'part', join(turns.project, 'data'), changeFiles, () => [
        'b.csv',
        'pasted.csv',
      ]);
    },
    next,
  );
  expect(readFileSync(join(turns.project, 'data/a.csv'), 'utf8')).toBe('1');
  expect(listed(await turns.finish(next))).toEqual([]);
});

test('a project whose folder is a link is one like any other', async () => {
  await using turns = await startTurns();
  const link = `${turns.project}-link`;
  symlinkSync(turns.project, link);
  // There is no condition, so each project in this test's database gets the link as its folder.
  turns.engine.database.run('UPDATE projects SET path = ?', link);
  const turn = await turns.begin('thread');
  // One file is named by way of the link and one by the real folder. Both must come out as the
  // same kind of relative path and without doubt, for which `unnamedPaths` is undefined and not an
  // empty list.
  for (const [folder, name] of [
    [link, 'a.txt'],
    [turns.project, 'b.txt'],
  ] as const) {
    const end = turn.tool('write', { path: join(folder, name), content: name });
    turns.write(name, name);
    end('');
  }
  const { changes, unnamedPaths } = await turns.finish(turn);
  expect([changes.map(({ path }) => path), unnamedPaths]).toEqual([['a.txt', 'b.txt'], undefined]);
});

test.concurrent('a file that the turn has moved comes back although the user has put another in its old place', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  await scene.run('mv chapter.md old.md', () => scene.move('chapter.md', 'old.md'));
  await scene.pause();
  // The agent's move has freed the name chapter.md, and the user's app.log takes it. Going back
  // now needs a place that is occupied.
  scene.move('app.log', 'chapter.md');
  await scene.pause();
  await scene.run('ls');
  const { id, threadId } = await turns.finish(scene.turn);
  const plan = await turns.checkpoints.planUndo(TEST_PROJECT, threadId, id, 'before');
  // The undo asks about both names, since it would also move the user's file. They are sorted
  // because their order does not matter here.
  expect(plan.unnamed.toSorted()).toEqual(['app.log', 'chapter.md']);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  // Both files return to their first names with their own texts, and neither overwrites the other.
  expect(['chapter.md', 'app.log'].map((path) => readFileSync(join(turns.project, path), 'utf8'))).toEqual([
    'one',
    '0',
  ]);
});

test.concurrent('a folder that the agent has moved after it had written there goes back whole', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  // The agent writes before it moves the folder, so the old text belongs to data/a.csv while the
  // file is at raw/a.csv when the undo begins.
  await scene.replace('data/a.csv', 'by the agent');
  await scene.run('mv data raw', () => scene.move('data', 'raw'));
  const { id, threadId } = await turns.finish(scene.turn);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  const texts = ['data/a.csv', 'data/b.csv'].map((path) => readFileSync(join(turns.project, path), 'utf8'));
  // The second half looks for leftovers: no copy may remain in raw once the files are back in
  // data.
  expect([texts, ['a', 'b'].filter((name) => existsSync(join(turns.project, `raw/${name}.csv`)))]).toEqual([
    ['1', '2'],
    [],
  ]);
});

test.concurrent('an undo brings no old name back of a file that the user has discarded and then renamed', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  // Tells of a change by the user without any difference in the file, which is how it looks after
  // a discard.
  await turns.checkpoints.noteUserChanges(TEST_PROJECT, turns.project, ['chapter.md']);
  await scene.run('ls');
  scene.move('chapter.md', 'intro.md');
  await scene.pause();
  await scene.run('ls');
  await scene.replace('intro.md', 'by the agent');
  await scene.run('make', () => scene.save('notes.md'));
  const { id, threadId } = await turns.finish(scene.turn);
  await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
  // The agent's write is taken back under the name that the user gave. An undo that went by the
  // name at the start of the turn would make chapter.md anew beside it.
  expect(readFileSync(join(turns.project, 'intro.md'), 'utf8')).toBe('one');
  expect(existsSync(join(turns.project, 'chapter.md'))).toBe(false);
});

test.concurrent.each([
  ['a command', 'make clean'],
  ['one that names them', 'rm notes.md draft.md'],
])(
  'files come back that the user has written in during the turn and %s then deletes or discards',
  async (_which, command) => {
    await using turns = await startTurns();
    turns.engine.state.agentProcesses = { ...NO_PROCESSES };
    const scene = await Scene.begin(turns);
    scene.save('notes.md');
    // notes.md is the user's alone, whereas these two hold a text that builds on the agent's. The
    // undo has to treat both kinds alike.
    for (const path of ['draft.md', 'app.log']) {
      scene.edit(path);
      await scene.pause();
      await scene.saveInApp(path, 'by both');
    }
    await scene.pause();
    await scene.run('ls');
    await scene.run(command, () => {
      ['notes.md', 'draft.md'].forEach(scene.remove);
      // The checkout puts app.log back to the committed `0`, so `by both` is gone from the folder
      // by then.
      scene.git('checkout', '-q', 'app.log');
    });
    const { id, threadId } = await turns.finish(scene.turn);
    await turns.checkpoints.undoTurn(TEST_PROJECT, threadId, id, 'before');
    const texts = ['notes.md', 'draft.md', 'app.log'].map((path) => readFileSync(join(turns.project, path), 'utf8'));
    // The undo goes back to just before the command and not to the start of the turn, where two of
    // the files did not exist. The agent's share in `by both` stays, because the user had saved on
    // top of it.
    expect(texts).toEqual(['by the user', 'by both', 'by both']);
  },
);

test.concurrent('an undo names what it leaves where the user has saved a file that a command had changed beside another thread', async () => {
  await using turns = await startTurns();
  const scene = await Scene.begin(turns);
  // This command is not ended before the undo is planned, so the other thread remains a possible
  // author of what changes meanwhile.
  await turns.command(await turns.begin('other'), 'make test');
  await scene.run('make', () => scene.save('chapter.md', 'by the agent'));
  await scene.saveInApp('chapter.md', 'by both');
  const { id, threadId } = await turns.finish(scene.turn);
  const { left } = await turns.checkpoints.planUndo(TEST_PROJECT, threadId, id, 'before');
  // The plan has to name chapter.md among what it leaves, although the user's save came on top of
  // the agent's text.
  expect(left.map(({ path }) => path)).toEqual(['chapter.md']);
});

test.concurrent('a file is written whole only once its agent has read what the user has saved meanwhile', async () => {
  await using turns = await startTurns();
  const { turn, save, saveInApp, pause } = await Scene.begin(turns);
  const path = join(turns.project, 'chapter.md');
  const answerTo = async (id: string, input: { path: string; content?: string; edits?: [] }) => {
    const end = turn.tool('write', input);
    const messageID = turn.transcript.at(-1)?.id ?? '';
    const [patterns, metadata, tool] = [[input.path], { input }, { messageID, callID: `${messageID}-call` }];
    const permission = { id, sessionId: turn.sessionId, permission: 'write', patterns, metadata, tool };
    turn.emit({ type: 'permission.asked', sessionId: turn.sessionId, permission });
    // Until the reply has arrived, `find` gives undefined and reading `reply` throws, whereupon
    // `waitFor` tries again.
    const reply = await vi.waitFor(() => turns.driver.replies.find(({ requestId }) => requestId === id)!.reply);
    end('', reply === 'once' ? 'completed' : 'error');
    return reply;
  };
  // Runs once for a save outside the app and once for one inside it. The request for .mcp.json
  // waits for the user, who saves the file meanwhile and then grants it. The agent still hears
  // `reject`, since its whole new content knows nothing of that save.
  for (const [id, saveIt] of Object.entries({ elsewhere: save, 'in-app': saveInApp })) {
    // Not awaited yet, as the reply depends on what the next lines do.
    const answer = answerTo(id, { path: join(turns.project, '.mcp.json'), content: '{}' });
    await vi.waitFor(() => expect(turns.engine.state.pendingPermissions.size).toBe(1), 10_000);
    await saveIt('.mcp.json', `{ "mcpServers": {} } // ${id}`);
    await pause();
    await turns.engine.replyPermission(TEST_PROJECT, id, 'once');
    expect([id, await answer]).toEqual([id, 'reject']);
  }
  const read = () => turn.tool('read', { path: 'chapter.md' })('');
  read();
  expect(await answerTo('first', { path, content: 'polished' })).toBe('once');
  await saveInApp('chapter.md', 'an hour');
  await pause();
  // An edit of a part leaves the rest of the file alone, so it is granted although the agent has
  // not read the user's latest text.
  expect(await answerTo('a part', { path, edits: [] })).toBe('once');
  symlinkSync(turns.project, `${turns.project}-link`);
  // The same file by another path. The app has to see that it is the one the user has saved since
  // the agent's last reading, so the whole text is refused.
  const byLink = join(`${turns.project}-link`, 'chapter.md');
  expect(await answerTo('the old text', { path: byLink, content: 'polished' })).toBe('reject');
  await saveInApp('chapter.md', 'two hours');
  await pause();
  // Reading again acquaints the agent with `two hours`, and after that writing the whole file is
  // granted.
  read();
  expect(await answerTo('the new text', { path, content: 'two hours, polished' })).toBe('once');
});

test.concurrent('an edit whose failure is told only after its turn takes nothing that the user has saved since', async () => {
  await using turns = await startTurns();
  turns.engine.state.agentProcesses = { ...NO_PROCESSES };
  const scene = await Scene.begin(turns);
  scene.edit('notes.md');
  // Started but left without an end, so the turn finishes while the outcome of this edit is still
  // open.
  const fail = scene.turn.tool('Write', { file_path: 'chapter.md' });
  const { threadId } = await turns.finish(scene.turn);
  await scene.pause();
  scene.save('chapter.md');
  // The failure arrives after the user's save of the same file. The card must stay at notes.md,
  // since the edit has written nothing.
  fail('', 'error');
  await scene.pause();
  expect((await turns.checkpoints.list(TEST_PROJECT, threadId)).map(listed)).toEqual([['notes.md']]);
});
