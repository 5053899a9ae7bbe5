/*
 * Builds the JSON schema of a whole plan out of shared fragments: the plan takes phases and tasks,
 * and needs at least one of each. It settles shape alone; whether ids are unique, references
 * resolve and dependencies form a ring is checked by `validateAssignment`.
 */
import { objectSchema } from '../gateway/tool-definition.ts';
import type { JsonSchema } from '../gateway/tool-definition.ts';

const TEXT = { type: 'string', minLength: 1 };
const TEXTS = { type: 'array', items: TEXT };

const PHASE = objectSchema({ id: TEXT, title: TEXT, description: TEXT, info: { type: 'string' } }, [
  'id',
  'title',
  'description',
]);

/**
 * `info` alone may be left out. `dependsOn` and `expectedFiles` have to be present but may be
 * `[]`, while `auditChecklist` needs an entry.
 */
const TASK = objectSchema(
  {
    id: TEXT,
    phaseId: TEXT,
    title: TEXT,
    description: TEXT,
    info: { type: 'string' },
    prompt: TEXT,
    owner: { type: 'string', enum: ['senior', 'worker'] },
    dependsOn: TEXTS,
    expectedFiles: TEXTS,
    auditChecklist: { ...TEXTS, minItems: 1 },
  },
  ['id', 'phaseId', 'title', 'description', 'prompt', 'owner', 'dependsOn', 'expectedFiles', 'auditChecklist'],
);

/** The task graph of an Assignment, wherever a model writes one. */
export const ASSIGNMENT_PLAN_SCHEMA: JsonSchema = objectSchema(
  {
    title: TEXT,
    summary: { ...TEXT, description: 'Concise TL;DR of the Assignment execution plan.' },
    phases: { type: 'array', minItems: 1, items: PHASE },
    tasks: { type: 'array', minItems: 1, items: TASK },
  },
  ['title', 'summary', 'phases', 'tasks'],
);
