// Plays an agent, another one and the user who work in one folder, and takes turns back: a process that `play.ts` starts.
import { during, pass } from './clock.ts';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { canGoAnyway } from '../../src/lib/types/turn-undo.ts';
import { startTurns } from '../../src/main/chat/chat-engine/changes/test-turns.ts';
import type { ScriptedTurn } from '../../src/main/chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT } from '../../src/main/chat/chat-engine/test-engine.ts';
import { changeByHand, gitByHand, moveByHand } from '../../src/main/checkpoints/changes-by-hand.ts';
import { playWhenAsked } from '../support/players.ts';
import { another, type Fault, one } from '../support/plays.ts';
import { type Change, CHANGES, type Step } from './deeds.ts';
import { Folder, undoOf } from './folder.ts';
import { type EndedTurn, type Move, REDO_TRUTHS, UNDO_TRUTHS } from './truths.ts';

/** Longer than it takes to tell a command's work from what somebody does right before or after it. */
const A_WHILE_MS = 700;

/**
 * Lives from the first change of an agent until it rests. `found` and `since` are from before the
 * turn began and go on into its `EndedTurn`.
 */
interface RunningTurn extends Pick<EndedTurn, 'name' | 'found' | 'since'> {
  turn: ScriptedTurn;
  /** Of a command that still runs. */
  end?: ((output: string) => void) | undefined;
}

/**
 * Keeps two accounts of the same files: the app's, through `#turns`, and its own in `#folder`, by
 * which the truths judge the app. A deed changes files and then calls `#note`, which puts whatever
 * is new down to one name. So no deed may leave a change unnoted, or the next one gets the blame.
 */
class Play {
  readonly did: string[] = [];
  readonly #turns: Awaited<ReturnType<typeof startTurns>>;
  readonly #folder: Folder;
  /**
   * By who acts, such as `the agent`, so nobody has two turns at once.
   */
  readonly #running = new Map<string, RunningTurn>();
  /**
   * In the order in which they ended. Undone turns stay, since they can be undone further or done
   * again.
   */
  readonly #ended: EndedTurn[] = [];
  /**
   * Shared by lines and turns, so that no number comes twice.
   */
  #drawn = 0;

  constructor(turns: Awaited<ReturnType<typeof startTurns>>) {
    this.#turns = turns;
    this.#folder = new Folder(turns.project);
    mkdirSync(this.#folder.at('data'));
    for (const path of ['a.md', 'old.txt', 'data/a.md', 'data/b.md'])
      writeFileSync(this.#folder.at(path), `${this.#line('user')}\n`);
    // Nobody asks whether this is the right folder.
    writeFileSync(this.#folder.at('.editorconfig'), '');
    // Makes `user 1` to `user 4` lines of the user before any turn begins. The record skips names
    // that start with a dot, so `.editorconfig` is not in it.
    this.#folder.look('user');
  }

  async act([deed, pick]: Step): Promise<void> {
    // `another agent moves a file` becomes `another agent` and `moves a file`. For rests, undos
    // and redos the lookup below finds no change, and those branches don't use it.
    const [, who = '', what] = /^(the user|the agent|another agent) (.*)$/.exec(deed) ?? [];
    const change = CHANGES[what as keyof typeof CHANGES];
    if (what === 'rests') await this.#rest(who);
    else if (what === 'undoes a turn') await this.#undo(pick);
    else if (what === 'undoes a file') await this.#undo(pick, true);
    else if (what === 'does a turn again') await this.#redo(pick);
    else if (who === 'the user') await this.#changeAsUser(change.plan(this.#folder, pick, this.#line('user')), pick);
    else await this.#changeAsAgent(who, pick, (line) => change.plan(this.#folder, pick, line));
  }

  /** That nobody else writes. */
  #line(author: string): string {
    // Gives `user 5`, or `turn-7 8` for a line of a turn. The truths know the user's lines by the
    // `user ` at the start.
    return `${author} ${(this.#drawn += 1)}`;
  }

  #note(by: string, what: string): void {
    // What the user writes while a command runs could be the command's work as well, so new lines
    // count as doubtful then.
    this.#folder.look(by, by === 'user' && [...this.#running.values()].some(({ end }) => end));
    this.did.push(`${by}: ${what}`);
  }

  async #changeAsUser(change: Change | undefined, pick: number): Promise<void> {
    if (!change) return;
    const { command, writes, takes, place } = change;
    const { checkpoints, engine, project } = this.#turns;
    const run = async () => attempt(change);
    const isThere = (path: string) => existsSync(this.#folder.at(path));
    // A third draw, as the first two chose the file and its place. What would land on an existing
    // place stays outside the app, and so does what adds to git.
    const isInApp = another(another(pick)) < 0.5 && !(place && isThere(place)) && !command.includes('git add');
    if (!isInApp) await run();
    else if (writes && isThere(writes))
      await during(engine.units['messages-write'].recordUserFileSave(this.#folder.at(writes), run));
    else if (takes && place && command.includes('mv '))
      await during(
        moveByHand(checkpoints, TEST_PROJECT, project, takes, async () => {
          await run();
          // It can't have landed one folder deeper, because `isInApp` is false when the place
          // exists already.
          return { path: place };
        }),
      );
    else if (command.startsWith('git')) await during(gitByHand(checkpoints, TEST_PROJECT, project, run));
    else
      await during(changeByHand(checkpoints, TEST_PROJECT, project, run, () => [writes ?? place ?? takes ?? 'empty']));
    this.#note('user', `${command}${isInApp ? ' (in the app)' : ''}`);
  }

  async #changeAsAgent(who: string, pick: number, plan: (line: string) => Change | undefined): Promise<void> {
    const running = this.#running.get(who) ?? (await this.#begin(who));
    const { turn, name } = running;
    // Planned only after the turn has begun, since the line carries the turn's name. If nothing
    // can be planned, the turn runs on without a change.
    const change = plan(this.#line(name));
    if (!change) return;
    const { command, writes } = change;
    // For a write with no command running: below 0.5 it is a tool, below 0.75 a command that names
    // the file, below 0.9 a script that names nothing, and from there a script that is left
    // running. Other changes are never a tool.
    const way = another(another(pick));
    // A command left running by an earlier step does the work itself in six of ten cases;
    // otherwise it ends before something new starts.
    if (running.end && way < 0.6) {
      attempt(change);
      return this.#note(name, `${command} (in the command that still runs)`);
    }
    await this.#endCommand(running);
    if (writes && way < 0.5) {
      const end = turn.tool('Write', { file_path: writes });
      attempt(change);
      end('ok');
      return this.#note(name, `${command} (by a tool)`);
    }
    const told = way < 0.75 ? command : './work.sh';
    running.end = await during(this.#turns.command(turn, told));
    await pass(A_WHILE_MS);
    attempt(change);
    if (way < 0.9) await this.#endCommand(running);
    this.#note(name, told === command ? command : `${command} (by ${told})`);
  }

  async #begin(who: string): Promise<RunningTurn> {
    const name = this.#line('turn').replace(' ', '-');
    // Taken before the turn starts. `look` puts a new map in place of the old one instead of
    // changing it, so `found` stays as it was.
    const { entries: found, changes } = this.#folder;
    const running: RunningTurn = {
      name,
      found,
      since: changes.length,
      turn: await during(this.#turns.begin(who.replace(' ', '-'))),
    };
    this.#running.set(who, running);
    await pass(A_WHILE_MS);
    return running;
  }

  async #endCommand(running: RunningTurn): Promise<void> {
    running.end?.('');
    running.end = undefined;
    await during(this.#turns.settle(running.turn));
  }

  async #rest(who: string): Promise<void> {
    const running = this.#running.get(who);
    if (!running) return;
    // The next change by the same agent then begins a new turn.
    this.#running.delete(who);
    await this.#endCommand(running);
    const { name, found, since, turn } = running;
    const { id, threadId, changes } = await during(this.#turns.finish(turn));
    const paths = changes.map(({ path }) => path);
    this.#ended.push({ name, found, since, id, threadId, paths });
    this.#note(name, `rests, and has ${listed(paths)} on its card`);
  }

  /** As the window offers it: all, only what is surely the turn's, what somebody changed since, or a single file. */
  async #undo(pick: number, isOfFile = false): Promise<void> {
    // Mostly one of the last.
    const ended = this.#ended.at(-1 - Math.floor(pick ** 2 * this.#ended.length));
    const file = isOfFile ? one(ended?.paths ?? [], another(pick)) : undefined;
    if (!ended || (isOfFile && !file)) return;
    const { name, threadId, id } = ended;
    const turn = [TEST_PROJECT, threadId, id, 'before'] as const;
    const plan = await during(this.#turns.checkpoints.planUndo(...turn, file ? { paths: [file] } : undefined));
    // Files that the plan doesn't count as the turn's alone; the truths excuse what gets lost
    // there.
    const asked = new Set([...plan.shared, ...plan.unnamed]);
    const changed = plan.left.filter(canGoAnyway).map(({ path }) => path);
    const way = another(pick);
    // With a draw of 0.9, only the files changed since go back, whatever stands in them now. If
    // there are none, the same draw takes what is surely the turn's.
    const anyway = way > 0.8 && changed.length > 0;
    const paths = anyway ? changed : way > 0.6 ? plan.sure : plan.paths;
    if (paths.length === 0) return;

    // Has to come before the undo, because `#note` changes the lines in place.
    const move = this.#beforeMove(ended, file);
    const { left } = await during(this.#turns.checkpoints.undoTurn(...turn, { paths, anyway }));
    const told = new Set([
      ...[...left, ...plan.left, ...plan.notKept].map(({ path }) => path),
      ...plan.lostVersions,
      ...plan.paths.filter((path) => !paths.includes(path)),
    ]);
    // Noted under a name of its own, so that the record can tell a line the undo took from one the
    // turn took. The truths need the entries that this refreshes.
    this.#note(
      undoOf(name),
      `${listed(paths)}${anyway ? ' anyway' : ''}; told of ${listed(told)}, asked about ${listed(asked)}`,
    );
    const { folder, lines } = move;
    const { from, to, back } = ended.undone ?? {};
    // Undoing one file after another counts as one undo: if nothing has changed since the last,
    // `from` stays where the first began. The maps are compared by identity, which works because
    // `look` keeps the old map when it finds no change.
    ended.undone = {
      from: from && to === folder.before ? from : folder.before,
      to: folder.entries,
      back: new Set([
        ...(back ?? []),
        ...lines.flatMap(({ text, takenBy }) => (takenBy && folder.has(text) ? text : [])),
      ]),
    };
    // Whoever undoes anyway has accepted the losses, so there is nothing to hold against the app.
    if (!anyway) findFault(UNDO_TRUTHS, { ...move, told, asked });
    // Who has agreed to that once isn't asked again.
    const agreed = asked.intersection(new Set(paths));
    // Doubtful lines drop out of the truths about the user's words, so a later undo isn't blamed
    // for them.
    for (const [text, line] of folder.lines)
      if (anyway ? !folder.has(text) : line.takenBy === name && !agreed.isDisjointFrom(line.places))
        line.isDoubtful = true;
  }

  /**
   * Copies the lines, or `takenBy` would already tell the state after the move.
   */
  #beforeMove(turn: EndedTurn, file?: string): Omit<Move, 'told' | 'asked'> {
    const lines = Array.from(this.#folder.lines, ([text, line]) => ({ text, ...line }));
    return { turn, file, lines, folder: this.#folder };
  }

  async #redo(pick: number): Promise<void> {
    const undone = this.#ended.filter((each) => each.undone);
    // Squaring favours the latest: with 8 undone turns, a pick of 0.5 gives 0.25 × 8 = 2 and so
    // the third from the end. With none, `at(-1)` is undefined and the step does nothing.
    const ended = undone.at(-1 - Math.floor(pick ** 2 * undone.length));
    if (!ended) return;
    const { name, threadId, id } = ended;
    const turn = [TEST_PROJECT, threadId, id, 'after'] as const;
    const { paths, left } = await during(this.#turns.checkpoints.planUndo(...turn));
    const move = this.#beforeMove(ended);
    const done = await during(this.#turns.checkpoints.undoTurn(...turn, { paths }));
    const told = new Set([...left, ...done.left].map(({ path }) => path));
    this.#note(name, `comes again with ${listed(paths)}; told of ${listed(told)}`);
    findFault(REDO_TRUTHS, { ...move, told, asked: new Set() });
    // Only after the truths, which read `undone` from this same object.
    ended.undone = undefined;
  }
}

const listed = (paths: Iterable<string>): string => [...paths].join(', ') || 'nothing';

/** It may fail, as in a terminal. */
function attempt({ run }: Change): void {
  // Whatever was done before the failure stays and gets noted, such as a folder made for a move
  // that then failed.
  try {
    run();
  } catch {}
}

class BrokenTruth extends Error {
  readonly truth: string;
  constructor(truth: string, what: string) {
    super(what);
    this.truth = truth;
  }
}

/**
 * Stops at the first find, as the truths are generators that go no further than asked.
 */
function findFault(truths: typeof UNDO_TRUTHS, move: Move): void {
  for (const [truth, find] of Object.entries(truths)) for (const what of find(move)) throw new BrokenTruth(truth, what);
}

async function playSteps(steps: readonly Step[]): Promise<Fault | undefined> {
  const turns = await during(startTurns());
  try {
    const play = new Play(turns);
    for (const [at, step] of steps.entries()) {
      try {
        await play.act(step);
        await pass(A_WHILE_MS + step[2]);
      } catch (error) {
        // An error that is no broken truth is a fault of its own kind, reported with its stack.
        const broken = error instanceof BrokenTruth ? error.truth : 'nothing fails';
        const what = error instanceof BrokenTruth ? error.message : String((error as Error).stack);
        return { broken, what, at, did: play.did };
      }
    }
    return undefined;
  } finally {
    // Also after a fault, which returns from within the loop.
    await during(turns[Symbol.asyncDispose]());
  }
}

playWhenAsked(playSteps);
