/*
 * Stores audit reports as numbered versions in the audit_versions table and derives from the
 * content whether the work passed. Writes go through DocumentVersions, while the lookup of a
 * thread's newest version runs its own SQL. A new audit adds a version; edits and annotation
 * changes copy an existing report with the change and write it under the same ID and version.
 * Reads by report ID are also checked against project and thread, so a report of another thread
 * counts as not found.
 */
import { generateId } from '../../../lib/ids.ts';
import { exportAuditReportMarkdown } from '../../../lib/planning/audit-markdown.ts';
import { auditRequiresRework } from '../../../lib/planning/audit-report.ts';
import type { AuditAnnotationInput, AuditReport } from '../../../lib/types/planning/audit-report.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import { AUDIT_VERSIONS_SQL } from '../../database/schema/planning.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from '../documents/annotations.ts';
import { DocumentVersions } from '../documents/document-versions.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';

export type AuditReportInput = Omit<
  AuditReport,
  'schemaVersion' | 'id' | 'version' | 'outcome' | 'annotations' | 'createdAt' | 'updatedAt'
>;

type Address = [projectId: string, threadId: string, reportId: string, version: number];

/** The audit reports on each thread: every audit adds a version to the thread's one report. */
export class AuditEngine {
  readonly #database: Database;
  readonly #versions: DocumentVersions<AuditReport>;

  constructor(database: Database, files: FeatureFiles) {
    database.run(AUDIT_VERSIONS_SQL);
    this.#database = database;
    this.#versions = new DocumentVersions<AuditReport>(database, files, {
      table: 'audit_versions',
      idColumn: 'report_id',
      hasStateColumns: false,
      versionFile: auditReportFile,
      markdown: exportAuditReportMarkdown,
      isForAnyThread: true,
    });
  }

  /**
   * The newest version decides the numbers: after version 3 the report keeps its ID and gets
   * version 4, and without a predecessor it gets a fresh ID and version 1. Outcome and annotations
   * are set after the spread of the input, so they win over it. Annotations start empty; those of
   * the version before stay with that version.
   */
  async create(input: AuditReportInput): Promise<AuditReport> {
    const previous = this.getActive(input.projectId, input.threadId);
    const now = Date.now();
    return this.#versions.write(
      withoutAbsent<AuditReport>({
        schemaVersion: 1,
        id: previous?.id ?? generateId(),
        version: (previous?.version ?? 0) + 1,
        ...input,
        outcome: auditRequiresRework(input.content) ? 'rework_required' : 'passed',
        annotations: [],
        createdAt: now,
        updatedAt: now,
      }),
    );
  }

  /** A stored version whose content was edited. */
  save(report: AuditReport): Promise<AuditReport> {
    // The outcome is worked out anew, since edited content can turn a passed report into one that
    // requires rework, or back.
    return this.#write({ ...report, outcome: auditRequiresRework(report.content) ? 'rework_required' : 'passed' });
  }

  /** Ascending. */
  listVersions(projectId: string, threadId: string, reportId: string): AuditReport[] {
    return this.#versions.list(reportId).filter((report) => isOf(report, projectId, threadId));
  }

  getVersion(...[projectId, threadId, reportId, version]: Address): AuditReport | null {
    const report = this.#versions.get(reportId, version);
    return report && isOf(report, projectId, threadId) ? report : null;
  }

  requireVersion(...address: Address): AuditReport {
    const report = this.getVersion(...address);
    if (!report) throw new Error(`Audit report not found: ${address[2]} v${address[3]}`);
    return report;
  }

  /** The newest, also once it is accepted. */
  getActive(projectId: string, threadId: string): AuditReport | null {
    // Asks by thread, because the report ID is not known here yet. Versions count upwards, so the
    // highest is the newest, and create builds on this row.
    const row = this.#database.get<{ data: string }>(
      'SELECT data FROM audit_versions WHERE project_id = ? AND thread_id = ? ORDER BY version DESC LIMIT 1',
      projectId,
      threadId,
    );
    return row ? this.#versions.parse(row.data) : null;
  }

  /** Of the version's Markdown, whether or not it was written. */
  markdownPath(...address: Address): Promise<string> {
    return this.#versions.markdownPath(...address);
  }

  /**
   * The version is looked up before any promise exists, so an unknown one throws at the call
   * itself and does not come back as a rejection. The same holds for updateAnnotation and
   * resolveAnnotation.
   */
  addAnnotation(...[project, thread, id, version, input]: [...Address, AuditAnnotationInput]): Promise<AuditReport> {
    const report = this.requireVersion(project, thread, id, version);
    const annotation = openAnnotation(input, generateId(), Date.now());
    return this.#write({ ...report, annotations: [...report.annotations, annotation] });
  }

  updateAnnotation(
    ...[project, thread, id, version, annotationId, body]: [...Address, annotationId: string, body: string]
  ): Promise<AuditReport> {
    const report = this.requireVersion(project, thread, id, version);
    return this.#withAnnotations(report, withAnnotationBody(report.annotations, annotationId, body));
  }

  resolveAnnotation(
    ...[project, thread, id, version, annotationId]: [...Address, annotationId: string]
  ): Promise<AuditReport> {
    const report = this.requireVersion(project, thread, id, version);
    return this.#withAnnotations(report, withAnnotationResolved(report.annotations, annotationId, Date.now()));
  }

  async #withAnnotations(
    report: AuditReport,
    annotations: AuditReport['annotations'] | undefined,
  ): Promise<AuditReport> {
    // Undefined stands for an annotation ID that was not found, and the caller gets a rejection.
    // The same array back means that nothing changed, so no write happens and updatedAt stays as
    // it was.
    if (!annotations) throw new Error('Audit annotation not found');
    return annotations === report.annotations ? report : this.#write({ ...report, annotations });
  }

  #write(report: AuditReport): Promise<AuditReport> {
    return this.#versions.write({ ...report, updatedAt: Date.now() });
  }
}

/**
 * Gives a relative path, for example versions/abc-audit-v3.md for version 3 of report abc.
 * AuditReview builds its paths to reports with it too.
 */
export function auditReportFile(reportId: string, version: number): string {
  return `versions/${reportId}-audit-v${version}.md`;
}

function isOf(report: AuditReport, projectId: string, threadId: string): boolean {
  return report.projectId === projectId && report.threadId === threadId;
}
