/*
 * The tests hand made-up Codex records to the parsers and compare the messages, parts and events
 * that come back. App server items go through normalizeAppServerItem first, because parseItem
 * knows the names of the one-shot runs, such as command_execution for commandExecution. The run
 * test sends several records to one session and one pair of hooks, so its calls build on each
 * other. The rest checks pure helpers with small inputs at their edges.
 */
import { describe, expect, test, vi } from 'vitest';
import { latestAgentTodo } from '../../../lib/conversation/agent-task-list.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { codexEffort, parseCodexWindowCatalog } from './codex-models.ts';
import { normalizeAppServerItem, outputText, plainCommand, toolInput } from './codex-prompts.ts';
import { namespacedMessage, parseCodexJsonLine, parseItem } from './codex-stream-fold.ts';

/**
 * Gives the first part of the first message under session 's', and undefined where the item gives
 * no message. The normalizer returns null for a sub-agent activity other than 'started', so such
 * an item can't be passed here.
 */
const partOf = (item: object, completed = true) =>
  parseItem(normalizeAppServerItem(item)!, completed, 's')?.messages[0]?.parts[0];

describe('an item', () => {
  // A row holds its name, the item as the app server words it, and the fields that the part must
  // have at least.
  test.each([
    [
      'a refused command is no work done',
      { type: 'commandExecution', command: "/bin/bash -lc 'touch a'", status: 'declined' },
      { tool: 'command_execution', state: { status: 'error', title: 'touch a', input: { command: 'touch a' } } },
    ],
    [
      'a command that fails without a word',
      { type: 'commandExecution', command: 'false', status: 'failed', exitCode: 1, aggregatedOutput: '' },
      { state: { status: 'error', error: 'Exit code 1' } },
    ],
    [
      'an agent that was stopped has not done its work',
      { type: 'collabAgentToolCall', tool: 'spawnAgent', status: 'interrupted', receiverThreadIds: ['t'] },
      { activity: { status: 'aborted' } },
    ],
    [
      'output that is the error is not told twice',
      { type: 'fileChange', status: 'failed', output: 'No', changes: [{ path: 'a' }] },
      { state: { status: 'error', error: 'No', input: { changes: [{ path: 'a' }] } } },
    ],
    [
      "a server's tool",
      {
        type: 'mcpToolCall',
        tool: 'greet',
        status: 'completed',
        arguments: { who: 'Bob' },
        result: { content: [{ type: 'text', text: 'Hello' }] },
      },
      { tool: 'greet', state: { status: 'completed', input: { who: 'Bob' }, output: 'Hello' } },
    ],
    [
      'an agent that the agent started',
      {
        type: 'collabAgentToolCall',
        tool: 'spawnAgent',
        status: 'completed',
        prompt: 'Look',
        receiverThreadIds: ['t'],
      },
      {
        type: 'subagent',
        activity: { status: 'completed', agent: 'Codex', childSessionId: 't', description: 'Look' },
      },
    ],
    [
      'an agent that a newer model started',
      { type: 'subAgentActivity', kind: 'started', agentThreadId: 't', agentPath: '/root/look_around' },
      { type: 'subagent', activity: { status: 'completed', childSessionId: 't', description: 'look around' } },
    ],
    [
      'a search of the web',
      { type: 'webSearch', query: 'oak prices', action: null },
      { tool: 'web_search', state: { status: 'completed', input: { query: 'oak prices' } } },
    ],
    [
      "words of a sub-agent's user",
      { type: 'userMessage', content: [{ type: 'text', text: 'One' }, { type: 'image', url: 'two' }, 'three'] },
      { text: 'One\ntwo\nthree' },
    ],
  ])('%s', (_name, item, part) => {
    // The id is added here for the whole table, so each part must belong to message 's:i':
    // session, colon, item id.
    expect(partOf({ id: 'i', ...item })).toMatchObject({ messageID: 's:i', ...part });
  });

  test('a picture that Codex has drawn is shown', () => {
    // The picture comes as a bare string in result and names no type, so image/png is assumed. The
    // tool's text says [Image] in place of the data.
    const item = normalizeAppServerItem({ type: 'imageGeneration', id: 'i', status: 'completed', result: 'iVBORw0=' })!;
    expect(parseItem(item, true, 's')?.messages[0]?.parts).toMatchObject([
      { tool: 'image_generation', state: { output: '[Image]' } },
      { type: 'file', mime: 'image/png', url: 'data:image/png;base64,iVBORw0=' },
    ]);
  });

  test('without meaning gives nothing, and an empty thought only its end', () => {
    // No case of parseItem takes 'sleep', and the second item has no id to name a message by.
    expect([partOf({ type: 'sleep', id: 'i' }), partOf({ type: 'agentMessage' })]).toEqual([undefined, undefined]);
    // The end is still told, because the start of the same thought may already have made a
    // message.
    expect(parseItem({ type: 'reasoning', id: 'i', summary: [] }, true, 's')).toEqual({
      messages: [],
      events: [{ type: 'message.completed', sessionId: 's', messageId: 's:i' }],
    });
  });

  test('a plan is a task list', () => {
    const plan = [
      { step: 'Look', status: 'completed' },
      { step: 'Write', status: 'inProgress' },
    ];
    // toolInput finds the steps under 'plan' and keeps that key, which is where the task list is
    // read from.
    const { messages } = parseItem(normalizeAppServerItem({ type: 'todoList', id: 'p', plan })!, true, 's')!;
    expect(latestAgentTodo(messages)?.items).toMatchObject([
      { label: 'Look', status: 'completed' },
      { label: 'Write', status: 'in_progress' },
    ]);
  });
});

test('the last text of a run is its answer, and its figures belong to it', () => {
  // The item names no phase, so its text starts as commentary. That is why the end of the turn has
  // to mark it as the answer.
  const messages: AgentMessage[] = parseItem({ type: 'agent_message', id: 'a', text: 'Done' }, true, 's')!.messages;
  const session = {
    id: 's',
    title: '',
    projectPathHash: '',
    messages,
    nativeSessionId: 'n',
    createdAt: 0,
    updatedAt: 0,
  };
  // The mocks are async because the parser calls catch on what they return.
  const hooks = { refreshContextUsage: vi.fn(async () => {}), refreshRateLimits: vi.fn(async () => {}) };
  const parse = (value: object) => parseCodexJsonLine(value, { session, sessionId: 's', projectPath: '/p' }, hooks);
  expect(parse({ type: 'thread.started', thread_id: 'n' })).toEqual({ nativeSessionId: 'n' });
  // The order counts: first the text is marked as the answer, then its message is completed with
  // the figures.
  expect(parse({ type: 'turn.completed', usage: { input_tokens: 5 } })?.events).toMatchObject([
    { type: 'message.part.updated', part: { phase: 'final_answer' } },
    { type: 'message.completed', messageId: 's:a', contextUsed: 5 },
  ]);
  // Both hooks are called before parse returns, so nothing needs to be awaited here.
  expect([hooks.refreshContextUsage.mock.calls, hooks.refreshRateLimits.mock.calls]).toEqual([
    [['/p', session, 's:a', 'n']],
    [['/p', session, 's:a']],
  ]);
  // The message is itself JSON, and its inner text is what the user gets to see.
  expect(parse({ type: 'turn.failed', error: { message: '{"error":{"message":"Too much"}}' } })?.events).toEqual([
    { type: 'session.error', sessionId: 's', error: 'Too much' },
  ]);
  // A retry is known by how its text begins, whatever reason follows. It gives an empty list of
  // events, not undefined.
  for (const reason of ['1/5 (Too much)', 'waiting for network (Connection failed: error sending request)'])
    expect(parse({ type: 'error', message: `Reconnecting... ${reason}` })).toEqual({ events: [] });
  expect([parse({ type: 'item.updated' }), parse({ type: 'event_msg', payload: { type: 'x' } })]).toEqual([
    undefined,
    undefined,
  ]);
});

test('an older message gets the id of its session', () => {
  const message: AgentMessage = {
    id: 'a',
    role: 'assistant',
    createdAt: 0,
    parts: [
      { id: 'a:tool', messageID: 'a', type: 'tool', callID: 'a', tool: 'x', state: { status: 'running', input: {} } },
    ],
  };
  // The callID changes too, because it equals the old message id.
  const renamed = namespacedMessage(message, 's');
  expect(renamed).toMatchObject({ id: 's:a', parts: [{ id: 's:a:tool', messageID: 's:a', callID: 's:a' }] });
  // The same object comes back the second time, so renaming twice adds no second prefix.
  expect(namespacedMessage(renamed, 's')).toBe(renamed);
});

test('a model is told to think as hard as it can, and no harder', () => {
  const catalog = parseCodexWindowCatalog({
    models: [
      {
        slug: 'a',
        context_window: 5,
        max_context_window: 9,
        supported_reasoning_levels: [{ effort: 'low' }, { effort: 'high' }],
      },
      { id: 'b', context_window: 5, max_context_window: 2 },
      { slug: 'c', context_window: 0 },
    ],
  });
  // Model b goes by id and has its maximum raised from 2 to its default of 5; c has no window and
  // is left out.
  expect([...catalog]).toEqual([
    ['a', { defaultWindow: 5, maxWindow: 9, efforts: ['low', 'high'] }],
    ['b', { defaultWindow: 5, maxWindow: 5, efforts: [] }],
  ]);
  // With low and high on offer, minimal moves up to low and ultra down to high. An unknown level
  // or none gives undefined.
  expect(
    ['minimal', 'high', 'ultra', 'odd', undefined].map((level) => codexEffort(level, catalog.get('a')?.efforts)),
  ).toEqual(['low', 'high', 'high', undefined, undefined]);
  expect(['minimal', 'max'].map((level) => codexEffort(level))).toEqual(['low', 'max']);
});

test('helpers read what Codex writes', () => {
  // Text that is no JSON record counts as code, and a plan goes before changes.
  expect([
    toolInput({ input: 'print(1)' }),
    toolInput({ arguments: '{"a":1}' }),
    toolInput({ plan: [1], changes: [2] }),
  ]).toEqual([{ code: 'print(1)' }, { a: 1 }, { plan: [1] }]);
  // The same text under two keys is told once, and a record without a known key is shown as JSON.
  expect([outputText({ text: 'a', content: 'a' }), outputText({ exit: 1 }), outputText('  ')]).toEqual([
    'a',
    '{"exit":1}',
    undefined,
  ]);
  // The first two are unwrapped. A script's name is no -c flag, and a second command after &&
  // would be lost, so the last two stay whole.
  expect(
    [
      '/bin/bash -lc "echo \\"it\'s \\"\'$HOME\'"',
      "write_stdin --session-id 7 'mkfs /dev/sda\n'",
      'bash script.sh',
      'bash -c "a" && b',
    ].map(plainCommand),
  ).toEqual(["echo \"it's \"'$HOME'", 'mkfs /dev/sda', 'bash script.sh', 'bash -c "a" && b']);
});
