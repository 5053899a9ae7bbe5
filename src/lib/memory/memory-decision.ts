/*
 * Defines the answer a model gives when asked whether a turn holds something to remember, and
 * checks that answer when it comes back. The schema and the validator draw on the same category,
 * priority and length constants, so the two stay in step. The validator turns an untyped answer
 * into a decision or throws; a refusal to propose ends in the same empty decision that noMemory
 * builds.
 */
import { choiceSchema, flagSchema, objectSchema, textSchema } from '../gateway/tool-definition.ts';
import {
  MEMORY_CATEGORIES,
  MEMORY_LIMITS,
  MEMORY_PRIORITIES,
  type MemoryCategory,
  type MemoryPriority,
} from '../types/memory.ts';
import { assertEnum, isRecord, validateBoundedString } from '../validation.ts';

/**
 * Used in both the schema and the validator, because a model's answer is checked again on return.
 */
const MAX_TITLE_LENGTH = 80;

/** Where a decision may place a memory. What is stored depends on the kind of conversation. */
const MEMORY_DECISION_SCOPES = ['global', 'projects', 'project', 'thread', 'chat'] as const;
export type MemoryDecisionScope = (typeof MEMORY_DECISION_SCOPES)[number];

/** Whether a turn said something worth remembering, and what. The texts are empty when it did not. */
export interface MemoryDecision {
  propose: boolean;
  title: string;
  content: string;
  category: MemoryCategory;
  priority: MemoryPriority;
  scope: MemoryDecisionScope;
}

/**
 * Lists every scope, whatever the conversation; the narrower set is enforced only in
 * validateStructuredMemoryProposal.
 */
export const PROPOSE_MEMORY_SCHEMA = objectSchema(
  {
    propose: flagSchema(
      'True only when the user stated something lasting that must govern future turns after the current task.',
    ),
    title: textSchema('A concise title when propose is true, otherwise empty.', MAX_TITLE_LENGTH),
    content: textSchema(
      'The self-contained lasting information when propose is true, otherwise empty. Never the artifact the user asked for.',
      MEMORY_LIMITS.maxEntryCharacters,
    ),
    category: choiceSchema(MEMORY_CATEGORIES, 'The kind of durable information.'),
    priority: choiceSchema(MEMORY_PRIORITIES, 'How important it is to keep and apply it.'),
    scope: choiceSchema(MEMORY_DECISION_SCOPES, 'Where the memory applies. The prompt names the valid scopes.'),
  },
  ['propose', 'title', 'content', 'category', 'priority', 'scope'],
);

export function noMemory(scope: MemoryDecisionScope): MemoryDecision {
  // Category and priority are mere fillers that satisfy the type; readers must look at propose
  // first.
  return { propose: false, title: '', content: '', category: 'preference', priority: 'low', scope };
}

/** Reads a model's answer to the schema. */
export function validateStructuredMemoryProposal(
  value: unknown,
  allowedScopes: readonly MemoryDecisionScope[],
): MemoryDecision {
  if (!isRecord(value)) throw new Error('The memory extractor returned an invalid object');
  if (typeof value['propose'] !== 'boolean') throw new TypeError('Memory proposal decision is invalid');
  // The other fields are not read here, so a bad title or scope cannot fail an answer that
  // proposes nothing. The first allowed scope is used, or 'global' when the list is empty.
  if (!value['propose']) return noMemory(allowedScopes[0] ?? 'global');
  return {
    propose: true,
    title: validateBoundedString(value['title'], 'Memory title', 1, MAX_TITLE_LENGTH),
    content: validateBoundedString(value['content'], 'Memory content', 1, MEMORY_LIMITS.maxEntryCharacters),
    category: assertEnum(value['category'], MEMORY_CATEGORIES, 'Memory category'),
    priority: assertEnum(value['priority'], MEMORY_PRIORITIES, 'Memory priority'),
    scope: assertEnum(value['scope'], allowedScopes, 'Memory scope'),
  };
}
