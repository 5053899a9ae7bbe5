import type { Assistant } from '../types/assistant.ts';
import { assistantIsBuiltin } from './assistant.ts';

type Ordered = Pick<Assistant, 'id' | 'builtin' | 'pinned' | 'pinnedAt' | 'sortOrder' | 'createdAt'>;

/** Smaller is higher in the list. */
function assistantOrderKey({ sortOrder, createdAt }: Pick<Assistant, 'sortOrder' | 'createdAt'>): number {
  return sortOrder ?? createdAt;
}

/** Only the user moves an assistant: nothing that work or an edit changes counts here. */
function compareAssistants(a: Ordered, b: Ordered): number {
  return (
    Number(assistantIsBuiltin(b)) - Number(assistantIsBuiltin(a)) ||
    Number(b.pinned) - Number(a.pinned) ||
    (a.pinned ? (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0) : 0) ||
    assistantOrderKey(a) - assistantOrderKey(b) ||
    b.createdAt - a.createdAt ||
    (a.id < b.id ? -1 : Number(a.id > b.id))
  );
}

export function sortAssistants<T extends Ordered>(assistants: readonly T[]): T[] {
  return assistants.toSorted(compareAssistants);
}
