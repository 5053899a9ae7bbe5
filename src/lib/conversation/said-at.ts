import type { AgentMessage } from '../types/agent-message.ts';

/** When a person said it. Its place in the conversation may be dated later, where the clock was set back since the message before. */
export const saidAt = ({
  createdAt,
  completedAt = createdAt,
}: Pick<AgentMessage, 'createdAt' | 'completedAt'>): number => Math.min(createdAt, completedAt);
