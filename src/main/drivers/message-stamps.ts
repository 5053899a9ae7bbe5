/*
 * Returns copies of messages marked with the harness or the account they belong to. The given
 * array and its messages stay unchanged, and an earlier value of the same field is overwritten.
 */
import type { AgentMessage } from '../../lib/types/agent-message.ts';

export function stampHarnessId(messages: readonly AgentMessage[], harnessId: string): AgentMessage[] {
  return messages.map((message) => ({ ...message, harnessId }));
}

export function stampAccount(
  messages: readonly AgentMessage[],
  accountId: string,
  accountLabel: string,
): AgentMessage[] {
  return messages.map((message) => ({ ...message, accountId, accountLabel }));
}
