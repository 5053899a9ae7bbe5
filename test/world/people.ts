/*
 * Gathers the deeds that a day may consist of, each with a weight, and plans such a day from a
 * seed. A deed gets a number, pick, which settles what it leaves open, such as the thread, the
 * scope or the card. It acts through the workspace or by requests to the app, and keeps
 * computer.journal in step with what must hold afterwards. Where a deed changes a file itself, the
 * old entry goes first and the new one follows the write, as the app may end in between. Many
 * sends and stops are not awaited, so that later deeds fall into running turns.
 */
import { globSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { isAsk } from '../../src/lib/conversation/asks.ts';
import { textOfParts } from '../../src/lib/conversation/text-of-parts.ts';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { TurnCheckpointSummary } from '../../src/lib/types/checkpoint.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot, type ScopeBucket } from '../../src/lib/types/scope.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { NOT_UNDONE } from '../../src/lib/types/turn-undo.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import type { Changes } from '../../src/pages/changes/changes.ts';
import { isUndone } from '../../src/pages/changes/turn-parts.ts';
import { another, one, planSteps } from '../support/plays.ts';
import { OUTAGES } from './agent.ts';
import { ASSISTANT_DEEDS } from './assistants.ts';
import { deed, type Happening, isAtWork, inOpenThread, toAnyThread } from './deeds.ts';
import { MACHINE_DEEDS } from './elsewhere.ts';
import { isAsMade, readText, ownWordsIn } from './journal.ts';
import { DESIGN_DEEDS } from './designs.ts';
import { NOTE_DEEDS } from './notes.ts';
import { PAWN_DEEDS } from './pawns.ts';
import { RECORDING_DEEDS } from './recordings.ts';
import { SERVER_DEEDS } from './servers.ts';
import { beginMessage, noteEarlier, replace, send, shownOf } from './sending.ts';
import { AGENTS, type World } from './world.ts';

const NIGHT_MS = 10 * 3_600_000;

/** To the files of a turn, while no agent works. */
const toTurn = (
  weight: number,
  isMeant: (turn: TurnCheckpointSummary) => boolean,
  run: (world: World, changes: Changes, turn: TurnCheckpointSummary) => Promise<void>,
) =>
  deed(weight, async (world, pick) => {
    // The turns are those of the open thread. With none open, nothing happens.
    const changes = world.workspace.open.get()?.changes;
    const turn = one((changes?.turns.get() ?? []).filter(isMeant), pick);
    // Assistants write, too.
    const isBusy = [...world.workspace.threads.all.get().values()].some(isAtWork);
    if (changes && turn && !isBusy) await run(world, changes, turn);
  });

/**
 * Runs a deed on one of the work trees, or does nothing where there is none. The async wrapper
 * makes a synchronous throw a rejection as well, so that notices.attempt gets both alike.
 */
const toWorktree = (weight: number, run: Happening<[ScopeBucket]>) =>
  deed(weight, async (world, pick) => {
    const scope = one(worktreesOf(world), pick);
    if (!scope) return;
    await world.workspace.notices.attempt(async () => run(world, pick, scope));
    // These deeds change scopes by direct requests, so the page loads them anew before another
    // deed picks from its list.
    await world.during(world.workspace.scopes.load(world.projectId));
  });

/** What people do, by the same functions as the buttons and keys of the page, and what happens to them. */
export const DEEDS = {
  'sends a message': deed(12, async (world, pick) => {
    const thread = one(world.listed, pick);
    if (!thread) return world.newThread();
    world.workspace.navigation.openThread(thread.id);
    await computer.play(30);
    // Not awaited, so that the next deeds happen while the turn is still going on.
    void send(world, pick, thread);
  }),
  'sends another at once': inOpenThread(6, (world, pick, thread) => void send(world, pick, thread)),
  'begins a message': toAnyThread(3, (world, _pick, thread) => beginMessage(world, thread)),
  'leaves a message for the next turn': inOpenThread(3, (world, pick, thread) => {
    if (isThreadBusyStatus(thread.status)) void send(world, pick, thread, {}, true);
  }),
  'sends an unread message after all': inOpenThread(2, (world, pick, thread) => {
    const message = oneUnread(world, pick);
    if (message?.unread !== 'stopped') return;
    const { journal } = computer;
    const text = textOfParts(message.parts);
    // Pressed again before the window has heard that it was read, it is not sent twice.
    const isSent = journal.sent.some(
      (each) => ownWordsIn(text).includes(each.word) && journal.isKnown(each, (app) => !processExists(app)),
    );
    // Only the note depends on isSent. The press itself goes to the app either way.
    if (!isSent) noteEarlier(world, thread, text);
    void world.workspace.unreadMessages.send(thread, message);
  }),
  'takes an unread message back': inOpenThread(1, (world, pick, thread) => {
    const message = oneUnread(world, pick);
    if (!message) return;
    computer.journal.noteBack(ownWordsIn(textOfParts(message.parts)), (app) => !processExists(app));
    void world.workspace.unreadMessages.takeBack(thread, message);
  }),
  'replies to an answer': inOpenThread(2, (world, pick, thread) => {
    const answers = shownOf(world).filter(({ role, completedAt }) => role === 'assistant' && completedAt);
    const answer = one(answers, pick);
    const excerpt = answer && textOfParts(answer.parts);
    if (excerpt) void send(world, pick, thread, { answers: { messageId: answer.id, speakerName: 'Pi', excerpt } });
  }),
  'writes a message anew': inOpenThread(2, (world, pick, thread) => {
    const asked = oneQuestion(world, pick, thread);
    const before = world.workspace.drafts.of(thread).get();
    // A draft that has text is handed along as what stood there before. An empty one is left out.
    if (asked) void send(world, pick, thread, { text: '', replaces: asked.id, ...(before.text && { before }) });
  }),
  'sends a message again': inOpenThread(2, (world, pick, thread) => {
    const { open, outbox } = world.workspace;
    const asked = oneQuestion(world, pick, thread);
    // The agent may read one that is on its way as well, and nobody can tell the two apart.
    if (!asked || open.get()?.conversation.isSending.get()) return;
    const text = textOfParts(asked.parts);
    void replace(world, thread, asked.id, () => {
      noteEarlier(world, thread, text);
      return outbox.sendAgain(thread, { text, files: [], replaces: asked.id });
    });
  }),
  'has the other agent go on': inOpenThread(2, ({ workspace }, _pick, thread) => {
    // On the other machine there is only one.
    if (thread.settings?.vantleId) return;
    // The first agent in the list that is not the thread's own. For a thread with none set, that
    // is simply the first.
    const harnessId = AGENTS.find((id) => id !== thread.settings?.harnessId);
    void workspace.chooseSettings(thread, { ...thread.settings, harnessId });
  }),
  stops: deed(4, (world, pick) => {
    const thread = one(world.listed.filter(isAtWork), pick);
    if (!thread) return;
    // One that was refused, as for a turn of another window, stops nothing.
    void world.workspace
      .stopTurn(thread)
      .then(() => computer.journal.noteStop(undefined, (each) => each.threadId === thread.id && each.stop === 'asked'));
    // Noted at once, while noteStop above waits until stopTurn has gone through. The agent may be
    // cut off before that.
    computer.journal.noteCut(thread.sessionId ?? '');
  }),
  'answers a card': deed(9, (world, pick) => settleCard(world, pick, true)),
  'refuses a card': deed(3, (world, pick) => settleCard(world, pick, false)),
  'undoes a turn': toTurn(
    3,
    (turn) => turn.changes.some(({ path }) => !isUndone(turn, path)),
    async (world, changes, turn) => {
      await world.during(changes.askUndo(turn));
      const { paths, shared = [], unnamed = [] } = changes.undoing.get() ?? {};
      if (!paths) return;
      const told = new Set([...shared, ...unnamed]);
      // Files that the question listed as shared or unnamed may change now, so they are no longer
      // expected to stay. The journal has full paths and the question has paths within the
      // project, hence the relative.
      computer.journal.files = computer.journal.files.filter(({ path }) => !told.has(relative(world.project, path)));
      await changeFiles(world, turn, paths, 'before', () => changes.undo(turn, paths));
      // Whatever is still in the journal was not part of the question. If the undo changed such a
      // file, the first one found is kept as the fault.
      const lost = computer.journal.files.find((file) => !isAsMade(file, world.project));
      if (lost) world.unasked ??= `${lost.path} is ${readText(lost.path)} in place of ${lost.text}`;
    },
  ),
  'does a turn again': toTurn(
    2,
    ({ rolledBackPaths }) => Boolean(rolledBackPaths?.length),
    async (world, changes, turn) => {
      const undone = turn.rolledBackPaths ?? [];
      const { projectId, threadId, id } = turn;
      const { left } = await world.ask('checkpoint:planUndo', projectId, threadId, id, 'after', { paths: undone });
      // What another thread's undo has taken back, for one.
      const paths = undone.filter((path) => !left.some((each) => each.path === path && each.reason === NOT_UNDONE));
      // The app is asked to redo all undone paths, but a change is expected for those in paths
      // alone. The others have to stay as they are.
      await changeFiles(world, turn, paths, 'text', () => changes.redo(turn, undone));
    },
  ),

  ...PAWN_DEEDS,
  ...MACHINE_DEEDS,
  ...SERVER_DEEDS,
  ...NOTE_DEEDS,
  ...ASSISTANT_DEEDS,
  ...RECORDING_DEEDS,
  ...DESIGN_DEEDS,

  'begins a thread': deed(3, (world, pick) => world.newThread(one(scopesOf(world), pick)?.id)),
  'shares work out': deed(1, async (world, pick) => {
    // With a pick of 0.257, the first task ends in "as 0.26".
    const tasks = [pick, another(pick)].map((each) => `Do ${computer.journal.nextWord()} as ${each.toFixed(2)}`);
    await world.workspace.notices.attempt(() => world.shareOut(tasks));
  }),
  archives: toAnyThread(1, ({ workspace }, _pick, thread) => {
    if (!isAtWork(thread)) void workspace.threads.archive(thread);
  }),
  'brings a thread back': deed(1, async (world, pick) => {
    const archived = one(await world.ask('archive:list', 'threads'), pick);
    if (archived) void world.workspace.threads.restore({ id: archived.id, projectId: world.projectId } as Thread);
  }),
  'deletes a thread': toAnyThread(1, async (world, _pick, { id }) => {
    const { threads } = world.workspace;
    // Helpers are looked up before the delete, while the thread still leads to them. The wait is
    // also why the thread itself is read after it.
    const going = await withHelpers(world, [id]);
    const thread = threads.get(id);
    if (!thread) return;
    computer.journal.forgetThreads(going);
    void threads.delete(thread).then(() => {
      // A delete that left the thread in place does not count as one.
      if (!threads.get(thread.id)) computer.journal.deleted.push(thread.id);
    });
  }),
  'moves a thread': toAnyThread(1, (world, pick, thread) => {
    const scope = one(scopesOf(world), another(pick));
    if (scope) void world.workspace.threads.moveToScope(thread, scope.id);
  }),
  'allows few threads': deed(1, (world) =>
    world.workspace.notices.attempt(() => world.ask('project:update', world.projectId, { threadLimit: 4 })),
  ),
  'makes a scope': deed(2, async (world, pick) => {
    if (scopesOf(world).length > 3) return;
    const worktree = { runSetup: false, environmentMode: 'copy' } as const;
    // A pick of 0.25 makes "Scope 25" with a work tree, and one of 0.9 makes "Scope 90" without.
    const name = `Scope ${Math.floor(pick * 100)}`;
    const { notices, scopes } = world.workspace;
    const make = () => scopes.create(world.projectId, name, pick < 0.8 ? worktree : undefined);
    await world.during(notices.attempt(make));
  }),
  'merges a scope': toWorktree(1, async (world, pick, scope) => {
    const target = { projectId: world.projectId, scopeBucketId: scope.id };
    const into = { ...target, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID };
    // A second number, so that the mode does not hang on the pick that has already chosen the
    // scope.
    const mode = one(['merge-keep', 'merge-move-to-default', 'merge-delete'] as const, another(pick)) ?? 'merge-keep';
    const losses = await world.ask('scope:worktree:mergePreflight', target, into, mode);
    // Also those that have just been moved there.
    const threads = (await world.ask('thread:list', world.projectId)).filter((each) => each.scopeBucketId === scope.id);
    const going = await withHelpers(
      world,
      threads.map(({ id }) => id),
    );
    // With merge-keep nothing is agreed away, and every noted file is still expected to be there
    // afterwards.
    if (mode !== 'merge-keep') agreeTo(world, scope, losses);
    // Should the app end over it, it goes on after the start.
    if (mode === 'merge-delete') computer.journal.forgetThreads(going);
    await world.ask('scope:worktree:confirmMerge', target, into, mode, losses.confirmationId);
  }),
  'gives up a work tree': toWorktree(1, async (world, pick, scope) => {
    const target = { projectId: world.projectId, scopeBucketId: scope.id };
    const keepsScope = pick < 0.5;
    const losses = await world.ask('scope:worktree:preflight', keepsScope ? 'detach' : 'delete-scope', target);
    // This has to come before the confirmation. The app may end while it removes files, and those
    // named in the losses must not be missed then.
    agreeTo(world, scope, losses);
    if (keepsScope) await world.ask('scope:worktree:confirmDetach', target, losses.confirmationId, true);
    else await world.ask('scope:worktree:confirmDeleteScope', target, losses.confirmationId, false);
  }),
  'makes a file': deed(1, (world) => makeFile(world, world.project, 'own.txt')),
  'saves a file': deed(3, (world) => save(world, 'own.md')),
  'has a program write for a while': deed(1, (world) => {
    // Twenty saves, 400 ms apart, the last after 7.6 seconds. The deed itself is over at once, so
    // they fall between whatever comes next.
    for (let at = 0; at < 8_000; at += 400) setTimeout(() => save(world, 'log.md'), at);
  }),
  'looks at another branch': deed(1, async (world) => {
    // Their work goes into the branch that the project is at.
    if (worktreesOf(world).length > 0 || computer.disk.isFull) return;
    await switchTo(world, 'side');
    await computer.play(3_000);
    await switchTo(world, 'main');
  }),
  'makes a file that git ignores': deed(2, (world, pick) => {
    const scope = one(worktreesOf(world), pick);
    const name = pick < 0.5 ? '.env.local' : '.tdl/designs/page/index.html';
    return scope && makeFile(world, world.folderOf(scope), name);
  }),
  'has a busy computer for a while': deed(1, () => {
    process.env['TDL_FORCE_ADMISSION'] = 'queue';
    setTimeout(() => (process.env['TDL_FORCE_ADMISSION'] = 'proceed'), 20_000);
  }),

  waits: deed(6, () => computer.play(5_000)),
  'leaves an agent alone whose provider fails all night': toAnyThread(1, async (world, pick, thread) => {
    world.workspace.navigation.openThread(thread.id);
    await computer.play(30);
    computer.journal.outage = { way: Math.floor(pick * OUTAGES.length), until: Date.now() + NIGHT_MS };
    void send(world, pick, thread);
    await computer.play(NIGHT_MS);
  }),
  /** Nothing that the app waits for by itself takes longer than an hour. */
  'sleeps until limits have passed': deed(1, () => computer.play(1.25 * 3_600_000)),
  /** Whereupon every truth must hold. */
  'comes to rest': deed(7, () => {}),
  'loads the window again': deed(2, (world) => {
    // The page before has ended with all that it still meant to do.
    Object.assign(world.workspace.api, { invoke: () => new Promise(() => {}), send() {} });
    return world.openWindow();
  }),
  'quits and comes back': deed(1, async (world) => {
    await world.quit();
    computer.end();
  }),
  'is away for three weeks': deed(1, async (world) => {
    await world.quit();
    computer.leap(21 * 24 * 3_600_000);
    computer.end();
  }),
  'loses the app in a write': deed(2, (_world, pick) => (computer.disk.writesLeft = 1 + Math.floor(pick * 20))),
  'fills the disk for a while': deed(1, (_world, pick) => {
    computer.disk.isFull = true;
    // From 1 to 31 seconds later, so a pick of 0.5 gives 16. Until then, the deeds that follow
    // meet a full disk.
    setTimeout(() => (computer.disk.isFull = false), 1_000 + pick * 30_000);
  }),
  /** A second instance on the same data, or back to the first. */
  'turns to another window of the app': deed(1, () => {}),
  'loses the app': deed(2, () => computer.end()),
};

/**
 * One thing that happens, the number that decides whatever it leaves open, and how long it is until the next one. None
 * says more, so that a day without some of its steps is still the same day.
 */
export type Step = readonly [deed: keyof typeof DEEDS, pick: number, pauseMs: number];

/** The same seed plans the same day. */
export const planDay = (seed: number, length: number): Step[] => planSteps(DEEDS, seed, length, 4_000);

/**
 * Searches the shown messages first and then those in next. Callers must expect undefined, as
 * there may be no unread one.
 */
function oneUnread(world: World, pick: number): AgentMessage | undefined {
  const next = world.workspace.open.get()?.conversation.next.get() ?? [];
  return one(
    [...shownOf(world), ...next].filter(({ unread }) => unread),
    pick,
  );
}

/**
 * While the thread is at work there is no answer, so a message is written anew or sent again in a
 * resting thread only.
 */
function oneQuestion(world: World, pick: number, thread: Thread): AgentMessage | undefined {
  const questions = shownOf(world).filter((message) => isAsk(message) && message.origin === 'user');
  return isAtWork(thread) ? undefined : one(questions, pick);
}

/**
 * Lays the cards of all threads in one list and picks from it. A permission gets a reply either
 * way, "once" or "reject". A wanted question is answered with the fixed "One", unless its first
 * part asks for a secret. Everything else is dismissed.
 */
function settleCard({ workspace: { waiting, threads } }: World, pick: number, isWanted: boolean): void {
  const cards = [...waiting.cards.get()].flatMap(([id, list]) =>
    list.map((card) => ({ thread: threads.get(id), card })),
  );
  const { thread, card } = one(cards, pick) ?? {};
  if (!thread || !card) return;
  // Noted before the reply goes out, since the agent may act on it before this function hears
  // back.
  if (isWanted) computer.journal.agreed.push(card.id);
  if (card.kind === 'permission') void waiting.replyPermission(thread, card.id, isWanted ? 'once' : 'reject');
  else if (isWanted && card.kind === 'question' && !card.request.questions[0]?.secretRequest)
    void waiting.answer(thread, card.id, [['One']]);
  else void waiting.dismiss(thread, card.id);
}

/** These files of a turn become what they were before it, or after it, and all others are left alone. */
async function changeFiles(
  world: World,
  turn: TurnCheckpointSummary,
  paths: readonly string[],
  to: 'text' | 'before',
  work: () => Promise<void>,
): Promise<void> {
  const { written } = computer.journal;
  const before = textsOf(world);
  // A copy of how things are now. A path that gets no change below must therefore come out of the
  // work untouched.
  const expected = new Map(before);
  for (const path of paths) {
    const { beforeSize, afterSize } = turn.changes.find((each) => each.path === path) ?? {};
    // Looks for the last write that explains the file as it is now. Say a turn made "three" (5)
    // out of "one" (3). To undo it, the earlier size must be 3 and the file must read "three", and
    // then "one" is expected. To redo it, the file must read "one". If somebody has changed the
    // file since, no write matches, and it has to stay. A write cut off after three characters is
    // compared as "thr".
    const change = written
      .filter((each) => each.path === path)
      // The app may have ended half through the write.
      .map((each) => (each.text.length === afterSize ? each : { ...each, text: each.text.slice(0, afterSize) }))
      .findLast(
        (each) =>
          // A message that was sent again has the same file written by several turns.
          each[to]?.length === (to === 'before' ? beforeSize : afterSize) &&
          before.get(join(each.folder, path)) === each[to === 'before' ? 'text' : 'before'],
      );
    // The folder comes from the write, because the thread may have worked in a work tree and not
    // in the project.
    if (change) expected.set(join(change.folder, path), change[to]);
  }
  // Stands while the work runs, with the old and the new text of each file. If the app ends before
  // the list is emptied below, both are still on record.
  computer.journal.changing = [...expected].map(([path, after]) => ({ path, before: before.get(path), after }));
  await world.during(work());
  const files = textsOf(world);
  // Goes through the paths of both sides, so a file that vanished is found as well as one that
  // appeared. On a full disk the old text will do, too.
  const wrong = [...new Set([...files.keys(), ...expected.keys()])].find((path) => {
    const text = files.get(path);
    return text !== expected.get(path) && !(computer.disk.isFull && text === before.get(path));
  });
  computer.journal.changing = [];
  if (wrong) world.undoFault ??= `${wrong} was left as ${files.get(wrong)} in place of ${expected.get(wrong)}`;
}

/** All files that agents of these days write. */
function textsOf({ project }: World): Map<string, string | undefined> {
  // The project is looked at even if nobody has written yet. Only text files directly in these
  // folders are compared, not those in folders below.
  const folders = new Set([project, ...computer.journal.written.map(({ folder }) => folder)]);
  const paths = [...folders].flatMap((folder) => globSync(join(folder, '*.txt')));
  return new Map(paths.map((path) => [path, readText(path)]));
}

const scopesOf = ({ workspace, projectId }: World): readonly ScopeBucket[] =>
  workspace.scopes.boards.get().get(projectId)?.buckets ?? [];

const worktreesOf = (world: World): ScopeBucket[] => scopesOf(world).filter(({ root }) => isManagedScopeRoot(root));

/** Who works for a thread goes with it, also from the archive or another scope. */
async function withHelpers({ projectId, services }: World, threads: readonly string[]): Promise<string[]> {
  const { threadManager } = services.chatEngine;
  const helpers = threads.map((id) => threadManager.listDescendantThreadIds(projectId, id));
  // The given threads come first. One that also works for another of them is in the list twice.
  return [...threads, ...(await Promise.all(helpers)).flat()];
}

/** The person reads what would be lost with the scope, and agrees to that alone. */
function agreeTo(world: World, scope: ScopeBucket, losses: object): void {
  const folder = world.folderOf(scope);
  const told = JSON.stringify(losses);
  // For the folder "/a/b", the path "/a/b/x.txt" is looked for as "x.txt" in the losses, with one
  // more character cut for the slash. A file that they do not mention stays in the journal, so its
  // loss still shows.
  const isMeant = (path: string) => path.startsWith(folder) && told.includes(path.slice(folder.length + 1));
  computer.journal.files = computer.journal.files.filter(({ path }) => !isMeant(path));
}

/** In an editor of their own, whatever the agents are at. */
function save({ project }: World, name: string): void {
  const path = join(project, name);
  // Adds a line to what is there, or begins the file. Each save thus leaves another text than the
  // one before.
  noteFile(path, () => writeFileSync(path, `${readText(path) ?? ''}mine\n`));
}

function noteFile(path: string, write: () => void): void {
  if (computer.disk.isFull) return;
  const { journal } = computer;
  // The app may end in the middle of it.
  journal.files = journal.files.filter((each) => each.path !== path);
  write();
  // Read back from the disk, so the journal has what the file says and not what was meant.
  journal.files.push({ path, text: readText(path) ?? '' });
}

/** In a terminal. On the side branch, one file is another. */
async function switchTo({ project }: World, branch: 'main' | 'side'): Promise<void> {
  // The arguments are split at spaces, so none of them may contain one. Longer text goes in
  // through input.
  const git = async (args: string, input = ''): Promise<string> => {
    const options = { cwd: project, input, timeoutMs: 10_000, maxBytes: 1_000_000 };
    return (await computer.runProgram('git', args.split(' '), options)).stdout.toString().trim();
  };
  if (branch === 'side') {
    const blob = await git('hash-object -w --stdin', 'side');
    // Puts the new blob in place of the hash that stands before the tab and README. All other
    // entries stay as in HEAD, and the commit is built from objects alone, without touching the
    // files of the project.
    const files = (await git('ls-tree HEAD')).replace(/\w+(?=\tREADME)/, blob);
    // The line break at the end was trimmed off by the helper and is put back for mktree.
    const commit = await git(`commit-tree ${await git('mktree', `${files}\n`)} -p HEAD -m Side`);
    // Forced, as the branch is already there when this happens a second time.
    await git(`branch -f side ${commit}`);
  }
  const readme = join(project, 'README.md');
  // The switch rewrites this file, so its old text is no longer expected. What it reads on the new
  // branch is noted afterwards.
  computer.journal.files = computer.journal.files.filter(({ path }) => path !== readme);
  await git(`switch -q ${branch}`);
  computer.journal.files.push({ path: readme, text: readText(readme) ?? '' });
}

/** Only while no agent works, or is about to. */
async function makeFile(world: World, folder: string, name: string): Promise<void> {
  const path = join(folder, name);
  // By then this window has heard of a turn that another one has begun.
  await computer.play(1_000);
  const isMade = computer.journal.files.some((each) => each.path === path);
  // A turn that the end of the app cut off goes on in a moment, and an undo of it asks about what came between.
  const isUnsettled = world.services.database.get('SELECT turn_id FROM active_turns') !== undefined;
  // A file that the journal already has is left alone, as is the folder while any thread has a
  // turn open.
  if (isMade || isUnsettled || world.threads.some(isAtWork) || computer.disk.isFull) return;
  // The name may lie folders deep, and writing does not make them.
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'mine');
  computer.journal.files.push({ path, text: 'mine' });
}
