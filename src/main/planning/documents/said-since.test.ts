/*
 * Checks with a stubbed message loader that saidSince passes short messages on whole and cuts only
 * the longest once the total exceeds its limit.
 */
import { expect, test } from 'vitest';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { saidSince } from './said-since.ts';

test('whoever goes by a document hears all that was said since, and of what is too long that it was cut', async () => {
  const told = (...words: string[]) => {
    const messages = words.map((text, index): AgentMessage => ({
      id: `${index}`,
      role: 'user',
      transportOrigin: 'user',
      createdAt: index,
      parts: [{ id: 't', messageID: `${index}`, type: 'text', text }],
    }));
    return saidSince({ loadMessageRecords: async () => messages }, 'shop', 'plan');
  };
  const list = `${'One more wish. '.repeat(500)}No cookies.`;
  expect(await told('Blue, not red.', list)).toMatch(/- Blue, not red\.\n- One more[^]*No cookies\.$/);

  // The limit less four messages leaves 39,996 characters. The short ones take 16 and 7,513, so
  // each log gets half of 32,467, which is 16,233.
  const log = 'Error: out of memory. '.repeat(5_000);
  const many = await told('Blue, not red.', list, log, log);
  expect(many).toContain(`- Blue, not red.\n- ${list}\n- Error`);
  expect(many.match(/memory[^\n]*The rest of this message is too long/g)).toHaveLength(2);
  expect(many.length).toBeLessThan(40_200);
});
