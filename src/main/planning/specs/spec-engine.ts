/*
 * Keeps the versions of engineering specifications and the workflow row that says which version a
 * thread works on. Calls check the ids, load the version, test its status and its place in the
 * workflow, and then hand a changed copy to DocumentVersions. A change of stage goes through
 * #moveTo, or straight to the store for a first draft and an approval, and sets the workflow row
 * along with the record. Smaller changes go through #write, which leaves that row alone. A version
 * normally runs from draft to in_review to approved, and further changes to content need a new
 * version.
 */
import { generateId } from '../../../lib/ids.ts';
import { hasTraversal, isAbsolutePath, isWindowsPath } from '../../../lib/path-text.ts';
import { exportEngineeringSpecMarkdown } from '../../../lib/planning/spec-markdown.ts';
import { isSameIssue, validateEngineeringSpec } from '../../../lib/planning/spec-validation.ts';
import type {
  EngineeringSpec,
  EngineeringSpecContent,
  SpecAnnotationInput,
  SpecAuthor,
  SpecContextReference,
  SpecDecisionAction,
  SpecStage,
  SpecValidation,
  SpecValidationIssue,
  SpecWorkflowState,
} from '../../../lib/types/planning/spec.ts';
import { isEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from '../documents/annotations.ts';
import { DocumentVersions } from '../documents/document-versions.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';

/**
 * Accepts lower-case digits only, 64 of them, which is the form of Node's hex digests.
 */
const SHA_256 = /^[0-9a-f]{64}$/;

export type SpecErrorCode =
  | 'invalid_id'
  | 'invalid_version'
  | 'invalid_context_path'
  | 'duplicate_id'
  | 'not_found'
  | 'invalid_transition'
  | 'immutable'
  | 'validation_failed';

/**
 * Callers tell failures apart by `code`; the message is for people.
 */
export class SpecEngineError extends Error {
  override readonly name = 'SpecEngineError';
  readonly code: SpecErrorCode;
  /** What keeps the specification from its approval. */
  readonly validation?: SpecValidation;

  constructor(code: SpecErrorCode, message: string, validation?: SpecValidation) {
    super(message);
    this.code = code;
    if (validation) this.validation = validation;
  }
}

/**
 * One row of spec_workflow under its column names. Null stands for a value that is not set.
 */
interface WorkflowRow {
  stage: SpecStage;
  active_spec_id: string | null;
  active_spec_version: number | null;
  approved_spec_version: number | null;
  updated_at: number;
}

/**
 * A labelled tuple, so methods can take these four as rest parameters and pass them on unchanged.
 */
type SpecVersionRef = [projectId: string, threadId: string, specId: string, version: number];

/**
 * The engineering specifications of every thread: their versions, and which one the thread works on. Only drafts change
 * their content; what is approved, or was replaced, takes nothing but decision comments.
 */
export class SpecEngine {
  readonly #database: Database;
  readonly #versions: DocumentVersions<EngineeringSpec>;

  /**
   * The options tell the general store which table and files belong to specifications.
   */
  constructor(database: Database, files: FeatureFiles) {
    this.#database = database;
    this.#versions = new DocumentVersions<EngineeringSpec>(database, files, {
      table: 'spec_versions',
      idColumn: 'spec_id',
      hasStateColumns: false,
      currentFile: 'spec.md',
      // Version 2 of 'abc' lies in versions/abc-v2.md, beside the spec.md that shows the current
      // version.
      versionFile: (id, version) => `versions/${id}-v${version}.md`,
      markdown: exportEngineeringSpecMarkdown,
      // Earlier records lack them.
      revive: (stored) => ({
        ...stored,
        decisionComments: listOf(stored.decisionComments),
        dismissedValidationIssues: listOf(stored.dismissedValidationIssues),
      }),
    });
  }

  getWorkflowState(projectId: string, threadId: string): SpecWorkflowState | null {
    assertScope(projectId, threadId);
    const row = this.#database.get<WorkflowRow>(
      'SELECT * FROM spec_workflow WHERE project_id = ? AND thread_id = ?',
      projectId,
      threadId,
    );
    // No row means that nothing has been drafted in this thread yet.
    if (!row) return null;
    // Null columns become undefined first, as the optional fields of the state have no null.
    return withoutAbsent<SpecWorkflowState>({
      projectId,
      threadId,
      stage: row.stage,
      activeSpecId: row.active_spec_id ?? undefined,
      activeSpecVersion: row.active_spec_version ?? undefined,
      approvedSpecVersion: row.approved_spec_version ?? undefined,
      updatedAt: row.updated_at,
    });
  }

  /** The version that the thread works on. */
  getActive(projectId: string, threadId: string): EngineeringSpec | null {
    // A thread without a state gives an empty object and so null. The truthiness test drops no
    // real version, since numbers start at 1.
    const { activeSpecId, activeSpecVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    if (!activeSpecId || !activeSpecVersion) return null;
    return this.getVersion(projectId, threadId, activeSpecId, activeSpecVersion);
  }

  getVersion(...ref: SpecVersionRef): EngineeringSpec | null {
    assertVersionRef(ref);
    const [, , specId, version] = ref;
    return this.#versions.get(specId, version);
  }

  /**
   * The latest version of one specification, which need not be the active one if the thread has
   * moved on to another.
   */
  getLatest(projectId: string, threadId: string, specId: string): EngineeringSpec | null {
    assertSpec(projectId, threadId, specId);
    return this.#versions.latest(specId);
  }

  /** Ascending. */
  listVersions(projectId: string, threadId: string, specId: string): EngineeringSpec[] {
    assertSpec(projectId, threadId, specId);
    return this.#versions.list(specId);
  }

  /** Of the version's Markdown, whether or not it was written. */
  async markdownPath(...ref: SpecVersionRef): Promise<string> {
    // As the method is async, a bad id shows as a rejected promise and not as a direct throw.
    assertVersionRef(ref);
    return this.#versions.markdownPath(...ref);
  }

  /** A new specification, which takes the place of the thread's earlier one. */
  async createDraft(
    projectId: string,
    threadId: string,
    content: EngineeringSpecContent,
    provenance: SpecAuthor,
    context: readonly SpecContextReference[] = [],
  ): Promise<EngineeringSpec> {
    assertScope(projectId, threadId);
    // Checked before anything is built or written, so a faulty reference leaves the earlier
    // specification in place.
    assertContext(context);
    const createdAt = Date.now();
    const spec: EngineeringSpec = {
      schemaVersion: 1,
      id: generateId(),
      projectId,
      threadId,
      version: 1,
      status: 'draft',
      content,
      annotations: [],
      dismissedValidationIssues: [],
      decisionComments: [],
      context: [...context],
      provenance: { ...provenance, createdAt },
      createdAt,
      updatedAt: createdAt,
    };
    // The null clears the approved version, because the number stored for the earlier
    // specification means nothing for this one.
    return this.#versions.write(spec, { workflow: () => this.#setWorkflow(spec, 'spec_drafting', null) });
  }

  async saveDraft(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    content: EngineeringSpecContent,
    editedAt?: number,
  ): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    // #requireMutable also lets a version in review through, so the status needs a test of its
    // own.
    if (spec.status !== 'draft')
      throw invalidTransition(`Specification ${specId} v${version} is ${spec.status}; only drafts can be edited`);
    // Without an `editedAt` the field is set to undefined, so an earlier time of editing does not
    // remain.
    return this.#moveTo('spec_drafting', { ...spec, content, editedAt, updatedAt: Date.now() });
  }

  /** A draft made from the latest version, which stays as it is. The context stays too, unless a new one is given. */
  async createVersion(
    projectId: string,
    threadId: string,
    specId: string,
    content: EngineeringSpecContent,
    provenance: SpecAuthor,
    context?: readonly SpecContextReference[],
  ): Promise<EngineeringSpec> {
    assertSpec(projectId, threadId, specId);
    if (context) assertContext(context);
    // The base is the latest version whatever its status, so a draft or a version in review can be
    // followed by a new one too.
    const latest = this.#versions.latest(specId);
    if (!latest) throw new SpecEngineError('not_found', `Specification not found: ${specId}`);
    // Both times belong to the old version. Left in, they would make the new draft look approved
    // or edited.
    const { approvedAt: _approvedAt, editedAt: _editedAt, ...kept } = latest;
    const createdAt = Date.now();
    // What `kept` still contributes is the identity, such as the id, project and thread.
    // Annotations, dismissals and comments start empty because they concern the old text. From
    // version 1 this gives a draft with version 2 and parentVersion 1.
    return this.#moveTo('spec_drafting', {
      ...kept,
      version: latest.version + 1,
      status: 'draft',
      content,
      annotations: [],
      dismissedValidationIssues: [],
      decisionComments: [],
      context: [...(context ?? latest.context)],
      provenance: { ...provenance, parentVersion: latest.version, createdAt },
      createdAt,
      updatedAt: createdAt,
    });
  }

  async setReview(...ref: SpecVersionRef): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(...ref);
    // Sending a version to review twice is refused too, since by then it is in_review.
    if (spec.status !== 'draft')
      throw invalidTransition(`Specification ${spec.id} v${spec.version} must be a draft before review`);
    return this.#moveTo('spec_review', { ...spec, status: 'in_review', updatedAt: Date.now() });
  }

  async approve(...ref: SpecVersionRef): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(...ref);
    const name = `Specification ${spec.id} v${spec.version}`;
    if (spec.status !== 'in_review') throw invalidTransition(`${name} must be in review before approval`);
    // Runs on the stored version with its dismissed issues, so those dismissed beforehand do not
    // block it. The result goes along with the error to show what is left to fix.
    const validation = validateEngineeringSpec(spec);
    if (!validation.valid)
      throw new SpecEngineError('validation_failed', `${name} failed approval validation`, validation);
    const approvedAt = Date.now();
    const approved: EngineeringSpec = { ...spec, status: 'approved', approvedAt, updatedAt: approvedAt };
    // Does not use #moveTo, which would carry on the previous approved number; here this very
    // version becomes the approved one.
    return this.#versions.write(approved, {
      workflow: () => this.#setWorkflow(approved, 'spec_approved', approved.version),
    });
  }

  async addAnnotation(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    input: SpecAnnotationInput,
  ): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    // The id and the time are given here and not by the caller.
    const annotation = openAnnotation(input, generateId(), Date.now());
    return this.#write({ ...spec, annotations: [...spec.annotations, annotation] });
  }

  async updateAnnotation(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    annotationId: string,
    body: string,
  ): Promise<EngineeringSpec> {
    assertId(annotationId, 'annotation');
    // The trimmed text is what gets stored. Text of spaces alone is refused before the version is
    // even loaded.
    const text = body.trim();
    if (text === '') throw invalidTransition('Annotation body cannot be empty');
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    const annotations = withAnnotationBody(spec.annotations, annotationId, text);
    // A falsy result means that no annotation has this id, so nothing is written.
    if (!annotations) throw annotationNotFound(annotationId);
    return this.#write({ ...spec, annotations });
  }

  async resolveAnnotation(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    annotationId: string,
  ): Promise<EngineeringSpec> {
    assertId(annotationId, 'annotation');
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    const annotations = withAnnotationResolved(spec.annotations, annotationId, Date.now());
    if (!annotations) throw annotationNotFound(annotationId);
    // The same array coming back means that there was nothing to change, so the stored version is
    // returned without a write or a new updatedAt. The comparison is by identity, so a copy made
    // on the way would cause a needless write.
    return annotations === spec.annotations ? spec : this.#write({ ...spec, annotations });
  }

  /** Also on an approved version. */
  async addDecisionComment(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    action: SpecDecisionAction,
    body: string,
  ): Promise<EngineeringSpec> {
    const text = body.trim();
    if (text === '') throw invalidTransition('Decision comment body cannot be empty');
    // Uses #require and not #requireMutable, which is what lets approved and replaced versions
    // take comments.
    const spec = this.#require(projectId, threadId, specId, version);
    const comment = { id: generateId(), action, body: text, createdAt: Date.now() };
    // An older version is written as not current, so that spec.md keeps showing the active one.
    return this.#write({ ...spec, decisionComments: [...spec.decisionComments, comment] }, this.#isActive(spec));
  }

  /** The issue no longer keeps this version from its approval. */
  async dismissValidationIssue(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    issue: SpecValidationIssue,
  ): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    const { dismissedValidationIssues } = spec;
    // Dismissing the same issue again changes nothing and returns the version as it is.
    if (dismissedValidationIssues.some((dismissed) => isSameIssue(dismissed, issue))) return spec;
    // The content is validated afresh, and the issue found there is stored, not the one passed in.
    // An issue that has been fixed meanwhile can therefore no longer be dismissed.
    const active = validateEngineeringSpec(spec).issues.find((candidate) => isSameIssue(candidate, issue));
    if (!active) throw new SpecEngineError('not_found', 'Validation issue is no longer active');
    return this.#write({
      ...spec,
      dismissedValidationIssues: [...dismissedValidationIssues, { ...active, dismissedAt: Date.now() }],
    });
  }

  async setContext(
    projectId: string,
    threadId: string,
    specId: string,
    version: number,
    context: readonly SpecContextReference[],
  ): Promise<EngineeringSpec> {
    const spec = this.#requireMutable(projectId, threadId, specId, version);
    assertContext(context);
    // Replaces the whole list; references that are not passed again are dropped.
    return this.#write({ ...spec, context: [...context] });
  }

  #require(...ref: SpecVersionRef): EngineeringSpec {
    const spec = this.getVersion(...ref);
    if (!spec) throw new SpecEngineError('not_found', `Specification not found: ${ref[2]} v${ref[3]}`);
    return spec;
  }

  /**
   * The gate for every change except decision comments. The status comes first, because an
   * approved version can still be the active one and has to be refused all the same.
   */
  #requireMutable(...ref: SpecVersionRef): EngineeringSpec {
    const spec = this.#require(...ref);
    if (spec.status === 'approved' || spec.status === 'superseded')
      throw new SpecEngineError(
        'immutable',
        `Specification ${spec.id} v${spec.version} is immutable; create a new version`,
      );
    // Another window may still show what was replaced meanwhile.
    if (!this.#isActive(spec))
      throw new SpecEngineError('immutable', `Specification ${spec.id} v${spec.version} was replaced by a newer one`);
    return spec;
  }

  /**
   * Id and version must both match: after a new specification is drafted, version 1 of the old one
   * is not mistaken for version 1 of the new one.
   */
  #isActive({ projectId, threadId, id, version }: EngineeringSpec): boolean {
    const { activeSpecId, activeSpecVersion } = this.getWorkflowState(projectId, threadId) ?? {};
    return activeSpecId === id && activeSpecVersion === version;
  }

  /**
   * Sets updatedAt for its callers. The default of true holds for those that came through
   * #requireMutable, which has shown the version to be active; only decision comments pass their
   * own answer.
   */
  #write(spec: EngineeringSpec, isCurrent = true): Promise<EngineeringSpec> {
    return this.#versions.write({ ...spec, updatedAt: Date.now() }, { isCurrent });
  }

  /** Makes it the version that its thread works on. */
  #moveTo(stage: SpecStage, spec: EngineeringSpec): Promise<EngineeringSpec> {
    // Read beforehand because the row is replaced as a whole. With version 1 approved and version
    // 2 drafted, the state then has 2 as active and still 1 as approved.
    const approved = this.getWorkflowState(spec.projectId, spec.threadId)?.approvedSpecVersion ?? null;
    return this.#versions.write(spec, { workflow: () => this.#setWorkflow(spec, stage, approved) });
  }

  #setWorkflow(spec: EngineeringSpec, stage: SpecStage, approvedVersion: number | null): void {
    // REPLACE puts in a new row instead of changing the old one, so each column has to be given;
    // one left out would lose its value.
    this.#database.run(
      `INSERT OR REPLACE INTO spec_workflow
       (project_id, thread_id, stage, active_spec_id, active_spec_version, approved_spec_version, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      spec.projectId,
      spec.threadId,
      stage,
      spec.id,
      spec.version,
      approvedVersion,
      Date.now(),
    );
  }
}

/**
 * The ids are all checked in a first pass, so a bad or repeated id is reported before any fault in
 * the other fields. An empty list passes.
 */
function assertContext(context: readonly SpecContextReference[]): void {
  const ids = new Set<string>();
  for (const { id } of context) {
    assertId(id, 'context reference');
    if (ids.has(id)) throw new SpecEngineError('duplicate_id', `Duplicate context reference: ${id}`);
    ids.add(id);
  }
  for (const { type, label, path, content, contentHash } of context) {
    if (label.trim() === '') throw invalidTransition('Context references require a label');
    // A path is optional, but a given one must be relative: '/notes.md', 'C:\notes.md' and
    // 'docs/../notes.md' are all refused.
    if (path !== undefined && (isAbsolutePath(path) || isWindowsPath(path) || hasTraversal(path)))
      throw new SpecEngineError('invalid_context_path', `Context path must be project-relative: "${path}"`);
    // Even an empty string counts as content here; only undefined passes for the other types.
    if (type !== 'memory' && content !== undefined)
      throw invalidTransition('Inline context content is permitted only for memory snapshots');
    // Absent and blank content fail alike, and a missing hash is tested as an empty string, which
    // the pattern refuses.
    if (type === 'memory' && (!content?.trim() || !SHA_256.test(contentHash ?? '')))
      throw invalidTransition('Memory context requires immutable content and a SHA-256 hash');
  }
}

function assertVersionRef([projectId, threadId, specId, version]: SpecVersionRef): void {
  assertSpec(projectId, threadId, specId);
  // Refuses NaN, fractions such as 1.5 and numbers too large to be exact, as well as 0 and below.
  if (!Number.isSafeInteger(version) || version < 1)
    throw new SpecEngineError('invalid_version', `Invalid specification version: ${version}`);
}

/**
 * Checks from the outside in, so with several bad ids the error names the project first, then the
 * thread, then the specification.
 */
function assertSpec(projectId: string, threadId: string, specId: string): void {
  assertScope(projectId, threadId);
  assertId(specId, 'specification');
}

function assertScope(projectId: string, threadId: string): void {
  assertId(projectId, 'project');
  assertId(threadId, 'thread');
}

function assertId(id: string, label: string): void {
  // The explicit boolean type keeps the check from narrowing `id`, which the message below still
  // needs as a string.
  const isValid: boolean = isEntityId(id);
  if (!isValid) throw new SpecEngineError('invalid_id', `Invalid ${label} ID: "${id}"`);
}

function annotationNotFound(id: string): SpecEngineError {
  return new SpecEngineError('not_found', `Annotation not found: ${id}`);
}

function invalidTransition(message: string): SpecEngineError {
  return new SpecEngineError('invalid_transition', message);
}

/**
 * The type promises an array, but a stored record may lack the field; an empty list then lets the
 * rest of the code spread and search it without a test.
 */
function listOf<Entry>(value: Entry[]): Entry[] {
  return Array.isArray(value) ? value : [];
}
