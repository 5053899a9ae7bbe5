import { ASSISTANT_SPACE_ID, type Thread } from '../types/thread.ts';
import { isGroupThread } from '../workspace/thread-roles.ts';
import { ORVO_ASSISTANT_ID } from './assistant.ts';

export const ORVO_NAME = 'Orvo';
/** What Orvo is for, wherever the user first meets that name. */
export const ORVO_PURPOSE = 'Tell Orvo what you want done and it puts the work in the right hands.';
/** The conversation with Orvo that is always there. */
export const ORVO_THREAD_ID = 'orvo';
/** A colour of its own, not one of the theme: the marks of the row are tinted with it. */
export const ORVO_ACCENT_COLOR = '#71717a';
/** What the user sees of the instruction that opens the first conversation. */
export const ORVO_FIRST_RUN_ACTION = 'Getting to know you';

type Conversation = Pick<Thread, 'projectId' | 'assistantId' | 'groupParticipants'>;

/** In which the user talks with Orvo, and which hears of the work that Orvo handed on. */
export function isOrvoConversation(thread: Conversation): boolean {
  return thread.projectId === ASSISTANT_SPACE_ID && thread.assistantId === ORVO_ASSISTANT_ID && isGroupThread(thread);
}
