/*
 * Builds the JSON schemas by which a model learns the shape of an audit report and of a request
 * for an audit. Small pieces for text, lists and enums are put together into findings and checks,
 * and those into the report. The enums come from the same constants that the validator in
 * audit-report.ts reads, so a new choice reaches both. The report does not require auditedFiles or
 * verification, which the validator also demands only on request.
 */
import { objectSchema } from '../gateway/tool-definition.ts';
import type { JsonSchema } from '../gateway/tool-definition.ts';
import {
  CHECK_KINDS,
  CHECK_STATUSES,
  REQUIRED_CHECK_KINDS,
  SEVERITIES,
  UTILITY_STATUSES,
} from '../types/planning/audit-report.ts';

/**
 * A single space satisfies minLength 1; the validator trims and is therefore the stricter of the
 * two.
 */
const TEXT = { type: 'string', minLength: 1 };
/**
 * The list itself may be empty, as limitations and the findingIds of a passed check may be.
 */
const TEXTS = { type: 'array', items: TEXT };
const oneOf = (values: readonly string[]): JsonSchema => ({ type: 'string', enum: values });

/** Every one of the properties is required. */
const whole = (properties: Record<string, JsonSchema>): JsonSchema => objectSchema(properties, Object.keys(properties));

const FINDING = whole({ id: TEXT, title: TEXT, severity: oneOf(SEVERITIES), description: TEXT, evidence: TEXT });

/**
 * The exit code and the justification depend on the status, so they are left out of the required
 * names and their rule stands in the descriptions. The command is required but has no minimum
 * length, because it is empty for a check that did not run.
 */
const CHECK = objectSchema(
  {
    id: TEXT,
    kind: oneOf(CHECK_KINDS),
    command: { type: 'string', description: 'As it was executed; empty when the check did not run.' },
    files: { ...TEXTS, description: 'The files that the check covered.' },
    status: oneOf(CHECK_STATUSES),
    exitCode: { type: 'number', description: 'Left out when the check did not run.' },
    evidence: TEXT,
    justification: { ...TEXT, description: 'The concrete reason why the check did not run.' },
    findingIds: { ...TEXTS, description: 'The findings that the check supports; a failed check has at least one.' },
  },
  ['id', 'kind', 'command', 'files', 'status', 'evidence', 'findingIds'],
);

/** An audit report as its auditor writes it. */
export const AUDIT_REPORT_SCHEMA: JsonSchema = objectSchema(
  {
    executiveSummary: TEXT,
    findings: { type: 'array', items: FINDING },
    auditedFiles: { type: 'array', minItems: 1, items: whole({ path: TEXT, reason: TEXT }) },
    verification: whole({
      repositoryRevision: TEXT,
      scope: TEXT,
      checks: { type: 'array', minItems: REQUIRED_CHECK_KINDS.length, items: CHECK },
      utilities: {
        type: 'array',
        minItems: 1,
        items: whole({ name: TEXT, status: oneOf(UTILITY_STATUSES), evidence: TEXT }),
      },
      limitations: TEXTS,
    }),
    resolutionRecommendation: TEXT,
    conclusion: TEXT,
  },
  ['executiveSummary', 'findings', 'resolutionRecommendation', 'conclusion'],
);

/** What an agent says when it asks for an audit of its work. */
export const FEATURE_AUDIT_SCHEMA: JsonSchema = whole({
  summary: {
    ...TEXT,
    description: 'Concise summary of the completed implementation and verification evidence.',
  },
});
