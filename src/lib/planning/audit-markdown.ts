/*
 * Renders an audit report as one Markdown text. `exportAuditReportMarkdown` gathers arrays of
 * lines from the helpers and joins them with a line break at the very end, so an empty string in
 * those arrays stands for a blank line. Parts that a report lacks become a fixed phrase or vanish,
 * and the report itself is never changed.
 */
import type { AuditReport, AuditReportContent, AuditVerificationCheck } from '../types/planning/audit-report.ts';

export interface AuditMarkdownOptions {
  /** Leads from the Markdown file to the project's folder, which the paths of stored output begin at. */
  evidenceLinkPrefix?: string;
}

/**
 * Leaves out fields that the text does not show, so a report can be rendered before it has an id
 * or annotations.
 */
type RenderedReport = Omit<AuditReport, 'id' | 'projectId' | 'threadId' | 'annotations'>;

/** The report lies in `.tdl/specs/<slug>/versions`. */
const PROJECT_FOLDER = '../../../../';

export function exportAuditReportMarkdown(
  report: RenderedReport,
  { evidenceLinkPrefix = PROJECT_FOLDER }: AuditMarkdownOptions = {},
): string {
  const { content } = report;
  // `auditedFiles` and `verification` may be absent. Their lists then come out empty, and an empty
  // list joins to an empty string, which `||` below turns into "Not recorded." or "None recorded."
  const { executiveSummary, findings, auditedFiles = [], verification, resolutionRecommendation, conclusion } = content;
  const files = auditedFiles.map(({ path, reason }) => `- \`${path}\` – ${reason}`);
  const utilities = (verification?.utilities ?? []).map(
    ({ name, status, evidence }) => `- **${name} (${status})** – ${evidence}`,
  );
  const limitations = (verification?.limitations ?? []).map((limitation) => `- ${limitation}`);
  const checks = (verification?.checks ?? []).map((check) => checkMarkdown(check, evidenceLinkPrefix));
  return [
    ...header(report),
    ...section('## Executive Summary', executiveSummary),
    ...section('## Findings', findings.map(findingMarkdown).join('\n\n') || 'No findings.'),
    ...section('## Audited Files', files.join('\n') || 'Not recorded.'),
    ...section(
      '## Verification',
      [
        ...(verification ? [`Repository revision: ${verification.repositoryRevision}`, verification.scope] : []),
        checks.join('\n\n') || 'Not recorded.',
      ].join('\n\n'),
    ),
    ...section('### Utilities and MCPs', utilities.join('\n') || 'Not recorded.'),
    ...section('### Limitations', limitations.join('\n') || 'None recorded.'),
    ...section('## Resolution & Recommendation', resolutionRecommendation),
    '## Conclusion',
    '',
    conclusion,
    '',
  ].join('\n');
}

function header(report: RenderedReport): string[] {
  const { version, evidenceValidation, evidenceIssues, reworkCycle, independent } = report;
  // Gives one line or none, as an array to spread, so a missing id or version leaves no gap in the
  // header.
  const linked = (label: string, id?: string, linkedVersion?: number) =>
    id && linkedVersion ? [`${label}: ${id} v${linkedVersion}`] : [];
  const specification = linked('Specification', report.specId, report.specVersion);
  // Shown only when no specification is linked, since the header below prefers that line.
  const scope = independent ? ['Audit-Scope: Independent (no specification)'] : [];
  // A rework cycle of 1 reads "Rework 1"; an absent one or 0 reads "Initial".
  const assignment =
    report.assignmentId && report.assignmentVersion !== undefined
      ? [
          `Assignment: ${report.assignmentId} v${report.assignmentVersion}`,
          `Work-Cycle: ${reworkCycle ? `Rework ${reworkCycle}` : 'Initial'}`,
        ]
      : [];
  return [
    '# Audit Report',
    '',
    `Audit-Version: ${version}`,
    ...(evidenceValidation === 'partial' ? partialEvidence(evidenceIssues) : []),
    ...linked('Brainstorm', report.brainstormId, report.brainstormVersion),
    ...(specification.length > 0 ? specification : scope),
    ...assignment,
    '',
  ];
}

function partialEvidence(issues: readonly string[]): string[] {
  // The leading blank line ends the paragraph of the version, and the bare ">" keeps the list of
  // issues inside the same quote.
  return [
    '',
    '> Report generated, evidence incomplete: some verification facts could not be matched to executed commands in the auditor transcript.',
    ...(issues.length > 0 ? ['>', ...issues.map((issue) => `> - ${issue}`)] : []),
  ];
}

/**
 * Ends with a blank line, so sections can follow each other without a separator of their own.
 */
function section(heading: string, body: string): string[] {
  return [heading, '', body, ''];
}

function findingMarkdown({ title, severity, description, evidence }: AuditReportContent['findings'][number]): string {
  return [`### ${title}`, `**Severity:** ${severity}`, description, `**Evidence:** ${evidence}`].join('\n\n');
}

function checkMarkdown(check: AuditVerificationCheck, evidenceLinkPrefix: string): string {
  const { kind, status, evidence, command, exitCode, files, findingIds, justification, evidencePath } = check;
  // Details that do not apply turn falsy and are dropped. The exit code is compared with undefined
  // because 0 is a result worth showing: it becomes the text "Exit code: 0", which is truthy and
  // stays.
  const details = [
    command && `Command: \`${command}\``,
    exitCode !== undefined && `Exit code: ${exitCode}`,
    files.length > 0 && `Files: ${files.join(', ')}`,
    findingIds.length > 0 && `Findings: ${findingIds.join(', ')}`,
    justification && `Not executed: ${justification}`,
    evidencePath && `Full output: [\`${evidencePath}\`](${encodeURI(`${evidenceLinkPrefix}${evidencePath}`)})`,
  ].flatMap((detail) => (detail ? [`  - ${detail}`] : []));
  return [`### ${kind}: ${status}`, '', evidence, ...details].join('\n');
}
