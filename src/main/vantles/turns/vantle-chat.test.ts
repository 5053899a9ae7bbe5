import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { TEST_PROJECT, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { VantleChat, type VantleChatParts } from './vantle-chat.ts';

test('a turn that is stopped while its Vantle is prepared never starts', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  await running.createThread('thread');
  const settings = { harnessId: 'codex', vantleId: 'attic' };
  await engine.threadManager.setSessionId(TEST_PROJECT, 'thread', 'vantle-1', 'codex');
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'executing');
  const thread = (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))!;

  const start = vi.fn();
  const prepareForTurn = vi.fn(() => new Promise<never>(() => {}));
  const chat = new VantleChat({
    engine,
    registry: { state: async () => ({ vantles: [{ id: 'attic', name: 'Attic' }] }) },
    service: { start },
    preparation: { prepareForTurn },
    releaseIdleSessions: async () => false,
  } as unknown as VantleChatParts);
  const message: AgentMessage = { id: 'm', role: 'user', createdAt: 1, parts: [] };
  const sent = chat.send(thread, settings, { message, text: 'Mend the roof', attachments: [], context: '' });
  await vi.waitFor(() => expect(prepareForTurn).toHaveBeenCalled());
  await Promise.all([expect(sent).rejects.toThrow('The turn was stopped before it started.'), chat.stop(thread)]);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('interrupted');
  expect(start).not.toHaveBeenCalled();
});
