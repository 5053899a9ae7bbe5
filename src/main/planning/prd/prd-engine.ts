import { createHash } from 'node:crypto';
import { generateId } from '../../../lib/ids.ts';
import { exportPrdMarkdown, parseGeneratedPrdContent } from '../../../lib/planning/prd-content.ts';
import type {
  PrdAnnotationInput,
  PrdDocument,
  PrdEntryChoice,
  PrdOrigin,
  PrdStage,
  PrdWorkflowState,
} from '../../../lib/types/planning/prd.ts';
import { isEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from '../documents/annotations.ts';
import { DocumentVersions } from '../documents/document-versions.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';

type PrdErrorCode = 'invalid_transition' | 'not_found' | 'immutable' | 'invalid_id' | 'invalid_version';

export class PrdEngineError extends Error {
  override readonly name = 'PrdEngineError';
  readonly code: PrdErrorCode;

  constructor(code: PrdErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

type Origin = Omit<PrdOrigin, 'createdAt' | 'parentVersion'>;

interface WorkflowRow {
  entry_choice: PrdEntryChoice | null;
  stage: PrdStage;
  active_prd_id: string | null;
  active_prd_version: number | null;
  finalized_prd_version: number | null;
  finalized_input_hash: string | null;
  updated_at: number;
}

/** The product requirements of each thread: how they were entered, and the versions of the one document. Starts no turn. */
export class PrdEngine {
  readonly #database: Database;
  readonly #versions: DocumentVersions<PrdDocument>;
  readonly #now: () => number;
  readonly #generateId: () => string;

  constructor(
    database: Database,
    files: FeatureFiles,
    options: { now?: () => number; generateId?: () => string } = {},
  ) {
    this.#database = database;
    this.#versions = new DocumentVersions<PrdDocument>(database, files, {
      table: 'prd_versions',
      idColumn: 'prd_id',
      hasStateColumns: true,
      currentFile: 'prd.md',
      versionFile: prdFile,
      markdown: exportPrdMarkdown,
    });
    this.#now = options.now ?? Date.now;
    this.#generateId = options.generateId ?? generateId;
  }

  /** A thread whose Brainstorm is finalized begins with the draft. */
  ensureWorkflow(projectId: string, threadId: string): PrdWorkflowState {
    this.#requireThread(projectId, threadId);
    const stored = this.getWorkflowState(projectId, threadId);
    if (stored) return stored;
    const workflow: PrdWorkflowState = this.#hasFinalizedBrainstorm(projectId, threadId)
      ? { projectId, threadId, entryChoice: 'start_prd', stage: 'drafting', updatedAt: this.#now() }
      : { projectId, threadId, stage: 'choice_pending', updatedAt: this.#now() };
    this.#database.run(
      'INSERT INTO prd_workflow (project_id, thread_id, entry_choice, stage, updated_at) VALUES (?, ?, ?, ?, ?)',
      projectId,
      threadId,
      workflow.entryChoice ?? null,
      workflow.stage,
      workflow.updatedAt,
    );
    return workflow;
  }

  chooseEntry(projectId: string, threadId: string, choice: PrdEntryChoice): PrdWorkflowState {
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.stage !== 'choice_pending') {
      if (workflow.entryChoice === choice) return workflow;
      throw invalidTransition('PRD entry choice is already resolved');
    }
    this.#database.run(
      'UPDATE prd_workflow SET entry_choice = ?, stage = ?, updated_at = ? WHERE project_id = ? AND thread_id = ?',
      choice,
      choice === 'brainstorm_first' ? 'brainstorming' : 'drafting',
      this.#now(),
      projectId,
      threadId,
    );
    return this.ensureWorkflow(projectId, threadId);
  }

  /** Goes on once the Brainstorm that came first is finalized. */
  beginDrafting(projectId: string, threadId: string): PrdWorkflowState {
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.stage === 'drafting') return workflow;
    if (workflow.stage !== 'brainstorming') throw invalidTransition('PRD workflow is not awaiting Brainstorm');
    if (!this.#hasFinalizedBrainstorm(projectId, threadId))
      throw invalidTransition('Finalize Brainstorm before starting the PRD');
    this.#database.run(
      "UPDATE prd_workflow SET stage = 'drafting', updated_at = ? WHERE project_id = ? AND thread_id = ?",
      this.#now(),
      projectId,
      threadId,
    );
    return this.ensureWorkflow(projectId, threadId);
  }

  getWorkflowState(projectId: string, threadId: string): PrdWorkflowState | null {
    if (!this.#threadExists(projectId, threadId)) return null;
    const row = this.#database.get<WorkflowRow>(
      'SELECT * FROM prd_workflow WHERE project_id = ? AND thread_id = ?',
      projectId,
      threadId,
    );
    if (!row) return null;
    return withoutAbsent<PrdWorkflowState>({
      projectId,
      threadId,
      entryChoice: row.entry_choice ?? undefined,
      stage: row.stage,
      activePrdId: row.active_prd_id ?? undefined,
      activePrdVersion: row.active_prd_version ?? undefined,
      finalizedPrdVersion: row.finalized_prd_version ?? undefined,
      finalizedInputHash: row.finalized_input_hash ?? undefined,
      updatedAt: row.updated_at,
    });
  }

  getActive(projectId: string, threadId: string): PrdDocument | null {
    const { activePrdId, activePrdVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    if (!activePrdId || !activePrdVersion) return null;
    return this.getVersion(projectId, threadId, activePrdId, activePrdVersion);
  }

  getVersion(projectId: string, threadId: string, prdId: string, version: number): PrdDocument | null {
    if (!this.#threadExists(projectId, threadId)) return null;
    assertDocument(prdId, version);
    const document = this.#versions.get(prdId, version);
    return document?.projectId === projectId && document.threadId === threadId ? document : null;
  }

  /** Ascending. */
  listVersions(projectId: string, threadId: string, prdId: string): PrdDocument[] {
    if (!this.#threadExists(projectId, threadId)) return [];
    assertId(prdId, 'PRD');
    return this.#versions
      .list(prdId)
      .filter((document) => document.projectId === projectId && document.threadId === threadId);
  }

  async createDraft(projectId: string, threadId: string, value: unknown, provenance: Origin): Promise<PrdDocument> {
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.stage !== 'drafting' || workflow.activePrdId)
      throw invalidTransition('PRD workflow is not ready for a new draft');
    const content = parseGeneratedPrdContent(value);
    const createdAt = this.#now();
    return this.#writeActive({
      schemaVersion: 1,
      id: this.#newId('PRD'),
      projectId,
      threadId,
      version: 1,
      status: 'draft',
      content,
      generatedContent: content,
      annotations: [],
      provenance: { ...provenance, createdAt },
      createdAt,
      updatedAt: createdAt,
    });
  }

  /** The next version, which begins without remarks; the one before keeps its own. */
  async createVersion(
    projectId: string,
    threadId: string,
    prdId: string,
    value: unknown,
    provenance: Origin,
  ): Promise<PrdDocument> {
    this.#requireThread(projectId, threadId);
    assertId(prdId, 'PRD');
    const { stage, activePrdId, activePrdVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    if (stage !== 'drafting' || activePrdId !== prdId || !activePrdVersion)
      throw invalidTransition('PRD workflow is not drafting');
    const previous = this.#requireMutable(projectId, threadId, prdId, activePrdVersion);
    const content = parseGeneratedPrdContent(value);
    const createdAt = this.#now();
    return this.#writeActive(
      {
        ...previous,
        version: previous.version + 1,
        content,
        generatedContent: content,
        annotations: [],
        provenance: { ...provenance, parentVersion: previous.version, createdAt },
        createdAt,
        updatedAt: createdAt,
      },
      { ...previous, status: 'superseded', updatedAt: createdAt },
    );
  }

  async saveDraft(
    projectId: string,
    threadId: string,
    prdId: string,
    version: number,
    content: unknown,
  ): Promise<PrdDocument> {
    const document = this.#requireMutable(projectId, threadId, prdId, version);
    return this.#write({ ...document, content: parseGeneratedPrdContent(content) });
  }

  async addAnnotation(
    projectId: string,
    threadId: string,
    prdId: string,
    version: number,
    input: PrdAnnotationInput,
  ): Promise<PrdDocument> {
    const document = this.#requireMutable(projectId, threadId, prdId, version);
    if (!document.content.sections.some(({ id }) => id === input.section))
      throw invalidTransition(`PRD section ${input.section} is absent`);
    const body = annotationBody(input.body);
    const annotation = openAnnotation({ ...input, body }, this.#newId('annotation'), this.#now());
    return this.#write({ ...document, annotations: [...document.annotations, annotation] });
  }

  async updateAnnotation(
    projectId: string,
    threadId: string,
    prdId: string,
    version: number,
    annotationId: string,
    body: string,
  ): Promise<PrdDocument> {
    const document = this.#requireMutable(projectId, threadId, prdId, version);
    if (!document.annotations.some(({ id }) => id === annotationId)) throw annotationNotFound();
    const annotations = withAnnotationBody(document.annotations, annotationId, annotationBody(body));
    return this.#write({ ...document, annotations: annotations ?? document.annotations });
  }

  async resolveAnnotation(
    projectId: string,
    threadId: string,
    prdId: string,
    version: number,
    annotationId: string,
  ): Promise<PrdDocument> {
    const document = this.#requireMutable(projectId, threadId, prdId, version);
    const annotations = withAnnotationResolved(document.annotations, annotationId, this.#now());
    if (!annotations) throw annotationNotFound();
    return annotations === document.annotations ? document : this.#write({ ...document, annotations });
  }

  /** Open annotations don't stand in the way. */
  async finalize(projectId: string, threadId: string, prdId: string, version: number): Promise<PrdDocument> {
    this.#requireThread(projectId, threadId);
    const stored = this.#require(projectId, threadId, prdId, version);
    if (stored.status === 'finalized') return stored;
    const document = this.#requireMutable(projectId, threadId, prdId, version);
    const { content, annotations } = document;
    const finalizedInputHash = createHash('sha256').update(JSON.stringify({ content, annotations })).digest('hex');
    const finalizedAt = this.#now();
    return this.#versions.write(
      { ...document, status: 'finalized', finalizedAt, updatedAt: finalizedAt, finalizedInputHash },
      {
        workflow: () =>
          this.#database.run(
            `UPDATE prd_workflow SET stage = 'finalized', finalized_prd_version = ?, finalized_input_hash = ?,
             updated_at = ? WHERE project_id = ? AND thread_id = ?`,
            version,
            finalizedInputHash,
            finalizedAt,
            projectId,
            threadId,
          ),
      },
    );
  }

  /** Of the version's Markdown, whether or not it was written. */
  async markdownPath(projectId: string, threadId: string, prdId: string, version: number): Promise<string> {
    this.#requireThread(projectId, threadId);
    assertDocument(prdId, version);
    return this.#versions.markdownPath(projectId, threadId, prdId, version);
  }

  #require(projectId: string, threadId: string, prdId: string, version: number): PrdDocument {
    const document = this.getVersion(projectId, threadId, prdId, version);
    if (!document) throw new PrdEngineError('not_found', `PRD not found: ${prdId} v${version}`);
    return document;
  }

  #requireMutable(projectId: string, threadId: string, prdId: string, version: number): PrdDocument {
    this.#requireThread(projectId, threadId);
    assertDocument(prdId, version);
    const workflow = this.getWorkflowState(projectId, threadId);
    if (workflow?.stage !== 'drafting' || workflow.activePrdId !== prdId || workflow.activePrdVersion !== version)
      throw new PrdEngineError('immutable', 'Only the active PRD draft is mutable');
    const document = this.#require(projectId, threadId, prdId, version);
    if (document.status !== 'draft') throw new PrdEngineError('immutable', 'Finalized PRDs are immutable');
    return document;
  }

  #write(document: PrdDocument): Promise<PrdDocument> {
    return this.#versions.write({ ...document, updatedAt: this.#now() });
  }

  #writeActive(document: PrdDocument, superseded?: PrdDocument): Promise<PrdDocument> {
    const { projectId, threadId, id, version } = document;
    return this.#versions.write(document, {
      ...(superseded && { superseded }),
      workflow: () =>
        this.#database.run(
          `UPDATE prd_workflow SET stage = 'drafting', active_prd_id = ?, active_prd_version = ?, updated_at = ?
           WHERE project_id = ? AND thread_id = ?`,
          id,
          version,
          this.#now(),
          projectId,
          threadId,
        ),
    });
  }

  #hasFinalizedBrainstorm(projectId: string, threadId: string): boolean {
    return (
      this.#database.get(
        `SELECT 1 FROM brainstorm_workflow
         WHERE project_id = ? AND thread_id = ? AND finalized_brainstorm_version IS NOT NULL`,
        projectId,
        threadId,
      ) !== undefined
    );
  }

  #requireThread(projectId: string, threadId: string): void {
    if (!this.#threadExists(projectId, threadId))
      throw new PrdEngineError('not_found', `Thread not found: ${threadId}`);
  }

  /** A view may still ask for a thread that is just being deleted. */
  #threadExists(projectId: string, threadId: string): boolean {
    assertId(projectId, 'project');
    assertId(threadId, 'thread');
    const thread = this.#database.get<{ project_id: string }>('SELECT project_id FROM threads WHERE id = ?', threadId);
    if (thread && thread.project_id !== projectId)
      throw new PrdEngineError('not_found', `Thread ${threadId} does not belong to the requested project`);
    return thread !== undefined;
  }

  #newId(label: string): string {
    const id = this.#generateId();
    assertId(id, label);
    return id;
  }
}

/** Within the feature's folder. */
export function prdFile(id: string, version: number): string {
  return `versions/${id}-v${version}-prd.md`;
}

function annotationBody(body: string): string {
  const trimmed = body.trim();
  if (!trimmed) throw invalidTransition('PRD annotation is empty');
  return trimmed;
}

function invalidTransition(message: string): PrdEngineError {
  return new PrdEngineError('invalid_transition', message);
}

function annotationNotFound(): PrdEngineError {
  return new PrdEngineError('not_found', 'PRD annotation not found');
}

function assertDocument(prdId: string, version: number): void {
  assertId(prdId, 'PRD');
  if (!Number.isSafeInteger(version) || version < 1)
    throw new PrdEngineError('invalid_version', 'PRD version must be a positive integer');
}

function assertId(id: string, label: string): void {
  if (!isEntityId(id)) throw new PrdEngineError('invalid_id', `Invalid ${label} ID`);
}
