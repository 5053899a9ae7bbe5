import { expect, test } from 'vitest';
import type { EngineeringSpecContent } from '../types/planning/spec.ts';
import { validateEngineeringSpec } from './spec-validation.ts';
import { EXAMPLE_CONTENT, exampleSpec } from './test-spec.ts';

const [phase] = EXAMPLE_CONTENT.phases as [EngineeringSpecContent['phases'][number]];
const [checkpoint] = phase.checkpoints as [(typeof phase.checkpoints)[number]];
const issuesOf = (changes: Parameters<typeof exampleSpec>[0]) =>
  validateEngineeringSpec(exampleSpec(changes)).issues.map(
    ({ code, section, path, message }) => `${code} ${section} ${path} ${message}`,
  );
const content = (changes: Partial<EngineeringSpecContent>) => ({ content: { ...EXAMPLE_CONTENT, ...changes } });

test('what is missing from a specification is named with its place, once and in order', () => {
  expect(validateEngineeringSpec(exampleSpec())).toEqual({ valid: true, issues: [] });
  expect(issuesOf(content({ problem: ' ', phases: [], risks: [], successCriteria: ['Fast', ''] }))).toEqual([
    'required problem content.problem Problem is required.',
    'required resolution content.phases Resolution must contain at least one phase.',
    'required success_criteria content.successCriteria[1] Success criteria item is required.',
    'required constraints_risks content.risks Risks must contain at least one item.',
  ]);
  expect(
    issuesOf(
      content({
        phases: [
          { ...phase, commit: '', fileOperations: [] },
          {
            ...phase,
            id: '',
            checkpoints: [
              { ...checkpoint, id: 'export' },
              { ...checkpoint, id: '', evidence: '' },
            ],
            fileOperations: [{ path: '../x', operation: 'edit', reason: 'Because' }],
          },
        ],
      }),
    ),
  ).toEqual([
    'required commit_pattern content.phases[0].commit Phase commit is required.',
    'required resolution content.phases[0].fileOperations Each phase must declare at least one expected file operation.',
    'required resolution content.phases[1].id Phase id is required.',
    'duplicate_id resolution content.phases[1].checkpoints[0].id Checkpoint id "export" duplicates content.phases[0].id.',
    'required resolution content.phases[1].checkpoints[1].id Checkpoint id is required.',
    'missing_evidence resolution content.phases[1].checkpoints[1].evidence Checkpoint "2" requires observable evidence.',
    'invalid_path resolution content.phases[1].fileOperations[0].path The path must be relative to the project and stay within it.',
  ]);
});

test('a dismissed issue stays hidden only as long as it is the very same', () => {
  const incomplete = exampleSpec(content({ constraints: [] }));
  const [issue] = validateEngineeringSpec(incomplete).issues;
  if (!issue) throw new Error('There is an issue');
  const dismissedValidationIssues = [{ ...issue, dismissedAt: 1 }];
  expect(validateEngineeringSpec({ ...incomplete, dismissedValidationIssues }).valid).toBe(true);
  const other = exampleSpec({ ...content({ risks: [] }), dismissedValidationIssues });
  expect(validateEngineeringSpec(other).issues).toHaveLength(1);
});
