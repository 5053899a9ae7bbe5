import { cutText } from '../text-bounds.ts';
import type { UserPresentation } from '../types/agent-message.ts';

export const MAX_PRESENTED_ACTION = 120;
export const MAX_PRESENTED_BODY = 20_000;

/** What a conversation shows in place of a prompt that the app wrote. The agent gets the prompt whole. */
export function presentationOf(action: string, body = ''): UserPresentation {
  const shown = cutText(body.trim(), MAX_PRESENTED_BODY);
  return { action: cutText(action.trim(), MAX_PRESENTED_ACTION), ...(shown && { body: shown }) };
}
