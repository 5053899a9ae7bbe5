/*
 * Keeps a thread's document of one kind as numbered versions, beside a workflow row that says
 * which version is active and at what stage. Edits and annotations first pass requireMutable,
 * which holds the address against that row, and then store a whole changed copy through
 * DocumentVersions. Writes that move the active version or finalize it also hand over a callback
 * that updates the row. Those callbacks insert nothing, so setWorkflow must have created the row
 * before. The functions at the end build first, next and finalized states without storing them.
 */
import { createHash } from 'node:crypto';
import { generateId } from '../../../lib/ids.ts';
import type { DocumentAnnotationInput, DocumentAuthor, DraftedDocument } from '../../../lib/types/planning/document.ts';
import { isEntityId } from '../../../lib/validation.ts';
import type { Database } from '../../database/database.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from './annotations.ts';
import { DocumentVersions } from './document-versions.ts';
import type { DocumentKind } from './document-versions.ts';
import type { FeatureFiles } from './feature-files.ts';

type DraftErrorCode = 'invalid_transition' | 'immutable' | 'not_found' | 'invalid_id' | 'invalid_version';

/** Each kind of document has its own. */
export class DraftError extends Error {
  readonly code: DraftErrorCode;

  constructor(code: DraftErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

type Drafted = DraftedDocument<{ sections: readonly { id: string }[] }, string, DocumentAuthor>;

export interface DraftedKind<Document extends Drafted> extends Pick<
  DocumentKind<Document>,
  'versionFile' | 'markdown'
> {
  /** In the names of its tables, their columns and its current file. */
  name: 'brainstorm' | 'prd';
  /** Throws what is wrong with the content. */
  parse: (content: unknown) => Document['content'];
  /**
   * Constructor that #refusal calls, so errors raised by the shared code have the kind's own class
   * while the codes stay the same for both kinds.
   */
  Refusal: new (code: DraftErrorCode, message: string) => DraftError;
  /** What refusals say of it. */
  words: {
    title: string;
    noun: string;
    finalized: string;
    invalidId: (label: string, id: string) => string;
    invalidVersion: (version: number) => string;
    absentSection: (section: string) => string;
    emptyAnnotation: string;
    unknownAnnotation: (id: string) => string;
  };
}

/** Where a thread stands with its document. */
interface WorkflowRow<Choice, Stage> {
  entry_choice: Choice | null;
  stage: Stage;
  /**
   * setWorkflow inserts a row without naming an id or version, so a thread can have a stage before
   * it has a document. Readers must handle null in both.
   */
  active_id: string | null;
  active_version: number | null;
  finalized_version: number | null;
  finalized_input_hash: string | null;
  updated_at: number;
}

/**
 * The one document of a kind that each thread can have: drafted, revised version by version, remarked on, and finalized
 * once. Nothing but its active draft changes. Starts no turn.
 */
export abstract class DraftedDocuments<Document extends Drafted, Choice extends string, Stage extends string> {
  protected readonly database: Database;
  protected readonly versions: DocumentVersions<Document>;
  readonly #kind: DraftedKind<Document>;

  constructor(database: Database, files: FeatureFiles, kind: DraftedKind<Document>) {
    const { name, versionFile, markdown } = kind;
    this.database = database;
    // The name settles where everything is stored: for `prd` that is table prd_versions with
    // column prd_id, the file prd.md and, in the queries below, prd_workflow. Changing a name
    // would point the code at other tables.
    this.versions = new DocumentVersions<Document>(database, files, {
      table: `${name}_versions`,
      idColumn: `${name}_id`,
      hasStateColumns: true,
      currentFile: `${name}.md`,
      versionFile,
      markdown,
    });
    this.#kind = kind;
  }

  getActive(projectId: string, threadId: string): Document | null {
    // The fallback to an empty object lets a thread without a workflow row take the same path as
    // one whose row names no document: both values are undefined or null, and the result is null.
    const { active_id: id, active_version: version } = this.workflow(projectId, threadId) ?? {};
    return id && version ? this.getVersion(projectId, threadId, id, version) : null;
  }

  /**
   * Answers null for a version that does not exist, but throws for a malformed id or version
   * number. The thread is asked about first, so when hasThread answers false the id and version
   * are not examined.
   */
  getVersion(projectId: string, threadId: string, id: string, version: number): Document | null {
    if (!this.hasThread(projectId, threadId)) return null;
    this.#assertVersion(id, version);
    const document = this.versions.get(id, version);
    // The lookup goes by id and version alone, so ownership is compared here. A document of
    // another thread or project looks the same to the caller as one that does not exist.
    return document?.projectId === projectId && document.threadId === threadId ? document : null;
  }

  /** Ascending. */
  listVersions(projectId: string, threadId: string, id: string): Document[] {
    if (!this.hasThread(projectId, threadId)) return [];
    this.#assertId(id, this.#kind.words.noun);
    return this.versions
      .list(id)
      .filter((document) => document.projectId === projectId && document.threadId === threadId);
  }

  async saveDraft(
    projectId: string,
    threadId: string,
    id: string,
    version: number,
    content: unknown,
  ): Promise<Document> {
    // The mutability check comes before parsing, and parsing before the write, so refused or
    // invalid content leaves the stored draft as it was. Only content and the two times change;
    // generatedContent keeps what the version started with, so the two can be compared. One clock
    // reading serves both times.
    const document = this.requireMutable(projectId, threadId, id, version);
    const editedAt = Date.now();
    return this.writeActive({ ...document, content: this.#kind.parse(content), editedAt, updatedAt: editedAt });
  }

  async addAnnotation(
    projectId: string,
    threadId: string,
    id: string,
    version: number,
    input: DocumentAnnotationInput<Document['annotations'][number]['section']>,
  ): Promise<Document> {
    const document = this.requireMutable(projectId, threadId, id, version);
    // A remark must point to a section that the current content has, otherwise it would hang on
    // nothing. The body is trimmed before the check for emptiness, so a body of spaces is refused
    // too.
    if (!document.content.sections.some((section) => section.id === input.section))
      throw this.#refusal('invalid_transition', this.#kind.words.absentSection(input.section));
    const body = input.body.trim();
    if (body === '') throw this.#refusal('invalid_transition', this.#kind.words.emptyAnnotation);
    const annotation = openAnnotation({ ...input, body }, generateId(), Date.now());
    return this.write({ ...document, annotations: [...document.annotations, annotation] });
  }

  async updateAnnotation(
    projectId: string,
    threadId: string,
    id: string,
    version: number,
    annotationId: string,
    body: string,
  ): Promise<Document> {
    const document = this.requireMutable(projectId, threadId, id, version);
    const text = body.trim();
    // Builds a new list without storing it, which is why the empty text can be refused afterwards.
    // With an unknown annotation and a blank body, the caller therefore hears not_found, not the
    // complaint about the empty text.
    const annotations = withAnnotationBody(document.annotations, annotationId, text);
    if (!annotations) throw this.#refusal('not_found', this.#kind.words.unknownAnnotation(annotationId));
    if (text === '') throw this.#refusal('invalid_transition', this.#kind.words.emptyAnnotation);
    return this.write({ ...document, annotations });
  }

  async resolveAnnotation(
    projectId: string,
    threadId: string,
    id: string,
    version: number,
    annotationId: string,
  ): Promise<Document> {
    const document = this.requireMutable(projectId, threadId, id, version);
    const annotations = withAnnotationResolved(document.annotations, annotationId, Date.now());
    if (!annotations) throw this.#refusal('not_found', this.#kind.words.unknownAnnotation(annotationId));
    // Getting the very same array back means that nothing changed, so the write is skipped and
    // updatedAt stays. withAnnotationResolved has to keep that identity for this to work.
    return annotations === document.annotations ? document : this.write({ ...document, annotations });
  }

  /** Of the version's Markdown, whether or not it was written. */
  async markdownPath(projectId: string, threadId: string, id: string, version: number): Promise<string> {
    this.checkAddress(projectId, threadId, id, version);
    return this.versions.markdownPath(projectId, threadId, id, version);
  }

  /** False for one that is gone, whose documents a view may still ask for. */
  protected hasThread(projectId: string, threadId: string): boolean {
    this.#assertId(projectId, 'project');
    this.#assertId(threadId, 'thread');
    return true;
  }

  protected requireThread(projectId: string, threadId: string): void {
    if (!this.hasThread(projectId, threadId)) throw this.#refusal('not_found', `Thread not found: ${threadId}`);
  }

  /** Whether or not there is such a version. */
  protected checkAddress(projectId: string, threadId: string, id: string, version: number): void {
    this.requireThread(projectId, threadId);
    this.#assertVersion(id, version);
  }

  protected require(projectId: string, threadId: string, id: string, version: number): Document {
    const document = this.getVersion(projectId, threadId, id, version);
    if (!document) throw this.#refusal('not_found', `${this.#kind.words.title} not found: ${id} v${version}`);
    return document;
  }

  /**
   * The gate for each change to a draft. Malformed addresses fail first, then the workflow row is
   * compared, and the document is loaded last. With version 3 active, a request for version 2 is
   * refused as immutable, and so is one for version 9, even if no such version exists.
   */
  protected requireMutable(projectId: string, threadId: string, id: string, version: number): Document {
    this.checkAddress(projectId, threadId, id, version);
    const { noun, finalized } = this.#kind.words;
    const { stage, active_id, active_version } = this.workflow(projectId, threadId) ?? {};
    if (stage !== 'drafting' || active_id !== id || active_version !== version)
      throw this.#refusal('immutable', `Only the active ${noun} draft is mutable`);
    const document = this.require(projectId, threadId, id, version);
    // The stage in the row and the status on the document are separate records, and both must say
    // that drafting goes on.
    if (document.status !== 'draft') throw this.#refusal('immutable', finalized);
    return document;
  }

  /** The version of the document that its thread is drafting. */
  protected requireDrafted(projectId: string, threadId: string, id: string): number {
    this.requireThread(projectId, threadId);
    this.#assertId(id, this.#kind.words.noun);
    const { stage, active_id, active_version } = this.workflow(projectId, threadId) ?? {};
    // The last condition also narrows the type: past this line the version is a number, not null
    // or undefined.
    if (stage !== 'drafting' || active_id !== id || !active_version)
      throw this.#refusal('invalid_transition', `${this.#kind.words.title} workflow is not drafting`);
    return active_version;
  }

  protected workflow(projectId: string, threadId: string): WorkflowRow<Choice, Stage> | undefined {
    if (!this.hasThread(projectId, threadId)) return undefined;
    const { name } = this.#kind;
    // Column names differ by kind, so aliases bring them to one row shape: active_prd_id and
    // active_brainstorm_id both arrive as active_id. Names cannot be bound as parameters, hence
    // the interpolation of a value limited to two literals.
    return this.database.get<WorkflowRow<Choice, Stage>>(
      `SELECT entry_choice, stage, active_${name}_id AS active_id, active_${name}_version AS active_version,
       finalized_${name}_version AS finalized_version, finalized_input_hash, updated_at
       FROM ${name}_workflow WHERE project_id = ? AND thread_id = ?`,
      projectId,
      threadId,
    );
  }

  /** Leaves the document of the row as it is. */
  protected setWorkflow(projectId: string, threadId: string, stage: Stage, choice?: Choice): void {
    // Inserts the row or, if the thread has one, overwrites its choice, stage and time. Leaving
    // out the choice stores null even over an earlier one, so a caller that wants to keep it must
    // pass it again.
    this.database.run(
      `INSERT INTO ${this.#kind.name}_workflow (project_id, thread_id, entry_choice, stage, updated_at)
       VALUES (?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET entry_choice = excluded.entry_choice, stage = excluded.stage, updated_at = excluded.updated_at`,
      projectId,
      threadId,
      choice ?? null,
      stage,
      Date.now(),
    );
  }

  /**
   * For changes that leave the active version where it is: it stamps the document anew but does
   * not touch the workflow row.
   */
  protected write(document: Document): Promise<Document> {
    return this.versions.write({ ...document, updatedAt: Date.now() });
  }

  /** Makes it the version that its thread drafts. */
  protected writeActive(document: Document, superseded?: Document): Promise<Document> {
    const { name } = this.#kind;
    const { projectId, threadId, id, version } = document;
    return this.versions.write(document, {
      ...(superseded && { superseded }),
      // Passed as a callback so that DocumentVersions places the row's update among its own
      // writes. It matches no row, and so changes nothing, when the thread has no workflow yet.
      workflow: () =>
        this.database.run(
          `UPDATE ${name}_workflow SET stage = 'drafting', active_${name}_id = ?, active_${name}_version = ?, updated_at = ?
           WHERE project_id = ? AND thread_id = ?`,
          id,
          version,
          Date.now(),
          projectId,
          threadId,
        ),
    });
  }

  /** Takes the place of the active version, which keeps its remarks. */
  protected writeNext(next: Document, previous: Document): Promise<Document> {
    // The old version's last update equals the new one's creation, so the handover has a single
    // moment.
    return this.writeActive(next, { ...previous, status: 'superseded', updatedAt: next.createdAt });
  }

  protected writeFinalized(document: Document): Promise<Document> {
    const { name } = this.#kind;
    const { projectId, threadId, id, version, finalizedInputHash } = document;
    return this.versions.write(document, {
      // The finalized version also stays the active one, so getActive still finds it, while the
      // changed stage makes requireMutable refuse further edits. A document without a hash stores
      // null.
      workflow: () =>
        this.database.run(
          `UPDATE ${name}_workflow SET stage = 'finalized', active_${name}_id = ?, active_${name}_version = ?,
           finalized_${name}_version = ?, finalized_input_hash = ?, updated_at = ? WHERE project_id = ? AND thread_id = ?`,
          id,
          version,
          version,
          finalizedInputHash ?? null,
          Date.now(),
          projectId,
          threadId,
        ),
    });
  }

  #assertVersion(id: string, version: number): void {
    const { noun, invalidVersion } = this.#kind.words;
    this.#assertId(id, noun);
    // Versions count from 1. This refuses 0, 1.5, NaN and integers too large to be represented
    // exactly.
    if (!Number.isSafeInteger(version) || version < 1) throw this.#refusal('invalid_version', invalidVersion(version));
  }

  #assertId(id: string, label: string): void {
    if (!isEntityId(id)) throw this.#refusal('invalid_id', this.#kind.words.invalidId(label, id));
  }

  #refusal(code: DraftErrorCode, message: string): DraftError {
    return new this.#kind.Refusal(code, message);
  }
}

/** A draft that has nothing but its content yet. */
export function firstVersion<Content, Section extends string, Author>(
  projectId: string,
  threadId: string,
  content: Content,
  author: Author,
): DraftedDocument<Content, Section, Author> {
  // Read once, so that creation, update and provenance carry the same time.
  const createdAt = Date.now();
  return {
    schemaVersion: 1,
    id: generateId(),
    projectId,
    threadId,
    version: 1,
    status: 'draft',
    content,
    generatedContent: content,
    annotations: [],
    provenance: { ...author, createdAt },
    createdAt,
    updatedAt: createdAt,
  };
}

/** A draft that begins without remarks. */
export function nextVersion<Document extends Drafted>(
  previous: Document,
  content: Document['content'],
  author: DocumentAuthor,
): Document {
  // After version 3 comes version 4 with parentVersion 3 under the same id. Status is carried over
  // from the previous version, which must therefore still be a draft; editedAt is cleared because
  // nobody has edited the new content yet.
  const createdAt = Date.now();
  return {
    ...previous,
    version: previous.version + 1,
    content,
    generatedContent: content,
    annotations: [],
    provenance: { ...author, parentVersion: previous.version, createdAt },
    createdAt,
    updatedAt: createdAt,
    editedAt: undefined,
  };
}

/** The end of a draft. The hash tells later documents what exactly they were made from. */
export function finalization(input: object) {
  const finalizedAt = Date.now();
  // The hash covers the JSON text, so property order counts: equal values listed in another order
  // give another hash. The result holds just the fields to merge into a document.
  const finalizedInputHash = createHash('sha256').update(JSON.stringify(input)).digest('hex');
  return { status: 'finalized', finalizedAt, updatedAt: finalizedAt, finalizedInputHash } as const;
}
