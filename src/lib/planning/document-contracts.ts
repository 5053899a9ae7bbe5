/*
 * Holds the names under which agents submit documents and the JSON schema of an engineering
 * specification. The schema is built from the inside out: checkpoints and file operations go into
 * phases, and phases into the specification, which also embeds the assignment plan schema.
 * additionalInfo and assignment are the two members of the specification that may be left out.
 */
import { ASSIGNMENT_PLAN_SCHEMA } from '../assignment/assignment-plan-schema.ts';
import { objectSchema } from '../gateway/tool-definition.ts';
import type { JsonSchema } from '../gateway/tool-definition.ts';
import { FILE_OPERATIONS } from '../types/planning/spec.ts';

/** The names by which agents know the documents that they submit. */
export const ENGINEERING_SPEC_TOOL_NAME = 'engineering_spec';
/**
 * Agents call by the string, which need not resemble the constant, so changing a value changes
 * what they must call.
 */
export const BRAINSTORM_DOCUMENT_TOOL_NAME = 'tdl_brainstorm_doc';
export const PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME = 'tdl_prd';
export const ASSIGNMENT_PLAN_TOOL_NAME = 'tdl_assignment';
export const FEATURE_AUDIT_TOOL_NAME = 'request_audit';
export const AUDIT_REPORT_TOOL_NAME = 'audit_report';
export const PROPOSE_MEMORY_TOOL_NAME = 'propose_memory';

const TEXT = { type: 'string', minLength: 1 };
/**
 * Allows an empty list, which suits constraints and risks: they must be given but may hold
 * nothing. Where one item is the least, as for successCriteria, minItems is added at the place of
 * use.
 */
const TEXTS = { type: 'array', items: TEXT };

/**
 * Evidence is required with each checkpoint, so a description alone does not satisfy the schema.
 */
const CHECKPOINT = objectSchema({ id: TEXT, description: TEXT, evidence: TEXT }, ['id', 'description', 'evidence']);

/**
 * The choices come from the shared FILE_OPERATIONS, so the schema follows when an operation is
 * added there.
 */
const FILE_OPERATION = objectSchema(
  {
    path: { ...TEXT, description: 'Project-relative path.' },
    operation: { type: 'string', enum: FILE_OPERATIONS },
    reason: TEXT,
  },
  ['path', 'operation', 'reason'],
);

/**
 * All members are required, but fileOperations may be an empty list for a phase that touches no
 * files, whereas at least one checkpoint must be there.
 */
const PHASE = objectSchema(
  {
    id: TEXT,
    title: TEXT,
    objective: TEXT,
    checkpoints: { type: 'array', minItems: 1, items: CHECKPOINT },
    fileOperations: { type: 'array', items: FILE_OPERATION },
    commit: TEXT,
  },
  ['id', 'title', 'objective', 'checkpoints', 'fileOperations', 'commit'],
);

/** An engineering specification as a model writes it. */
export const SPEC_GENERATION_SCHEMA: JsonSchema = objectSchema(
  {
    problem: {
      ...TEXT,
      description: 'The concrete user problem and the current failure, as readable Markdown with paragraphs or lists.',
    },
    resolutionSummary: {
      ...TEXT,
      description:
        'A concise TL;DR of the implementation-ready resolution in readable Markdown. Several steps or recommendations go in a Markdown list, one item a line, never as inline parenthesised numbering.',
    },
    phases: { type: 'array', minItems: 1, items: PHASE },
    successCriteria: { ...TEXTS, minItems: 1 },
    testStrategy: {
      ...TEXT,
      description: 'Readable Markdown, with a list, one item a line, when it holds several distinct checks.',
    },
    documentationRequirements: { ...TEXTS, minItems: 1 },
    additionalInfo: {
      ...TEXT,
      description:
        'Optional free-form Markdown, Mermaid diagrams included, only for useful information that fits no other section.',
    },
    commitPattern: TEXT,
    constraints: TEXTS,
    risks: TEXTS,
    assignment: ASSIGNMENT_PLAN_SCHEMA,
  },
  [
    'problem',
    'resolutionSummary',
    'phases',
    'successCriteria',
    'testStrategy',
    'documentationRequirements',
    'commitPattern',
    'constraints',
    'risks',
  ],
);
