import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import type { TurnScript } from '../scripted-driver.ts';
import { taskReconcileAnswer } from './task-reconcile.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

const OPEN = {
  todos: [
    { content: 'Write the report', status: 'completed' },
    { content: 'Send it', status: 'pending' },
    { content: 'File it', status: 'in_progress' },
  ],
};

function work(list: object, text?: string, tool?: string): TurnScript {
  return (turn) => {
    turn.accept();
    turn.tool('TodoWrite', { ...list })('ok');
    if (tool) turn.tool(tool, { command: 'send' })('ok');
    if (text) turn.complete(turn.say(text));
    turn.idle();
  };
}

test.for([
  { name: 'only the list lagged', second: work({ todos: [] }, 'All in order now.'), shown: ['The report is written.'] },
  { name: 'the list is put in order without a word', second: work({ todos: [] }), shown: ['The report is written.'] },
  {
    name: 'the agent has worked on',
    second: work({ todos: [] }, 'The report is written and sent.', 'Bash'),
    shown: ['The report is written and sent.'],
  },
  { name: 'the list stays open', second: work(OPEN, 'I cannot send it.'), shown: ['The report is written.'] },
])('a task list that lags is put in order once, and one answer stays: $name', async ({ second, shown }) => {
  const driver = new ScriptedDriver();
  driver.play(work(OPEN, 'The report is written.'), second, answer('Too much.'));
  await using running = await testEngine([driver]);
  const { engine, createThread } = running;
  await createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Write the report');
  await vi.waitFor(async () => {
    expect(driver.prompts).toHaveLength(2);
    expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('completed');
  });
  expect(driver.prompts[1]?.text).toContain('unfinished work: Send it; File it.');
  const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
  const answers = messages
    .filter(({ role, visibility }) => role === 'assistant' && visibility !== 'working_trace')
    .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])));
  expect(answers).toEqual(shown);
});

test('the answer that stands was given before the boundary, and to the user', () => {
  const said = (id: string, createdAt: number, change: Partial<AgentMessage> = {}): AgentMessage => ({
    id,
    role: 'assistant',
    createdAt,
    visibility: 'conversation',
    parts: [{ id: `${id}-text`, messageID: id, type: 'text', text: id }],
    ...change,
  });
  const boundary = said('prompt', 10, { role: 'user', visibility: 'hidden' });
  const earlier = [said('answer', 5), said('trace', 7, { visibility: 'working_trace' }), said('same time', 10)];
  expect(taskReconcileAnswer([boundary, said('after', 12)], 'prompt', earlier)?.id).toBe('answer');
  expect(taskReconcileAnswer([said('in the turn', 9), boundary], 'prompt', earlier)?.id).toBe('in the turn');
  expect(taskReconcileAnswer([boundary], 'unknown', earlier)).toBeUndefined();
});
