import type { AuditReportContent, AuditVerificationCheck } from '../types/planning/audit-report.ts';

const check = (kind: AuditVerificationCheck['kind']): AuditVerificationCheck => ({
  id: kind,
  kind,
  command: '',
  files: ['src/export.ts'],
  status: 'not_applicable',
  evidence: 'The project has no script for it.',
  justification: 'The project has no script for it.',
  findingIds: [],
});

/** A report that an Assignment's audit could end with. */
export const EXAMPLE_AUDIT: AuditReportContent = {
  executiveSummary: 'The export works.',
  findings: [],
  resolutionRecommendation: 'Nothing is left to do.',
  conclusion: 'The work can be accepted.',
  auditedFiles: [{ path: 'src/export.ts', reason: 'It holds the export.' }],
  verification: {
    repositoryRevision: 'abc1234',
    scope: 'The export.',
    checks: [
      check('format'),
      check('lint'),
      check('typecheck'),
      {
        id: 'test',
        kind: 'test',
        command: 'bash npm test',
        files: ['src/export.ts'],
        status: 'passed',
        exitCode: 0,
        evidence: 'All tests pass.',
        findingIds: [],
      },
    ],
    utilities: [{ name: 'tdl_util_find', status: 'unavailable', evidence: 'There is no gateway.' }],
    limitations: [],
  },
};

/** The same, with something that has to be mended. */
export const EXAMPLE_FAILED_AUDIT: AuditReportContent = {
  ...EXAMPLE_AUDIT,
  executiveSummary: 'The export loses its last line.',
  findings: [
    {
      id: 'last-line',
      title: 'The last line is lost',
      severity: 'high',
      description: 'A file without a final line break ends one line early.',
      evidence: 'src/export.ts, line 3',
    },
  ],
};
