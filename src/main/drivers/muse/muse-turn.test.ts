/*
 * Checks MuseTurn by feeding it records as the program would send them and looking at the events
 * it returns. The cases cover which calls stop for the user's consent, how far an allowance
 * reaches, and that records seen in both the output and the log have a single effect. The helpers
 * from `start` share one turn, so the order of calls within a test matters.
 */
import { expect, test } from 'vitest';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { judgeAlone, type MuseAllowance, type MuseSource, MuseTurn } from './muse-turn.ts';

/**
 * Unreviewed turns get no judge, which lets the last test propose calls without being stopped.
 */
function start(isReviewed: boolean, allowance?: MuseAllowance) {
  const turn = new MuseTurn({
    sessionId: 's',
    messageId: 'm',
    mayPass: isReviewed ? judgeAlone('/project') : undefined,
    projectPath: '/project',
    allowance,
    transcript: () => 'USER: Mend it',
  });
  const see = (payload_type: string, payload: UnknownRecord, source: MuseSource = 'output') =>
    turn.mapRecord({ payload_type, payload }, source)?.events ?? [];
  // Announces a call the way the program does, with the tool's name behind `tool.` in the task
  // kind.
  const propose = (task_id: string, tool: string, input?: UnknownRecord) =>
    see('task.lifecycle.proposed', { event: { task_id, task_kind: `tool.${tool}`, input } });
  return { turn, see, propose };
}

/**
 * Covers a single `ls` through bash. The table below varies the command, the tool and the number
 * of calls against it.
 */
const LS: MuseAllowance = { tool: 'bash', patterns: ['ls'], wasHeldByZado: false };

test.each([
  ['a call that only reads', undefined, [['read_file', '']], false],
  ['a call that reads a secret file', undefined, [['read_file', '', '/home/ann/.ssh/id_ed25519']], true],
  ['a task list', undefined, [['todo_write', '']], false],
  ['a tool that nobody knows', undefined, [['frobnicate', '']], true],
  ['a command', undefined, [['bash', 'ls']], true],
  ['the allowed command', LS, [['bash', 'ls']], false],
  ['another command in its place', LS, [['bash', 'rm -r src']], true],
  ['another tool in its place', LS, [['git_commit', 'ls']], true],
  [
    'the allowed command twice',
    LS,
    [
      ['bash', 'ls'],
      ['bash', 'ls'],
    ],
    true,
  ],
] as const)('%s', (_name, allowance, calls, isStopped) => {
  const { turn, propose } = start(true, allowance);
  // An empty command stands for a call without one, and a path is added where the row names it.
  const events = calls.flatMap(([tool, command, path], index) =>
    propose(`t${index}`, tool, { command, ...(path && { path }) }),
  );
  // Exactly one card is expected for a stopped row. In the row with `ls` twice the first call uses
  // up the allowance, so the second one asks.
  expect(events.filter(({ type }) => type === 'permission.asked')).toHaveLength(Number(isStopped));
  expect(turn.request !== undefined).toBe(isStopped);
});

test('a command is shown and allowed with the folder in which it runs', () => {
  const input = { command: 'echo x > a', cwd: 'data' };
  // Builds a new turn each time, so the allowance has to be recognised by its tool and patterns
  // and not by anything the first turn remembers.
  const ask = (allowance?: MuseAllowance) => start(true, allowance).propose('t', 'bash', input);
  const asked = ask().find((event) => event.type === 'permission.asked')?.permission;
  // The relative `data` is resolved against `/project` for the command shown, and the folder is
  // listed as a pattern of its own.
  expect(asked).toMatchObject({ patterns: ['cd /project/data && echo x > a', 'data'] });
  const { patterns = [] } = asked ?? {};
  // Given back exactly the patterns that were asked for, the same call yields one part update and
  // no card.
  expect(ask({ tool: 'bash', patterns, wasHeldByZado: false })).toMatchObject([{ type: 'message.part.updated' }]);
});

test('an allowed call is stopped after all when the log shows other arguments; only it stays open', () => {
  const { turn, see, propose } = start(true, LS);
  propose('reads', 'read_file');
  // Proposed without input, so its tool fits the allowance and nothing yet contradicts it.
  propose('runs', 'bash');
  expect(turn.request).toBeUndefined();
  // The log gives the arguments as JSON text, and here the command is seen for the first time.
  const tool_calls = [{ call_id: 'c', name: 'bash', args: '{"command":"rm -r src"}' }];
  expect(see('runtime.session', { event: { tool_calls } }, 'log').at(-1)).toMatchObject({
    permission: { patterns: ['rm -r src'] },
  });
  // The read call ends as interrupted. The bash call is missing from the events because it still
  // waits for the user's answer.
  expect(turn.close().events).toMatchObject([
    { part: { id: 'm:tool-reads', state: { status: 'error', error: expect.stringMatching(/^Interrupted {3}the/) } } },
  ]);
});

test('what comes from both the output and the log counts once', () => {
  const { see, propose } = start(false);
  // Sends the same record first as output and then as log, so the expected events are those of the
  // first copy alone.
  const twice = (type: string, payload: UnknownRecord) => [...see(type, payload), ...see(type, payload, 'log')];
  const request = { approval_id: 'a', tool_name: 'bash', command: 'ls', input: { cwd: 'src' } };
  expect(twice('run.output.delta', { text: 'Hi' })).toMatchObject([{ part: {} }, { delta: 'Hi' }]);
  expect(twice('run.thinking.delta', { delta: 'Hm' })).toMatchObject([{ part: {} }, { delta: 'Hm' }]);
  // Without a summary in the record, the recap is made from the transcript that `start` supplies.
  expect(twice('context.compaction', { overflow: true })).toMatchObject([
    {
      part: {
        type: 'compaction',
        auto: true,
        overflow: true,
        summary: expect.stringMatching(/^Automatic.*USER: Mend it$/s),
      },
    },
    { compaction: true },
  ]);
  // A compaction with its own summary still counts as new after the automatic one: its part and
  // its completion make two events. A later record without a summary then adds nothing.
  expect(twice('context.compaction', { summary: 'Mended' })).toHaveLength(2);
  expect(twice('context.compaction', { overflow: true })).toEqual([]);
  propose('t', 'spawn_agent', { objective: 'Look around', background: true });
  // Ties the provider's call id `c` to task `t`; the result below names `c` alone and could not be
  // matched otherwise.
  see('task.lifecycle.side_effect_intent', { task_id: 't', call_id: 'c' });
  expect(twice('tool.result', { call_id: 'c', is_error: true })).toMatchObject([
    { part: { activity: { description: 'Look around', background: true, error: 'Sub-agent task failed' } } },
  ]);
  // The result has ended the call, so late output does not open or change it again.
  expect(twice('task.lifecycle.output', { task_id: 't', chunk: 'Late' })).toEqual([]);
  // The program's own request raises a card even in this unreviewed turn. The command stands
  // beside the input and the folder within it, and both are joined in the pattern.
  expect(twice('approval.requested', { request })).toMatchObject([
    { permission: { id: 'a', patterns: ['cd /project/src && ls', 'src'] } },
  ]);
});
