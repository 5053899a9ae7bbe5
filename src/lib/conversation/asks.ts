import type { AgentMessage } from '../types/agent-message.ts';

/** Whether a message stands in the conversation; agents are told more, such as to go on with what was cut off. */
export const isShown = ({ visibility }: AgentMessage): boolean =>
  visibility !== 'hidden' && visibility !== 'subagent_trace';

/**
 * Whether a message stands there as a question, with everything up to the next one as its answer. An answered card belongs
 * to the turn that asked, and so does a note that OpenCode keeps in the place of a prompt.
 */
export const isAsk = (message: AgentMessage): boolean =>
  message.role === 'user' &&
  isShown(message) &&
  !message.parts.some(({ type }) => type === 'user-presentation' || type === 'compaction' || type === 'subagent');

/** Whether the user has had their agent forget the conversation up to here. */
export const isClearance = ({ parts }: AgentMessage): boolean =>
  parts.some((part) => part.type === 'compaction' && part.isCleared === true);
