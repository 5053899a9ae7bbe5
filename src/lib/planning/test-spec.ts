import type { EngineeringSpec, EngineeringSpecContent } from '../types/planning/spec.ts';

/** A complete specification, for tests. */
export const EXAMPLE_CONTENT: EngineeringSpecContent = {
  problem: 'Exports lose the currency.',
  resolutionSummary: 'Write the currency with every amount.',
  phases: [
    {
      id: 'export',
      title: 'Export',
      objective: 'Amounts carry their currency.',
      checkpoints: [{ id: 'currency', description: 'A column names it', evidence: 'The export test passes' }],
      fileOperations: [{ path: 'src/export.ts', operation: 'edit', reason: 'The column is missing' }],
      commit: 'Exports name the currency',
    },
  ],
  successCriteria: ['Every amount has a currency'],
  testStrategy: 'A unit test of the export.',
  documentationRequirements: ['The file format'],
  commitPattern: 'A plain sentence',
  constraints: ['Old files stay readable'],
  risks: ['Spreadsheets with fixed columns'],
};

export const exampleSpec = (changes: Partial<EngineeringSpec> = {}): EngineeringSpec => ({
  schemaVersion: 1,
  id: 'spec',
  projectId: 'project',
  threadId: 'thread',
  version: 1,
  status: 'draft',
  content: EXAMPLE_CONTENT,
  annotations: [],
  dismissedValidationIssues: [],
  decisionComments: [],
  context: [],
  provenance: { source: 'agent', actor: 'Sr. Engineer', createdAt: 1 },
  createdAt: 1,
  updatedAt: 1,
  ...changes,
});
