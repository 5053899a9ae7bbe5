/*
 * Checks which turn is credited with a file when several threads write in one folder at the same
 * time. Each test opens the calls, writes the files by hand while they are open, ends them in a
 * chosen order and waits for the scans. It then compares the paths in the sessions' records or in
 * the finished checkpoints. The order of begins, writes and ends is what is tested, so moving one
 * of these lines changes the case.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import { TEST_PROJECT } from '../test-engine.ts';
import { shareContents, startTurns } from './test-turns.ts';
import { reassertTurnToolEvidence } from './tool-write-evidence.ts';

// Runs as the file loads, before a test starts an engine.
shareContents();

const pause = (ms: number) =>
  new Promise((resolve) => {
    setTimeout(resolve, ms);
  });

test("what a command wrote without naming it is its own turn's, also beside another thread that writes", async () => {
  await using running = await startTurns();
  const { begin, command, write, settle, finish, events, errors } = running;
  const [builder, editor] = [await begin('builder'), await begin('editor')];
  const endBuild = await command(builder, 'make');
  const endEdit = editor.tool('Write', { file_path: 'edited.txt' });
  // Both files appear while `make` runs, but only the Write call names one of them, `edited.txt`.
  write('built.txt', 'built');
  write('edited.txt', 'edited');
  // The edit ends first, so its claim on `edited.txt` is noted before the command's window closes.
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
  // The array has to match in length too, so this also shows that `edited.txt` is not in the
  // builder's live summary.
  expect(live?.changes).toMatchObject([{ path: 'built.txt', kind: 'created' }]);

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
  await using running = await startTurns();
  const { begin, command, write, settle, finish } = running;
  const lead = await begin('lead');
  const endAssign = await command(lead, 'assign');
  // Naming the lead as coordinator makes the two one family, and what a worker changes counts as
  // its lead's work as well. That is why `total.txt` is expected in both checkpoints.
  const worker = await begin('worker', 'lead');
  const endWrite = await command(worker, 'echo 1 > total.txt');
  write('total.txt', '1');
  endWrite('ok');
  await settle(worker);
  endAssign('ok');
  await settle(lead);
  const paths = ({ changes }: TurnCheckpoint) => changes.map(({ path }) => path);
  // The lead finishes while the worker's turn is still open, and must not take the file away from
  // it.
  expect(paths(await finish(lead))).toEqual(['total.txt']);
  expect(paths(await finish(worker))).toEqual(['total.txt']);
});

test('nobody is charged with what either of two commands may have written', async () => {
  await using running = await startTurns();
  const { begin, command, write, settle, finish } = running;
  const [one, two] = [await begin('one'), await begin('two')];
  const endOne = await command(one, 'make');
  const endTwo = await command(two, 'make test');
  write('either.txt', 'x');
  endOne('ok');
  await settle(one);
  // The first command has ended, but only just. The last check expects `last.txt` alone, so this
  // file is not credited to the second turn either.
  write('second.txt', 'x');
  endTwo('ok');
  await settle(two);
  // The map has to exist and be empty; if it had never been made, `size` would be undefined and
  // the check would fail.
  expect(running.recordOf(one).changeSources?.size).toBe(0);
  // Puts the first command far enough back that it no longer counts as a possible author of what
  // comes next.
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
  await using running = await startTurns();
  const { begin, command, write, settle, recordOf } = running;
  const turn = await begin('t');
  const record = recordOf(turn);
  await pause(50);
  // The command names three files but writes one: `false &&` skips `old.txt`, and `saved.txt` is
  // saved by the user while it runs.
  const end = await command(turn, 'echo a > made.txt; false && echo b > old.txt; echo c > saved.txt');
  write('made.txt', 'a');
  await running.engine.units['messages-write'].recordUserFileSave(join(running.project, 'saved.txt'), async () =>
    write('saved.txt', 'mine'),
  );
  // It ends as failed, yet `made.txt` stays credited, since it was written before the failure.
  end('', 'error');
  await settle(turn);
  expect([...(record.changeSources?.keys() ?? [])]).toEqual(['made.txt']);
  expect([...(record.changedPaths ?? [])]).toEqual(['made.txt']);

  await pause(600);
  // Calls the tool directly and not through `command`, so the write doesn't wait for the first
  // look at the files.
  const quick = turn.tool('bash', { command: 'echo d > old.txt' });
  write('old.txt', 'd');
  quick('');
  await settle(turn);
  expect([...(record.changeSources?.keys() ?? [])], 'written before anybody looked').toEqual(['made.txt', 'old.txt']);

  const parts = turn.transcript.flatMap((message) =>
    message.parts.filter((part): part is ToolPart => part.type === 'tool'),
  );
  const first = parts[0]?.id;
  // Goes through the whole turn again, where the first call still names `old.txt`. Its source was
  // rejected for that path, so `addSources` must leave it out, while the later call's source
  // stays.
  reassertTurnToolEvidence(record, turn.transcript);
  expect(
    record.changeSources?.get('old.txt')?.map(({ toolPartId }) => toolPartId),
    'ruled out for good',
  ).not.toContain(first);
});
