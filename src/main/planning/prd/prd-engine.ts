/*
 * Keeps the stages of a thread's product requirements and guards the steps between them, while the
 * base class stores documents and versions. A workflow starts at the entry choice, or directly at
 * drafting when the thread's Brainstorm is finalized; from the choice it goes to drafting or first
 * to brainstorming. Drafts can be created only in drafting, and later content becomes further
 * versions of the same document until one is finalized. The transitions read the workflow through
 * ensureWorkflow, so a missing row is created on first use.
 */
import { exportPrdMarkdown, parseGeneratedPrdContent } from '../../../lib/planning/prd-content.ts';
import type {
  PrdAuthor,
  PrdDocument,
  PrdEntryChoice,
  PrdStage,
  PrdWorkflowState,
} from '../../../lib/types/planning/prd.ts';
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

export class PrdEngineError extends DraftError {
  override readonly name = 'PrdEngineError';
}

/**
 * Tells the shared document code how PRDs are parsed, rendered, named on disk and refused. The
 * texts in `words` reach callers as error messages, and tests match on some of them.
 */
const PRD: DraftedKind<PrdDocument> = {
  name: 'prd',
  versionFile: prdFile,
  markdown: exportPrdMarkdown,
  parse: parseGeneratedPrdContent,
  Refusal: PrdEngineError,
  words: {
    title: 'PRD',
    noun: 'PRD',
    finalized: 'Finalized PRDs are immutable',
    invalidId: (label) => `Invalid ${label} ID`,
    invalidVersion: () => 'PRD version must be a positive integer',
    absentSection: (section) => `PRD section ${section} is absent`,
    emptyAnnotation: 'PRD annotation is empty',
    unknownAnnotation: () => 'PRD annotation not found',
  },
};

/** The product requirements of each thread, and how they were entered. */
export class PrdEngine extends DraftedDocuments<PrdDocument, PrdEntryChoice, PrdStage> {
  constructor(database: Database, files: FeatureFiles) {
    super(database, files, PRD);
  }

  /** A thread whose Brainstorm is finalized begins with the draft. */
  ensureWorkflow(projectId: string, threadId: string): PrdWorkflowState {
    // Comes first, so that no workflow row is made for a thread that does not exist.
    this.requireThread(projectId, threadId);
    const stored = this.getWorkflowState(projectId, threadId);
    if (stored) return stored;
    // Read only while there is no row. A Brainstorm finalized later does not move an existing
    // workflow; beginDrafting does that.
    if (this.#hasFinalizedBrainstorm(projectId, threadId))
      return this.#enter(projectId, threadId, 'drafting', 'start_prd');
    return this.#enter(projectId, threadId, 'choice_pending');
  }

  /**
   * Repeating the same choice returns the current state, whatever stage it has reached. After
   * `start_prd`, a call with `brainstorm_first` throws.
   */
  chooseEntry(projectId: string, threadId: string, choice: PrdEntryChoice): PrdWorkflowState {
    const workflow = this.ensureWorkflow(projectId, threadId);
    if (workflow.stage === 'choice_pending')
      return this.#enter(projectId, threadId, choice === 'brainstorm_first' ? 'brainstorming' : 'drafting', choice);
    if (workflow.entryChoice === choice) return workflow;
    throw invalidTransition('PRD entry choice is already resolved');
  }

  /** Goes on once the Brainstorm that came first is finalized. */
  beginDrafting(projectId: string, threadId: string): PrdWorkflowState {
    const workflow = this.ensureWorkflow(projectId, threadId);
    // A repeated call changes nothing, so callers need not check the stage first.
    if (workflow.stage === 'drafting') return workflow;
    if (workflow.stage !== 'brainstorming') throw invalidTransition('PRD workflow is not awaiting Brainstorm');
    if (!this.#hasFinalizedBrainstorm(projectId, threadId))
      throw invalidTransition('Finalize Brainstorm before starting the PRD');
    // The first choice is written again, so the workflow still shows `brainstorm_first` while it
    // is drafting.
    return this.#enter(projectId, threadId, 'drafting', workflow.entryChoice);
  }

  /**
   * Null means that the thread has no workflow yet. Columns that are null become absent fields, so
   * callers can test them with a plain truth check.
   */
  getWorkflowState(projectId: string, threadId: string): PrdWorkflowState | null {
    const row = this.workflow(projectId, threadId);
    if (!row) return null;
    return withoutAbsent<PrdWorkflowState>({
      projectId,
      threadId,
      entryChoice: row.entry_choice ?? undefined,
      stage: row.stage,
      activePrdId: row.active_id ?? undefined,
      activePrdVersion: row.active_version ?? undefined,
      finalizedPrdVersion: row.finalized_version ?? undefined,
      finalizedInputHash: row.finalized_input_hash ?? undefined,
      updatedAt: row.updated_at,
    });
  }

  async createDraft(projectId: string, threadId: string, value: unknown, author: PrdAuthor): Promise<PrdDocument> {
    const workflow = this.ensureWorkflow(projectId, threadId);
    // A second draft is refused while a document is active; its next content has to go through
    // createVersion.
    if (workflow.stage !== 'drafting' || workflow.activePrdId)
      throw invalidTransition('PRD workflow is not ready for a new draft');
    // Parsed before the write, so invalid content leaves the workflow without a document.
    const content = parseGeneratedPrdContent(value);
    return this.writeActive(firstVersion(projectId, threadId, content, author));
  }

  async createVersion(
    projectId: string,
    threadId: string,
    prdId: string,
    value: unknown,
    author: PrdAuthor,
  ): Promise<PrdDocument> {
    // The caller names only the document. The version to build on is looked up here, so a revision
    // continues from the drafted one.
    const version = this.requireDrafted(projectId, threadId, prdId);
    const previous = this.requireMutable(projectId, threadId, prdId, version);
    // The content is parsed while the arguments are evaluated, so invalid content throws before
    // writeNext runs and the previous version stays active.
    return this.writeNext(nextVersion(previous, parseGeneratedPrdContent(value), author), previous);
  }

  /** Open annotations don't stand in the way. */
  async finalize(projectId: string, threadId: string, prdId: string, version: number): Promise<PrdDocument> {
    this.requireThread(projectId, threadId);
    const stored = this.require(projectId, threadId, prdId, version);
    // Checked before requireMutable, which would refuse a finalized document; this makes a
    // repeated call harmless.
    if (stored.status === 'finalized') return stored;
    const document = this.requireMutable(projectId, threadId, prdId, version);
    const { content, annotations } = document;
    // Content and annotations both go into the finalization, so it covers the remarks as they
    // stand at this moment.
    return this.writeFinalized({ ...document, ...finalization({ content, annotations }) });
  }

  /** Its documents go with a thread. */
  protected override hasThread(projectId: string, threadId: string): boolean {
    super.hasThread(projectId, threadId);
    // Searched by thread id alone, so that a thread of another project can be told from a missing
    // one. Thread `t` of project `p`, asked for under `other`, throws, while an unknown id gives
    // false.
    const thread = this.database.get<{ project_id: string }>('SELECT project_id FROM threads WHERE id = ?', threadId);
    if (thread && thread.project_id !== projectId)
      throw new PrdEngineError('not_found', `Thread ${threadId} does not belong to the requested project`);
    return thread !== undefined;
  }

  /**
   * Reads the state back after the write. When ensureWorkflow calls this method, the nested call
   * finds the row just stored and returns it, so the recursion ends there.
   */
  #enter(projectId: string, threadId: string, stage: PrdStage, choice?: PrdEntryChoice): PrdWorkflowState {
    this.setWorkflow(projectId, threadId, stage, choice);
    return this.ensureWorkflow(projectId, threadId);
  }

  /**
   * Queries the Brainstorm's table directly, so this engine needs no reference to the other one. A
   * row without a finalized version does not count.
   */
  #hasFinalizedBrainstorm(projectId: string, threadId: string): boolean {
    return (
      this.database.get(
        `SELECT 1 FROM brainstorm_workflow
         WHERE project_id = ? AND thread_id = ? AND finalized_brainstorm_version IS NOT NULL`,
        projectId,
        threadId,
      ) !== undefined
    );
  }
}

/** Within the feature's folder. */
export function prdFile(id: string, version: number): string {
  // Id `a` and version 2 give `versions/a-v2-prd.md`. The version in the name keeps a revision
  // from overwriting the file of the one before.
  return `versions/${id}-v${version}-prd.md`;
}

/**
 * Gives the refused steps one shared code, so callers can tell them from other errors without
 * reading the message.
 */
function invalidTransition(message: string): PrdEngineError {
  return new PrdEngineError('invalid_transition', message);
}
