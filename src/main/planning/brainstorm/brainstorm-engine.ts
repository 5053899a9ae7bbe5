import { createHash } from 'node:crypto';
import { generateId } from '../../../lib/ids.ts';
import { parseGeneratedBrainstormContent } from '../../../lib/planning/brainstorm-content.ts';
import { exportBrainstormMarkdown } from '../../../lib/planning/brainstorm-markdown.ts';
import type {
  BrainstormAnnotationInput,
  BrainstormDecisionAction,
  BrainstormDecisionComment,
  BrainstormDocument,
  BrainstormEntryChoice,
  BrainstormOrigin,
  BrainstormStage,
  BrainstormWorkflow,
} from '../../../lib/types/planning/brainstorm.ts';
import { isEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from '../documents/annotations.ts';
import { DocumentVersions } from '../documents/document-versions.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';

type BrainstormErrorCode = 'invalid_transition' | 'immutable' | 'not_found' | 'invalid_id' | 'invalid_version';

export class BrainstormEngineError extends Error {
  override readonly name = 'BrainstormEngineError';
  readonly code: BrainstormErrorCode;

  constructor(code: BrainstormErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

type Origin = Omit<BrainstormOrigin, 'createdAt' | 'parentVersion'>;

interface WorkflowRow {
  entry_choice: BrainstormEntryChoice | null;
  stage: BrainstormStage;
  active_brainstorm_id: string | null;
  active_brainstorm_version: number | null;
  finalized_brainstorm_version: number | null;
  finalized_input_hash: string | null;
  updated_at: number;
}

/** The Brainstorm of each thread: the planning path that was chosen, and the versions of the one document. Starts no turn. */
export class BrainstormEngine {
  readonly #database: Database;
  readonly #versions: DocumentVersions<BrainstormDocument>;
  readonly #now: () => number;
  readonly #generateId: () => string;

  constructor(
    database: Database,
    files: FeatureFiles,
    options: { now?: () => number; generateId?: () => string } = {},
  ) {
    this.#database = database;
    this.#versions = new DocumentVersions<BrainstormDocument>(database, files, {
      table: 'brainstorm_versions',
      idColumn: 'brainstorm_id',
      hasStateColumns: true,
      currentFile: 'brainstorm.md',
      versionFile: brainstormFile,
      markdown: exportBrainstormMarkdown,
    });
    this.#now = options.now ?? Date.now;
    this.#generateId = options.generateId ?? generateId;
  }

  ensureWorkflow(projectId: string, threadId: string): BrainstormWorkflow {
    const stored = this.getWorkflowState(projectId, threadId);
    if (stored) return stored;
    const workflow: BrainstormWorkflow = { projectId, threadId, stage: 'choice_pending', updatedAt: this.#now() };
    this.#database.run(
      'INSERT INTO brainstorm_workflow (project_id, thread_id, stage, updated_at) VALUES (?, ?, ?, ?)',
      projectId,
      threadId,
      workflow.stage,
      workflow.updatedAt,
    );
    return workflow;
  }

  /** Chosen once. */
  chooseEntry(projectId: string, threadId: string, choice: BrainstormEntryChoice): BrainstormWorkflow {
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.entryChoice === choice) return workflow;
    if (workflow.entryChoice) throw invalidTransition(`Brainstorm entry choice is already ${workflow.entryChoice}`);
    this.#database.run(
      'UPDATE brainstorm_workflow SET entry_choice = ?, stage = ?, updated_at = ? WHERE project_id = ? AND thread_id = ?',
      choice,
      choice === 'brainstorm' ? 'drafting' : 'skipped',
      this.#now(),
      projectId,
      threadId,
    );
    return this.ensureWorkflow(projectId, threadId);
  }

  /** Gives up a planning attempt; its documents stay. */
  resetWorkflow(projectId: string, threadId: string): void {
    assertScope(projectId, threadId);
    this.#database.run('DELETE FROM brainstorm_workflow WHERE project_id = ? AND thread_id = ?', projectId, threadId);
  }

  getWorkflowState(projectId: string, threadId: string): BrainstormWorkflow | null {
    assertScope(projectId, threadId);
    const row = this.#database.get<WorkflowRow>(
      'SELECT * FROM brainstorm_workflow WHERE project_id = ? AND thread_id = ?',
      projectId,
      threadId,
    );
    if (!row) return null;
    return withoutAbsent<BrainstormWorkflow>({
      projectId,
      threadId,
      entryChoice: row.entry_choice ?? undefined,
      stage: row.stage,
      activeBrainstormId: row.active_brainstorm_id ?? undefined,
      activeBrainstormVersion: row.active_brainstorm_version ?? undefined,
      finalizedBrainstormVersion: row.finalized_brainstorm_version ?? undefined,
      finalizedInputHash: row.finalized_input_hash ?? undefined,
      updatedAt: row.updated_at,
    });
  }

  /** The user chose to brainstorm, and the document is not finalized. */
  isDrafting(projectId: string, threadId: string): boolean {
    const { entryChoice, stage } = this.getWorkflowState(projectId, threadId) ?? {};
    return entryChoice === 'brainstorm' && stage === 'drafting';
  }

  getActive(projectId: string, threadId: string): BrainstormDocument | null {
    const { activeBrainstormId, activeBrainstormVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    if (!activeBrainstormId || !activeBrainstormVersion) return null;
    return this.getVersion(projectId, threadId, activeBrainstormId, activeBrainstormVersion);
  }

  getVersion(projectId: string, threadId: string, brainstormId: string, version: number): BrainstormDocument | null {
    assertDocument(projectId, threadId, brainstormId);
    assertVersion(version);
    const document = this.#versions.get(brainstormId, version);
    return document?.projectId === projectId && document.threadId === threadId ? document : null;
  }

  /** Ascending. */
  listVersions(projectId: string, threadId: string, brainstormId: string): BrainstormDocument[] {
    assertDocument(projectId, threadId, brainstormId);
    return this.#versions
      .list(brainstormId)
      .filter((document) => document.projectId === projectId && document.threadId === threadId);
  }

  /** Off the main thread: audits ask for it. */
  async getFinalizedViaWorker(projectId: string, threadId: string): Promise<BrainstormDocument | null> {
    assertScope(projectId, threadId);
    const document = await this.#readViaWorker(
      `SELECT version.data FROM brainstorm_workflow AS workflow
       JOIN brainstorm_versions AS version ON version.brainstorm_id = workflow.active_brainstorm_id
         AND version.version = workflow.finalized_brainstorm_version
         AND version.project_id = workflow.project_id AND version.thread_id = workflow.thread_id
       WHERE workflow.project_id = ? AND workflow.thread_id = ?`,
      [projectId, threadId],
      'Could not read the finalized Brainstorm',
    );
    return document?.status === 'finalized' ? document : null;
  }

  async getVersionViaWorker(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
  ): Promise<BrainstormDocument | null> {
    assertDocument(projectId, threadId, brainstormId);
    assertVersion(version);
    return this.#readViaWorker(
      'SELECT data FROM brainstorm_versions WHERE brainstorm_id = ? AND version = ? AND project_id = ? AND thread_id = ?',
      [brainstormId, version, projectId, threadId],
      'Could not read the Brainstorm version',
    );
  }

  async createDraft(input: {
    projectId: string;
    threadId: string;
    content: unknown;
    provenance: Origin;
  }): Promise<BrainstormDocument> {
    const { projectId, threadId, provenance } = input;
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.entryChoice !== 'brainstorm' || workflow.stage !== 'drafting')
      throw invalidTransition('A brainstorm draft requires the brainstorm entry choice');
    if (workflow.activeBrainstormId) throw invalidTransition('A brainstorm document already exists');
    const content = parseGeneratedBrainstormContent(input.content);
    const createdAt = this.#now();
    return this.#writeActive({
      schemaVersion: 1,
      id: this.#newId('brainstorm'),
      projectId,
      threadId,
      version: 1,
      status: 'draft',
      content,
      generatedContent: content,
      annotations: [],
      decisionComments: [],
      provenance: { ...provenance, createdAt },
      createdAt,
      updatedAt: createdAt,
    });
  }

  async saveDraft(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    content: unknown,
  ): Promise<BrainstormDocument> {
    const document = this.#requireMutable(projectId, threadId, brainstormId, version);
    return this.#writeActive({
      ...document,
      content: parseGeneratedBrainstormContent(content),
      updatedAt: this.#now(),
    });
  }

  /** The next version, which begins without remarks; the one before keeps its own. */
  async createVersion(input: {
    projectId: string;
    threadId: string;
    brainstormId: string;
    /** Refused when another version is active by now. */
    baseVersion?: number;
    content: unknown;
    provenance: Origin;
  }): Promise<BrainstormDocument> {
    const { projectId, threadId, brainstormId, baseVersion, provenance } = input;
    assertDocument(projectId, threadId, brainstormId);
    const { stage, activeBrainstormId, activeBrainstormVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    if (stage !== 'drafting' || activeBrainstormId !== brainstormId || !activeBrainstormVersion)
      throw invalidTransition('Brainstorm workflow is not drafting');
    if (baseVersion !== undefined && baseVersion !== activeBrainstormVersion)
      throw invalidTransition(`Brainstorm v${baseVersion} is no longer active`);
    const previous = this.#require(projectId, threadId, brainstormId, activeBrainstormVersion);
    if (previous.status !== 'draft')
      throw new BrainstormEngineError('immutable', 'Only a draft can produce a revised brainstorm');
    const content = parseGeneratedBrainstormContent(input.content);
    const createdAt = this.#now();
    return this.#writeActive(
      {
        ...previous,
        version: previous.version + 1,
        content,
        generatedContent: content,
        annotations: [],
        decisionComments: [],
        provenance: { ...provenance, parentVersion: previous.version, createdAt },
        createdAt,
        updatedAt: createdAt,
      },
      { ...previous, status: 'superseded', updatedAt: createdAt },
    );
  }

  async addAnnotation(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    input: BrainstormAnnotationInput,
  ): Promise<BrainstormDocument> {
    const document = this.#requireMutable(projectId, threadId, brainstormId, version);
    if (!document.content.sections.some(({ id }) => id === input.section))
      throw invalidTransition(`Section ${input.section} is absent`);
    const body = annotationBody(input.body);
    const annotation = openAnnotation({ ...input, body }, this.#newId('annotation'), this.#now());
    return this.#write({ ...document, annotations: [...document.annotations, annotation] });
  }

  async updateAnnotation(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    annotationId: string,
    body: string,
  ): Promise<BrainstormDocument> {
    assertId(annotationId, 'annotation');
    const document = this.#requireMutable(projectId, threadId, brainstormId, version);
    if (!document.annotations.some(({ id }) => id === annotationId)) throw annotationNotFound(annotationId);
    const annotations = withAnnotationBody(document.annotations, annotationId, annotationBody(body));
    return this.#write({ ...document, annotations: annotations ?? document.annotations });
  }

  async resolveAnnotation(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    annotationId: string,
  ): Promise<BrainstormDocument> {
    assertId(annotationId, 'annotation');
    const document = this.#requireMutable(projectId, threadId, brainstormId, version);
    const annotations = withAnnotationResolved(document.annotations, annotationId, this.#now());
    if (!annotations) throw annotationNotFound(annotationId);
    return annotations === document.annotations ? document : this.#write({ ...document, annotations });
  }

  async addDecisionComment(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    action: BrainstormDecisionAction,
    body: string,
  ): Promise<BrainstormDocument> {
    const document = this.#requireMutable(projectId, threadId, brainstormId, version);
    if (body.trim() === '') return document;
    return this.#write({
      ...document,
      decisionComments: [...document.decisionComments, this.#decisionComment(action, body)],
    });
  }

  /** A repeated call brings back a workflow row that lost track of the document. */
  async finalize(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    note = '',
  ): Promise<BrainstormDocument> {
    const stored = this.#require(projectId, threadId, brainstormId, version);
    if (stored.status === 'finalized') return this.#writeFinalized(stored);
    const { decisionComments, ...document } = this.#requireMutable(projectId, threadId, brainstormId, version);
    const trimmed = note.trim();
    const finalizedAt = this.#now();
    return this.#writeFinalized({
      ...document,
      decisionComments: trimmed ? [...decisionComments, this.#decisionComment('finalize', trimmed)] : decisionComments,
      status: 'finalized',
      finalizedAt,
      updatedAt: finalizedAt,
      finalizedInputHash: finalizationHash(document, trimmed),
    });
  }

  /** Of the version's Markdown, whether or not it was written. */
  async markdownPath(projectId: string, threadId: string, brainstormId: string, version: number): Promise<string> {
    assertDocument(projectId, threadId, brainstormId);
    assertVersion(version);
    return this.#versions.markdownPath(projectId, threadId, brainstormId, version);
  }

  #require(projectId: string, threadId: string, brainstormId: string, version: number): BrainstormDocument {
    const document = this.getVersion(projectId, threadId, brainstormId, version);
    if (!document) throw new BrainstormEngineError('not_found', `Brainstorm not found: ${brainstormId} v${version}`);
    return document;
  }

  #requireMutable(projectId: string, threadId: string, brainstormId: string, version: number): BrainstormDocument {
    assertDocument(projectId, threadId, brainstormId);
    assertVersion(version);
    const workflow = this.getWorkflowState(projectId, threadId);
    if (
      workflow?.stage !== 'drafting' ||
      workflow.activeBrainstormId !== brainstormId ||
      workflow.activeBrainstormVersion !== version
    )
      throw new BrainstormEngineError('immutable', 'Only the active brainstorm draft is mutable');
    const document = this.#require(projectId, threadId, brainstormId, version);
    if (document.status !== 'draft')
      throw new BrainstormEngineError('immutable', 'Finalized brainstorm documents are immutable');
    return document;
  }

  #write(document: BrainstormDocument): Promise<BrainstormDocument> {
    return this.#versions.write({ ...document, updatedAt: this.#now() });
  }

  #writeActive(document: BrainstormDocument, superseded?: BrainstormDocument): Promise<BrainstormDocument> {
    const { projectId, threadId, id, version } = document;
    return this.#versions.write(document, {
      ...(superseded && { superseded }),
      workflow: () =>
        this.#database.run(
          `UPDATE brainstorm_workflow SET stage = 'drafting', active_brainstorm_id = ?, active_brainstorm_version = ?,
           updated_at = ? WHERE project_id = ? AND thread_id = ?`,
          id,
          version,
          this.#now(),
          projectId,
          threadId,
        ),
    });
  }

  #writeFinalized(document: BrainstormDocument): Promise<BrainstormDocument> {
    const { projectId, threadId, id, version, finalizedInputHash } = document;
    return this.#versions.write(document, {
      workflow: () =>
        this.#database.run(
          `UPDATE brainstorm_workflow SET stage = 'finalized', active_brainstorm_id = ?, active_brainstorm_version = ?,
           finalized_brainstorm_version = ?, finalized_input_hash = ?, updated_at = ? WHERE project_id = ? AND thread_id = ?`,
          id,
          version,
          version,
          finalizedInputHash ?? null,
          this.#now(),
          projectId,
          threadId,
        ),
    });
  }

  #decisionComment(action: BrainstormDecisionAction, body: string): BrainstormDecisionComment {
    return { id: this.#newId('decision-comment'), action, body: body.trim(), createdAt: this.#now() };
  }

  #newId(label: string): string {
    const id = this.#generateId();
    assertId(id, label);
    return id;
  }

  async #readViaWorker(
    sql: string,
    parameters: (string | number)[],
    failure: string,
  ): Promise<BrainstormDocument | null> {
    const { ok, rows, error } = await this.#database.queryViaWorker<{ data: string }>(sql, parameters, 1);
    if (!ok) throw new Error(error || failure);
    return rows[0] ? this.#versions.parse(rows[0].data) : null;
  }
}

/** Within the feature's folder. */
export function brainstormFile(id: string, version: number): string {
  return `versions/${id}-v${version}-brainstorm.md`;
}

/** Tells later documents what exactly they were made from. */
function finalizationHash({ content, annotations }: Pick<BrainstormDocument, 'content' | 'annotations'>, note: string) {
  const openAnnotations = annotations.filter(({ status }) => status === 'open');
  return createHash('sha256').update(JSON.stringify({ content, openAnnotations, note })).digest('hex');
}

function annotationBody(body: string): string {
  const trimmed = body.trim();
  if (!trimmed) throw invalidTransition('Annotation is empty');
  return trimmed;
}

function invalidTransition(message: string): BrainstormEngineError {
  return new BrainstormEngineError('invalid_transition', message);
}

function annotationNotFound(id: string): BrainstormEngineError {
  return new BrainstormEngineError('not_found', `Annotation not found: ${id}`);
}

function assertScope(projectId: string, threadId: string): void {
  assertId(projectId, 'project');
  assertId(threadId, 'thread');
}

function assertDocument(projectId: string, threadId: string, brainstormId: string): void {
  assertScope(projectId, threadId);
  assertId(brainstormId, 'brainstorm');
}

function assertId(id: string, label: string): void {
  if (!isEntityId(id)) throw new BrainstormEngineError('invalid_id', `Invalid ${label} ID: ${String(id)}`);
}

function assertVersion(version: number): void {
  if (!Number.isSafeInteger(version) || version < 1)
    throw new BrainstormEngineError('invalid_version', `Invalid brainstorm version: ${String(version)}`);
}
