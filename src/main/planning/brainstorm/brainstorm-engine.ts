/*
 * Keeps the Brainstorm documents of a thread and the workflow row that says which planning path
 * was chosen and which version is active. The row goes from a pending choice to drafting or
 * skipped, and from drafting to finalized. Drafting allows one first draft, then revisions that
 * each build on the active version. The inherited base class stores the documents and their files;
 * this class adds the entry choice, the decision comments and the rules for moving on. Reads
 * through the worker go around the main thread's database connection.
 */
import { generateId } from '../../../lib/ids.ts';
import { parseGeneratedBrainstormContent } from '../../../lib/planning/brainstorm-content.ts';
import { exportBrainstormMarkdown } from '../../../lib/planning/brainstorm-markdown.ts';
import type {
  BrainstormDecisionAction,
  BrainstormDecisionComment,
  BrainstormDocument,
  BrainstormEntryChoice,
  BrainstormStage,
  BrainstormWorkflow,
} from '../../../lib/types/planning/brainstorm.ts';
import type { DocumentAuthor } from '../../../lib/types/planning/document.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import {
  DraftedDocuments,
  DraftError,
  finalization,
  firstVersion,
  nextVersion,
} from '../documents/drafted-documents.ts';
import type { DraftedKind } from '../documents/drafted-documents.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';

/**
 * Its own name and class let callers tell these refusals from those of other drafted documents,
 * while the code, such as `immutable` or `invalid_transition`, says why.
 */
export class BrainstormEngineError extends DraftError {
  override readonly name = 'BrainstormEngineError';
}

/**
 * What the shared base needs to know of this kind of document: where a version's file goes, how it
 * is rendered and parsed, and how refusals are worded.
 */
const BRAINSTORM: DraftedKind<BrainstormDocument> = {
  name: 'brainstorm',
  versionFile: brainstormFile,
  markdown: exportBrainstormMarkdown,
  parse: parseGeneratedBrainstormContent,
  Refusal: BrainstormEngineError,
  words: {
    title: 'Brainstorm',
    noun: 'brainstorm',
    finalized: 'Finalized brainstorm documents are immutable',
    invalidId: (label, id) => `Invalid ${label} ID: ${id}`,
    invalidVersion: (version) => `Invalid brainstorm version: ${version}`,
    absentSection: (section) => `Section ${section} is absent`,
    emptyAnnotation: 'Annotation is empty',
    unknownAnnotation: (id) => `Annotation not found: ${id}`,
  },
};

/** The Brainstorm of each thread, and the planning path that was chosen. */
export class BrainstormEngine extends DraftedDocuments<BrainstormDocument, BrainstormEntryChoice, BrainstormStage> {
  constructor(database: Database, files: FeatureFiles) {
    super(database, files, BRAINSTORM);
  }

  /**
   * Creates the row on first use, so reading through this method can write. Use getWorkflowState
   * where a missing row must stay missing.
   */
  ensureWorkflow(projectId: string, threadId: string): BrainstormWorkflow {
    return this.getWorkflowState(projectId, threadId) ?? this.#enter(projectId, threadId, 'choice_pending');
  }

  /** Chosen once. */
  chooseEntry(projectId: string, threadId: string, choice: BrainstormEntryChoice): BrainstormWorkflow {
    const workflow = this.ensureWorkflow(projectId, threadId);
    // The same choice again returns the row as it stands, also when drafting has long gone on, and
    // never sets the stage back.
    if (workflow.entryChoice === choice) return workflow;
    if (workflow.entryChoice) throw invalidTransition(`Brainstorm entry choice is already ${workflow.entryChoice}`);
    // Choosing anything other than `brainstorm` marks the stage as skipped, and createDraft
    // refuses from then on.
    return this.#enter(projectId, threadId, choice === 'brainstorm' ? 'drafting' : 'skipped', choice);
  }

  /** Gives up a planning attempt; its documents stay. */
  resetWorkflow(projectId: string, threadId: string): void {
    this.requireThread(projectId, threadId);
    // Deletes the choice along with the pointers to the active and finalized versions. A later
    // choice therefore starts a fresh Brainstorm, and the former versions remain for
    // countFormerVersions to count.
    this.database.run('DELETE FROM brainstorm_workflow WHERE project_id = ? AND thread_id = ?', projectId, threadId);
  }

  getWorkflowState(projectId: string, threadId: string): BrainstormWorkflow | null {
    const row = this.workflow(projectId, threadId);
    if (!row) return null;
    // Columns that are null become absent keys, so callers can test for a field's presence.
    return withoutAbsent<BrainstormWorkflow>({
      projectId,
      threadId,
      entryChoice: row.entry_choice ?? undefined,
      stage: row.stage,
      activeBrainstormId: row.active_id ?? undefined,
      activeBrainstormVersion: row.active_version ?? undefined,
      finalizedBrainstormVersion: row.finalized_version ?? undefined,
      finalizedInputHash: row.finalized_input_hash ?? undefined,
      updatedAt: row.updated_at,
    });
  }

  /** Of the Brainstorms that the thread had before this one. */
  countFormerVersions(projectId: string, threadId: string): number {
    // Counts versions, not Brainstorms: two former ones with three versions and one version give
    // 4. Versions of the active Brainstorm are left out.
    const row = this.database.get<{ count: number }>(
      `SELECT COUNT(*) AS count FROM brainstorm_versions
       WHERE project_id = ? AND thread_id = ? AND brainstorm_id <> ?`,
      projectId,
      threadId,
      this.getWorkflowState(projectId, threadId)?.activeBrainstormId ?? '',
    );
    return row?.count ?? 0;
  }

  /** The user chose to brainstorm, and the document is not finalized. */
  isDrafting(projectId: string, threadId: string): boolean {
    // A thread without a workflow row gives an empty object here, and so false.
    const { entryChoice, stage } = this.getWorkflowState(projectId, threadId) ?? {};
    return entryChoice === 'brainstorm' && stage === 'drafting';
  }

  /** Off the main thread: audits ask for it. */
  async getFinalizedViaWorker(projectId: string, threadId: string): Promise<BrainstormDocument | null> {
    this.requireThread(projectId, threadId);
    // The join needs a finalized version in the workflow row. While that column is null no row
    // matches, and the result is null.
    const document = await this.#readViaWorker(
      `SELECT version.data FROM brainstorm_workflow AS workflow
       JOIN brainstorm_versions AS version ON version.brainstorm_id = workflow.active_brainstorm_id
         AND version.version = workflow.finalized_brainstorm_version
         AND version.project_id = workflow.project_id AND version.thread_id = workflow.thread_id
       WHERE workflow.project_id = ? AND workflow.thread_id = ?`,
      [projectId, threadId],
      'Could not read the finalized Brainstorm',
    );
    // The row's word is not enough: the document itself must also say that it is finalized.
    return document?.status === 'finalized' ? document : null;
  }

  async getVersionViaWorker(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
  ): Promise<BrainstormDocument | null> {
    // Refuses a malformed id or version before the query is sent. The query also names the project
    // and thread, so a version that belongs to another thread reads as null.
    this.checkAddress(projectId, threadId, brainstormId, version);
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
    provenance: DocumentAuthor;
  }): Promise<BrainstormDocument> {
    const { projectId, threadId, provenance } = input;
    // A thread that never chose gets a row with a pending choice here, and is then refused by the
    // check below.
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.entryChoice !== 'brainstorm' || workflow.stage !== 'drafting')
      throw invalidTransition('A brainstorm draft requires the brainstorm entry choice');
    // A workflow holds one Brainstorm; further versions of it go through createVersion.
    if (workflow.activeBrainstormId) throw invalidTransition('A brainstorm document already exists');
    // Parsed before anything is written, so malformed content throws and leaves no document
    // behind.
    const content = parseGeneratedBrainstormContent(input.content);
    return this.writeActive({ ...firstVersion(projectId, threadId, content, provenance), decisionComments: [] });
  }

  async createVersion(input: {
    projectId: string;
    threadId: string;
    brainstormId: string;
    /** Refused when another version is active by now. */
    baseVersion?: number;
    content: unknown;
    provenance: DocumentAuthor;
  }): Promise<BrainstormDocument> {
    const { projectId, threadId, brainstormId, baseVersion, provenance } = input;
    // Yields the version that is active now; the revision builds on that one, whatever the caller
    // last saw.
    const version = this.requireDrafted(projectId, threadId, brainstormId);
    // Example: an agent began from version 1 and the user's thread has moved to version 2
    // meanwhile. Passing 1 as the base is refused, while leaving it out accepts whatever is
    // active.
    if (baseVersion !== undefined && baseVersion !== version)
      throw invalidTransition(`Brainstorm v${baseVersion} is no longer active`);
    const previous = this.require(projectId, threadId, brainstormId, version);
    if (previous.status !== 'draft')
      throw new BrainstormEngineError('immutable', 'Only a draft can produce a revised brainstorm');
    const content = parseGeneratedBrainstormContent(input.content);
    // Decision comments belong to the version they were made on, so the new one begins with none,
    // as it does with annotations.
    const next = { ...nextVersion(previous, content, provenance), decisionComments: [] };
    // The previous version goes along because it is marked as superseded when the next one takes
    // its place.
    return this.writeNext(next, previous);
  }

  async addDecisionComment(
    projectId: string,
    threadId: string,
    brainstormId: string,
    version: number,
    action: BrainstormDecisionAction,
    body: string,
  ): Promise<BrainstormDocument> {
    // Comes before the check for a blank body, so even a blank comment on a finalized version is
    // refused.
    const document = this.requireMutable(projectId, threadId, brainstormId, version);
    if (body.trim() === '') return document;
    // Rewrites the same version with the comment at the end; no new version arises.
    return this.write({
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
    const stored = this.require(projectId, threadId, brainstormId, version);
    // The stored document goes back in unchanged: its hash and comments stay, and a note given
    // with the repeated call is ignored. This needs no active version, which the check for a
    // mutable document would ask for.
    if (stored.status === 'finalized') return this.writeFinalized(stored);
    const document = this.requireMutable(projectId, threadId, brainstormId, version);
    const { content, annotations, decisionComments } = document;
    const trimmed = note.trim();
    // Resolved remarks don't enter the finalization; those still open are part of what it is
    // computed from, together with the content and the note.
    const openAnnotations = annotations.filter(({ status }) => status === 'open');
    // The finalization is spread last so that its fields replace those of the draft.
    return this.writeFinalized({
      ...document,
      decisionComments: trimmed ? [...decisionComments, this.#decisionComment('finalize', trimmed)] : decisionComments,
      ...finalization({ content, openAnnotations, note: trimmed }),
    });
  }

  /**
   * Writes the stage and reads the row back, so the caller gets what was stored, including its
   * timestamp. As the row exists by then, ensureWorkflow does not enter a second time.
   */
  #enter(
    projectId: string,
    threadId: string,
    stage: BrainstormStage,
    choice?: BrainstormEntryChoice,
  ): BrainstormWorkflow {
    this.setWorkflow(projectId, threadId, stage, choice);
    return this.ensureWorkflow(projectId, threadId);
  }

  /**
   * Trims the body but accepts an empty one; both callers rule that out before they get here.
   */
  #decisionComment(action: BrainstormDecisionAction, body: string): BrainstormDecisionComment {
    return { id: generateId(), action, body: body.trim(), createdAt: Date.now() };
  }

  async #readViaWorker(
    sql: string,
    parameters: (string | number)[],
    failure: string,
  ): Promise<BrainstormDocument | null> {
    const { ok, rows, error } = await this.database.queryViaWorker<{ data: string }>(sql, parameters, 1);
    // A query that failed throws instead of returning null, so null keeps its one meaning, that
    // there is no such row. The fallback text serves when the worker gives no message.
    if (!ok) throw new Error(error || failure);
    return rows[0] ? this.versions.parse(rows[0].data) : null;
  }
}

/** Within the feature's folder. */
export function brainstormFile(id: string, version: number): string {
  // For id `abc` and version 2 this is `versions/abc-v2-brainstorm.md`. With the version in the
  // name, a revision never overwrites the file of an earlier one.
  return `versions/${id}-v${version}-brainstorm.md`;
}

/**
 * For calls that come at the wrong stage, as opposed to `immutable`, which is for a document that
 * may no longer change.
 */
function invalidTransition(message: string): BrainstormEngineError {
  return new BrainstormEngineError('invalid_transition', message);
}
