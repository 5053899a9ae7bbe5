/*
 * Checks the path of an audit report from the auditor's raw answer through validation to Markdown.
 * Most cases start from a valid example and change one part of it, then compare the exact list of
 * issues. The rest cover older and edited reports, the decision about rework, and the text that is
 * exported. The examples are shared by the tests, so changes are made on copies.
 */
import { Ajv } from 'ajv';
import { expect, test } from 'vitest';
import type { AuditReport, AuditVerificationCheck } from '../types/planning/audit-report.ts';
import { exportAuditReportMarkdown } from './audit-markdown.ts';
import {
  auditRequiresRework,
  AuditReportValidationError,
  parseAuditReportContent,
  validateAuditReportContent,
  type AuditValidationOptions,
} from './audit-report.ts';
import { AUDIT_REPORT_SCHEMA } from './audit-schemas.ts';
import { EXAMPLE_AUDIT, EXAMPLE_FAILED_AUDIT } from './test-audit.ts';

const { verification } = EXAMPLE_AUDIT;
// The verification is optional in the type. Stopping here lets the checks be read below, and makes
// a broken example fail at once instead of in every test.
if (!verification) throw new Error('The example has no verification');
const { checks } = verification;

/**
 * Merges at the top level only: a changed `verification` replaces the whole of it. An accepted
 * report gives an empty list.
 */
function issuesOf(changes: object, options?: AuditValidationOptions): readonly string[] {
  try {
    validateAuditReportContent({ ...EXAMPLE_AUDIT, ...changes }, options);
    return [];
  } catch (error) {
    if (error instanceof AuditReportValidationError) return error.issues;
    // Any other error is a failure of the code under test and must not pass for a list of issues.
    throw error;
  }
}
/**
 * Changes the check of kind "test" alone, which stands at index 3 in the messages expected below.
 * A key given as undefined overrides the example's value, which is how a case takes the exit code
 * away.
 */
const withTest = (changes: Partial<AuditVerificationCheck>) => ({
  verification: {
    ...verification,
    checks: checks.map((check) => (check.kind === 'test' ? { ...check, ...changes } : check)),
  },
});

test('a report is taken as the auditor writes it, and holds what its schema asks for', () => {
  // Strict mode is off, so Ajv does not throw over schema keywords that it does not know.
  expect(new Ajv({ strict: false }).validate(AUDIT_REPORT_SCHEMA, EXAMPLE_AUDIT)).toBe(true);
  expect(validateAuditReportContent(EXAMPLE_AUDIT, { requireVerification: true })).toEqual(EXAMPLE_AUDIT);
  // Builds an answer in an older shape: the recommendation is missing and `requiredRemediation`
  // lists its steps instead. It is also wrapped in prose and a code fence, with null for absent
  // parts, and parsing has to cope with all of that at once.
  const { resolutionRecommendation: _absent, ...older } = EXAMPLE_FAILED_AUDIT;
  const raw = `Here it is:\n\`\`\`json\n${JSON.stringify({
    ...older,
    auditedFiles: null,
    verification: null,
    requiredRemediation: ['Keep the line', 'Test it'],
  })}\n\`\`\``;
  expect(parseAuditReportContent(raw)).toMatchObject({
    resolutionRecommendation: '- Keep the line\n- Test it',
    findings: EXAMPLE_FAILED_AUDIT.findings,
  });
  expect(() => parseAuditReportContent('I found nothing.')).toThrow(/not valid JSON/);
  expect(auditRequiresRework(EXAMPLE_FAILED_AUDIT)).toBe(true);
  const [finding] = EXAMPLE_FAILED_AUDIT.findings;
  // The same finding, lowered to info, no longer asks for rework.
  expect(auditRequiresRework({ findings: finding ? [{ ...finding, severity: 'info' }] : [] })).toBe(false);
});

// Each row holds the fault, the changes to the example, the issues expected and, where needed, the
// options. In the row with the unknown finding, `slice(0, 2)` and `checks[3]` leave out index 2,
// the typecheck, so that kind is reported as missing.
test.each<[string, object, readonly string[], AuditValidationOptions?]>([
  [
    'missing texts and malformed entries',
    { executiveSummary: ' ', findings: ['x', { ...EXAMPLE_FAILED_AUDIT.findings[0], severity: 'bad' }], conclusion: 1 },
    [
      'findings[0] must be an object',
      'findings[1].severity is invalid',
      'executiveSummary is required',
      'conclusion is required',
    ],
  ],
  [
    'no audited files where evidence is asked for',
    { auditedFiles: [] },
    ['auditedFiles must be a non-empty array', 'auditedFiles is required for an Assignment audit'],
    { requireVerification: true },
  ],
  [
    'a check that passed without an exit code',
    withTest({ exitCode: undefined }),
    [
      'verification.checks[3].exitCode is required when the check ran',
      'verification.checks[3].exitCode must be 0 when passed',
    ],
  ],
  [
    'a check that did not run and yet ended',
    withTest({ status: 'not_applicable' }),
    ['verification.checks[3].exitCode must be omitted when the check did not run'],
  ],
  [
    'a finding that is not there, a missing kind and a file that nothing checked',
    {
      auditedFiles: [{ path: 'src/other.ts', reason: 'Read' }],
      verification: { ...verification, checks: [...checks.slice(0, 2), { ...checks[3], findingIds: ['gone'] }] },
    },
    [
      'verification.checks must include a typecheck result',
      'verification check test references unknown finding gone',
      'src/other.ts is missing from format verification scope',
      'src/other.ts is missing from lint verification scope',
    ],
  ],
  [
    'nothing executed and one check unexplained',
    withTest({ status: 'not_applicable', exitCode: undefined }),
    [
      'Assignment audit requires at least one executed verification check backed by auditor evidence, or an explicit not_applicable justification for every check',
    ],
    { requireVerification: true },
  ],
])('a report is refused for %s', (_fault, changes, issues, options) => {
  // Compares the whole list, so an extra issue or another order fails as well.
  expect(issuesOf(changes, options)).toEqual(issues);
});

test('an edited report may have lost what its checks refer to', () => {
  const edited = {
    ...EXAMPLE_AUDIT,
    ...withTest({ findingIds: ['gone'] }),
    auditedFiles: [{ path: 'x', reason: 'y' }],
  };
  // Without the option, an unknown finding and an unchecked file are both issues. With it the
  // report is accepted, and the reference to the lost finding is dropped.
  const content = validateAuditReportContent(edited, { tolerateCrossReferenceDrift: true });
  expect(content.verification?.checks[3]?.findingIds).toEqual([]);
});

test('a report reads as Markdown with links to the stored output', () => {
  const report: AuditReport = {
    schemaVersion: 1,
    id: 'audit-1',
    version: 2,
    projectId: 'p',
    threadId: 't',
    assignmentId: 'plan',
    assignmentVersion: 3,
    reworkCycle: 1,
    provenance: { source: 'agent', actor: 'auditor', harnessId: 'pi', providerId: 'x', modelId: 'y' },
    content: {
      ...EXAMPLE_FAILED_AUDIT,
      ...withTest({ evidencePath: '.tdl/specs/x/audit/runs/1/evidence/test-1.txt' }),
    },
    outcome: 'rework_required',
    evidenceValidation: 'partial',
    evidenceIssues: ['lint was not run'],
    annotations: [],
    createdAt: 0,
    updatedAt: 0,
  };
  const markdown = exportAuditReportMarkdown(report);
  // `.` does not match a line break, so the notice must fit on one line, followed by the bare ">"
  // and the issue.
  expect(markdown).toMatch(/^# Audit Report\n\nAudit-Version: 2\n\n> Report generated, .*\n>\n> - lint was not run\n/);
  expect(markdown).toContain('\nAssignment: plan v3\nWork-Cycle: Rework 1\n\n## Executive Summary\n');
  expect(markdown).toContain('### The last line is lost\n\n**Severity:** high\n');
  // The label keeps the stored path, while the target climbs four folders first, from the default
  // prefix.
  expect(markdown).toContain(
    '  - Full output: [`.tdl/specs/x/audit/runs/1/evidence/test-1.txt`](../../../../.tdl/specs/x/audit/runs/1/evidence/test-1.txt)\n',
  );
  // Takes out both optional parts, as in a report that recorded neither.
  const { verification: _none, auditedFiles: _files, ...plain } = EXAMPLE_AUDIT;
  // Without an assignment or a specification the header falls back to the scope line. `[^]*` also
  // crosses line breaks, so the pattern fixes the order of the parts and not what lies between
  // them.
  expect(exportAuditReportMarkdown({ ...report, assignmentId: undefined, independent: true, content: plain })).toMatch(
    /Audit-Scope: Independent \(no specification\)\n[^]*No findings\.\n[^]*## Verification\n\nNot recorded\.\n\n### Utilities and MCPs\n\nNot recorded\.\n\n### Limitations\n\nNone recorded\.\n/,
  );
});
