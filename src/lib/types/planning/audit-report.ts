import type { DocumentAnnotation, DocumentAnnotationInput } from './document.ts';

export const SEVERITIES = ['critical', 'high', 'medium', 'low', 'info'] as const;
export const CHECK_KINDS = ['format', 'lint', 'typecheck', 'test', 'build', 'other'] as const;
export const CHECK_STATUSES = ['passed', 'failed', 'not_applicable'] as const;
export const UTILITY_STATUSES = ['used', 'unavailable', 'not_applicable'] as const;

export type AuditSeverity = (typeof SEVERITIES)[number];
export type AuditCheckKind = (typeof CHECK_KINDS)[number];

/** Every verification reports on each of them. */
export const REQUIRED_CHECK_KINDS: readonly AuditCheckKind[] = ['format', 'lint', 'typecheck', 'test'];

export interface AuditFinding {
  id: string;
  title: string;
  severity: AuditSeverity;
  description: string;
  /** Markdown. */
  evidence: string;
}

export interface AuditedFile {
  path: string;
  /** Why it was inspected. */
  reason: string;
}

export interface AuditVerificationCheck {
  id: string;
  kind: AuditCheckKind;
  /** May be empty when the check did not run. */
  command: string;
  /** What it was run on. */
  files: string[];
  status: (typeof CHECK_STATUSES)[number];
  /** Absent when the check did not run. */
  exitCode?: number;
  /** Markdown. */
  evidence: string;
  /** The app's copy of the full output, relative to the project. */
  evidencePath?: string;
  /** Why the check did not run. */
  justification?: string;
  /** The findings it supports. */
  findingIds: string[];
}

/** A utility or MCP server that the auditor used, or looked for. */
export interface AuditVerificationUtility {
  name: string;
  status: (typeof UTILITY_STATUSES)[number];
  /** Markdown. */
  evidence: string;
}

export interface AuditVerification {
  repositoryRevision: string;
  /** Markdown. */
  scope: string;
  checks: AuditVerificationCheck[];
  utilities: AuditVerificationUtility[];
  limitations: string[];
}

/** What an auditor writes. */
export interface AuditReportContent {
  executiveSummary: string;
  findings: AuditFinding[];
  /** Markdown. */
  resolutionRecommendation: string;
  conclusion: string;
  /** Never empty when present. */
  auditedFiles?: AuditedFile[];
  verification?: AuditVerification;
}

/** The parts of a report that remarks point at. */
export const AUDIT_SECTIONS = [
  'executive_summary',
  'findings',
  'audited_files',
  'verification',
  'resolution_recommendation',
  'conclusion',
] as const;
export type AuditSection = (typeof AUDIT_SECTIONS)[number];

export type AuditAnnotationInput = DocumentAnnotationInput<AuditSection>;
export type AuditAnnotation = DocumentAnnotation<AuditSection>;

/** What the work was audited against, and by whom. */
export interface AuditReportOrigin {
  /** The approved specification. */
  specId?: string;
  specVersion?: number;
  /** The finalized Brainstorm that was implemented directly. */
  brainstormId?: string;
  brainstormVersion?: number;
  /** The conversation alone was the contract. */
  independent?: boolean;
  assignmentId?: string;
  assignmentVersion?: number;
  /** Of the Assignment; absent or 0 for its first audit. */
  reworkCycle?: number;
  provenance: {
    source: 'agent';
    actor: 'auditor';
    harnessId: string;
    providerId: string;
    modelId: string;
  };
}

export type AuditOutcome = 'passed' | 'rework_required';

/** One version of an audit report. */
export interface AuditReport extends AuditReportOrigin {
  schemaVersion: 1;
  /** Shared by all versions. */
  id: string;
  version: number;
  projectId: string;
  /** The thread whose work was audited, never the auditor's. */
  threadId: string;
  content: AuditReportContent;
  outcome: AuditOutcome;
  /** `partial` when the auditor's own session does not show all that it claims to have run. */
  evidenceValidation: 'complete' | 'partial';
  /** The claims that it does not show. */
  evidenceIssues: string[];
  annotations: AuditAnnotation[];
  createdAt: number;
  updatedAt: number;
}
