import { assistantIsBuiltin, assistantKnowledgeComplete } from '../../../lib/assistants/assistant.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import type { MessageAuthor } from '../../../lib/types/agent-message.ts';

/** A copy, so that a conversation keeps naming who spoke after a rename or a deletion. */
export function delegationAuthor({ id, name, icon, iconType, customSvg, color }: Assistant): MessageAuthor {
  return {
    assistantId: id,
    name,
    ...(icon && { icon }),
    ...(iconType && { iconType }),
    ...(customSvg && { customSvg }),
    ...(color && { color }),
  };
}

/** Whether work can be handed to the assistant. It then runs on the model of the conversation that hands it over. */
export function assistantCanDelegate(
  assistant: Pick<Assistant, 'id' | 'name' | 'builtin' | 'paused' | 'knowledge'>,
): { ok: true } | { ok: false; reason: string } {
  const { name, paused } = assistant;
  if (assistantIsBuiltin(assistant)) return { ok: false, reason: 'Orvo delegates; it does not take work' };
  if (paused) return { ok: false, reason: `${name} is paused` };
  if (!assistantKnowledgeComplete(assistant)) return { ok: false, reason: `${name} has no instructions yet` };
  return { ok: true };
}
