import type { Assistant } from '../types/assistant.ts';

export const ORVO_ASSISTANT_ID = 'orvo';
/** The title of the thread in which an assistant's knowledge is written. */
export const ASSISTANT_SETUP_TITLE = 'Getting started';
/** What an assistant is called until its owner names it. */
export const ASSISTANT_PLACEHOLDER_NAME = 'New assistant';

export function assistantIsOrvo({ id }: Pick<Assistant, 'id'>): boolean {
  return id === ORVO_ASSISTANT_ID;
}

/** Rows from before the flag existed are known by their reserved id. */
export function assistantIsBuiltin(assistant: Pick<Assistant, 'id' | 'builtin'>): boolean {
  return assistant.builtin === true || assistantIsOrvo(assistant);
}

export function assistantIsUnnamed({ name }: Pick<Assistant, 'name'>): boolean {
  return name.trim() === ASSISTANT_PLACEHOLDER_NAME;
}

export function assistantIsScheduled({ scheduled }: { scheduled?: boolean }): boolean {
  return scheduled !== false;
}

/** A task belongs to what its assistant does by itself, by its clock or at "Run now", unless it runs only by hand. */
export function taskIsRegular({ scheduled }: { scheduled?: boolean }): boolean {
  return scheduled !== false;
}

/** Without knowledge an assistant is a draft and never runs. */
export function assistantKnowledgeComplete({ knowledge }: Pick<Assistant, 'knowledge'>): boolean {
  return knowledge.trim() !== '';
}

/** The save that turned a draft into an assistant that can run. */
export function assistantFirstKnowledgeSave(
  before: Pick<Assistant, 'knowledge'>,
  after: Pick<Assistant, 'knowledge'>,
): boolean {
  return !assistantKnowledgeComplete(before) && assistantKnowledgeComplete(after);
}
