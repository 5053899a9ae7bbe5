import { assistantIsBuiltin, assistantKnowledgeComplete } from '../../../lib/assistants/assistant.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import type { MessageAuthor } from '../../../lib/types/agent-message.ts';

/** Work that an Orvo conversation handed to an assistant. */
export interface OrvoDelegation {
  runThreadId: string;
  /** The conversation that hears of the outcome; absent when nobody does. */
  orvoThreadId?: string;
  assistantName: string;
  /** The assistant as it was at the handoff. */
  author: MessageAuthor;
}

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

/** Which runs still owe an Orvo conversation their answer. Forgotten with the process. */
export class OrvoDelegations {
  /** By run thread. */
  readonly #pending = new Map<string, OrvoDelegation>();
  /** Runs whose next answer the user asked for themselves. */
  readonly #directReplies = new Set<string>();

  remember(delegation: OrvoDelegation): void {
    this.#pending.set(delegation.runThreadId, delegation);
  }

  /** The run did not start after all. */
  forget(runThreadId: string): void {
    this.#pending.delete(runThreadId);
  }

  has(runThreadId: string): boolean {
    return this.#pending.has(runThreadId);
  }

  /** For news of a run that still owes its answer. */
  peek(runThreadId: string): OrvoDelegation | undefined {
    return this.#pending.get(runThreadId);
  }

  /** Takes it out. */
  settle(runThreadId: string): OrvoDelegation | undefined {
    const delegation = this.#pending.get(runThreadId);
    this.#pending.delete(runThreadId);
    return delegation;
  }

  markDirectReply(runThreadId: string): void {
    this.#directReplies.add(runThreadId);
  }

  /** Whether the run was marked; the mark is gone then. */
  takeDirectReply(runThreadId: string): boolean {
    return this.#directReplies.delete(runThreadId);
  }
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
