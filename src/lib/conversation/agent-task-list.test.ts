import { expect, test } from 'vitest';
import { latestAgentTodo, parseTodoItems } from './agent-task-list.ts';
import type { AgentMessage, ToolPart } from '../types/agent-message.ts';

const call = (tool: string, input: Record<string, unknown>, output?: string, callID = 'c'): ToolPart => ({
  id: callID,
  messageID: 'a',
  type: 'tool',
  callID,
  tool,
  state: { status: 'completed', input, ...(output !== undefined && { output }) },
});
const turn = (...parts: ToolPart[]): AgentMessage[] => [
  { id: 'u', role: 'user', parts: [], createdAt: 1 },
  { id: 'a', role: 'assistant', parts, createdAt: 2 },
];
const list = (...parts: ToolPart[]) => latestAgentTodo(turn(...parts))?.signature ?? null;
const open = call('TodoWrite', {
  todos: [
    { id: '1', content: 'Build', status: 'In-Progress' },
    { id: '2', content: 'Test' },
  ],
});

test.each([
  ['a whole list', [open], '1:in_progress:Build|2:pending:Test'],
  ['a call that is still being written', [open, call('TodoWrite', {})], '1:in_progress:Build|2:pending:Test'],
  ['a list that was emptied', [open, call('TodoWrite', { todos: [] })], null],
  ['a list that is done', [call('update_plan', { plan: [{ step: 'Build', status: 'cancelled' }] })], null],
  [
    'single tasks',
    [
      call('TaskCreate', { subject: 'Build' }, undefined, 'c1'),
      call('TaskCreate', { subject: 'Build' }, '{"task":{"id":"7","subject":"Build it"}}', 'c1'),
      call('TaskCreate', { subject: 'Drop' }, '{"id":"8"}', 'c2'),
      call('TaskUpdate', { taskId: '7', status: 'running' }),
      call('TaskUpdate', { taskId: '8', status: 'deleted' }),
      call('TaskUpdate', { taskId: '9', status: 'done' }),
    ],
    '7:in_progress:Build it',
  ],
  [
    'single tasks, numbered in words',
    [
      call('TaskCreate', { subject: 'Build' }, 'Task #1 created successfully: Build', 'c1'),
      call('TaskCreate', { subject: 'Test' }, 'Task #2 created successfully: Test', 'c2'),
      call('TaskUpdate', { taskId: '1', status: 'completed' }, 'Updated task #1 status'),
      call('TaskList', {}, '#1 [completed] Build'),
    ],
    '1:completed:Build|2:pending:Test',
  ],
] as const)('%s', (_name, parts, signature) => {
  expect(list(...parts)).toBe(signature);
});

test('a list is found inside what wraps it, and a new turn has none yet', () => {
  expect(parseTodoItems({ arguments: { payload: { todos: ['a', 3, ' b '] } } })?.at(-1)).toEqual({
    id: 'todo-2',
    label: 'b',
    status: 'pending',
  });
  expect(latestAgentTodo([...turn(open), { id: 'u2', role: 'user', parts: [], createdAt: 3 }])).toBeNull();
});
