import { readAssistantRecap } from '../../lib/assistants/recap.ts';
import { assistantResultText, hasResultTag } from '../../lib/conversation/assistant-result.ts';

/** Stands alone on the last line of what was written on behalf of another conversation. */
export const THREAD_LINK = /\s*^@thread:([\w-]+)\s*$/m;

/** What an assistant has said, without what is meant for the app. */
export function saidByAssistant(raw: string): string {
  const text = raw.replace(THREAD_LINK, '');
  return readAssistantRecap(text)?.rundown ?? (hasResultTag(text) ? assistantResultText(text) : text);
}
