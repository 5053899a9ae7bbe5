/*
 * Stores what an audit run produces under `audit/runs/<runId>/`, in the feature files of the
 * coordinator's thread. The raw text of an attempt is written first and then read back to be
 * parsed, so the content that gets judged is the content on disk. The verdict goes into an errors
 * file beside the attempt and into one fixed file for the latest repair. For the final report, the
 * output of matched checks is written to text files, and the returned report carries short
 * evidence with paths to them. Nothing is remembered between calls, so callers pass the run and
 * thread each time.
 */
import { AuditReportValidationError, parseAuditReportContent } from '../../../lib/planning/audit-report.ts';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import type { AuditReportContent, AuditVerificationCheck } from '../../../lib/types/planning/audit-report.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type { AuditRepairManifest } from '../../chat/chat-engine/pure/audit-evidence.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { auditCheckIsExempt } from './execution-evidence.ts';

const LATEST_REPAIR = 'audit/latest-repair.json';
/**
 * Limit in characters for evidence that stays inline because its check gets no file.
 */
const SHORT_EVIDENCE = 320;

/** Where the newest attempt of an Assignment's audit stands. */
export interface AssignmentAuditRepairManifest extends AuditRepairManifest {
  schemaVersion: 1;
  projectId: string;
  threadId: string;
  assignmentId: string;
  /** Empty for an Assignment without one. */
  specId: string;
  specVersion: number;
  runId: string;
  updatedAt: number;
}

export interface AuditAttempt {
  projectId: string;
  /** The coordinator's. */
  threadId: string;
  runId: string;
  /** Counted from 1. */
  attempt: number;
}

export interface CheckEvidence extends Omit<AuditAttempt, 'attempt'> {
  content: AuditReportContent;
  /** By check id. */
  checkInvocations: ReadonlyMap<string, ToolPart>;
  /**
   * Counts as true when left out: a check that is not exempt must then have an invocation. With
   * false, such a check keeps its own shortened evidence.
   */
  requireInvocations?: boolean;
}

/** The working files of an Assignment's audit: what the auditor is corrected by, and what readers of the report look up. */
export class ChatEngineAuditReport extends EngineUnit {
  readonly #files: FeatureFiles;

  constructor(host: ChatEngine, files: FeatureFiles) {
    super(host);
    this.#files = files;
  }

  /** Before it is judged, so that the auditor can be shown what failed. */
  async persistAssignmentAuditAttempt({
    projectId,
    threadId,
    runId,
    attempt,
    rawOutput,
  }: AuditAttempt & { rawOutput: string }): Promise<{ relativePath: string; artifactPath: string }> {
    // An attempt of 0 or less is filed as `attempt-1.json`. The same run and attempt give the same
    // path.
    const relativePath = `audit/runs/${runId}/attempt-${Math.max(1, attempt)}.json`;
    await this.#files.write(projectId, threadId, relativePath, `${rawOutput.trimEnd()}\n`);
    return { relativePath, artifactPath: this.#files.relativePath(projectId, threadId, relativePath) };
  }

  /**
   * Takes the path that persisting returned as `relativePath`, not `artifactPath`. A missing file
   * rejects with a plain error, before any parsing.
   */
  async validatePersistedAssignmentAuditAttempt(
    projectId: string,
    threadId: string,
    relativePath: string,
  ): Promise<AuditReportContent> {
    const raw = await this.#files.read(projectId, threadId, relativePath);
    if (raw === null) throw new Error('Persisted Assignment audit attempt was not found');
    return parseAuditReportContent(raw, { requireVerification: true });
  }

  async writeAssignmentAuditRepairManifest(manifest: AssignmentAuditRepairManifest): Promise<void> {
    const { schemaVersion, attemptPath, errors, status, updatedAt, projectId, threadId, runId, attempt } = manifest;
    const write = (file: string, value: unknown) =>
      this.#files.write(projectId, threadId, file, `${JSON.stringify(value, null, 2)}\n`);
    // The writes run side by side, so one may land even if the other fails. The attempt's own file
    // holds only the verdict, while the latest file is replaced by the whole manifest, with its
    // ids and any previous errors.
    await Promise.all([
      write(`audit/runs/${runId}/attempt-${attempt}.errors.json`, {
        schemaVersion,
        attemptPath,
        errors,
        status,
        updatedAt,
      }),
      write(LATEST_REPAIR, manifest),
    ]);
  }

  /** Keeps the output of every check that ran, and has the report point at it. */
  async persistAssignmentAuditCheckEvidence(input: CheckEvidence): Promise<AuditReportContent> {
    const { projectId, threadId, runId, content, checkInvocations, requireInvocations = true } = input;
    const { verification } = content;
    if (!verification) return content;
    const counts = new Map<string, number>();
    const checks: AuditVerificationCheck[] = [];
    for (const check of verification.checks) {
      const call = checkInvocations.get(check.id);
      // These checks get no evidence file and no number. Runs of whitespace, line breaks included,
      // shrink to one space before the cut, so the limit is spent on text.
      if (auditCheckIsExempt(check) || (!call && !requireInvocations)) {
        checks.push({ ...check, evidence: check.evidence.replace(/\s+/g, ' ').trim().slice(0, SHORT_EVIDENCE) });
        continue;
      }
      // Checks are handled in order, so files of earlier checks are already written when this
      // throws.
      if (!call)
        throw new AuditReportValidationError([`verification.checks ${check.id} has no matched invocation to persist`]);
      // Numbers count per kind, not per report: kinds A, B, A give `A-1.txt`, `B-1.txt` and
      // `A-2.txt`.
      const number = (counts.get(check.kind) ?? 0) + 1;
      counts.set(check.kind, number);
      const file = `audit/runs/${runId}/evidence/${check.kind}-${number}.txt`;
      await this.#files.write(projectId, threadId, file, evidenceText(check, call));
      const outcome = `with exit code ${check.exitCode}`;
      checks.push({
        ...check,
        evidence: check.status === 'passed' ? `Passed ${outcome}.` : `Failed ${outcome}; see linked findings.`,
        evidencePath: this.#files.relativePath(projectId, threadId, file),
      });
    }
    // Builds new objects and leaves the caller's `content` as it was.
    return { ...content, verification: { ...verification, checks } };
  }
}

/**
 * Output that is missing or only whitespace becomes a placeholder line, and the error section
 * appears only if the call has an error. The empty last entry ends the file with a newline.
 */
function evidenceText({ id, kind, status, exitCode, files, command }: AuditVerificationCheck, call: ToolPart): string {
  const { output = '', error } = call.state;
  return [
    `Check: ${id}`,
    `Kind: ${kind}`,
    `Status: ${status}`,
    `Exit code: ${exitCode ?? 'not reported'}`,
    `Files: ${files.join(', ')}`,
    '',
    'Command:',
    command,
    '',
    'Output:',
    output.trimEnd() || '(No textual output was returned.)',
    ...(error ? ['', 'Tool error:', error.trimEnd()] : []),
    '',
  ].join('\n');
}
