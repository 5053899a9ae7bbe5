import { createHash } from 'node:crypto';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { Project } from '../../../lib/types/project.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

export const BRAINSTORM_ALIGNMENT_NOTE_LIMIT = 24_000;

/** The interview that leads to one version of a Brainstorm. */
export interface AlignmentRound {
  projectId: string;
  threadId: string;
  /** With the folder that the thread's agent works in as its path. */
  project: Project;
  featureSlug: string;
  /** The version that the round leads to. */
  version: number;
  /** Of its notes: counts on when the thread begins another Brainstorm. */
  note: number;
}

/** The user's word that a round's document may be written, bound to the notes as they were then. */
interface BrainstormGenerationApproval {
  version: number;
  /** The question card that was answered. */
  requestId: string;
  notesHash: string;
  /** The writing has begun. */
  isUsed?: boolean;
}

type NotesStorage = Pick<StorageEngine, 'read' | 'write' | 'remove' | 'readProjectSpecRaw' | 'writeProjectSpecRaw'>;

/** What was agreed in each round, kept outside of a harness's transcript, which a change of model may lose. */
export class BrainstormAlignmentNotes {
  readonly #storage: NotesStorage;
  /** Notes that change and an approval of them must not cross. */
  readonly #threads = new KeyedQueue();

  constructor(storage: NotesStorage) {
    this.#storage = storage;
  }

  /** As the thread's agent names the file. */
  path(round: Pick<AlignmentRound, 'featureSlug' | 'note'>): string {
    return `${featureArtifactDirectory(round.featureSlug)}/${notesFile(round.note)}`;
  }

  read(round: AlignmentRound): Promise<string | null> {
    return this.#inTurn(round, () => this.#readNotes(round));
  }

  save(round: AlignmentRound, markdown: string): Promise<{ path: string; version: number }> {
    return this.#inTurn(round, async () => {
      const notes = markdown.trim();
      if (notes.length < 1 || notes.length > BRAINSTORM_ALIGNMENT_NOTE_LIMIT)
        throw new Error(`Alignment notes must contain 1–${BRAINSTORM_ALIGNMENT_NOTE_LIMIT} characters`);
      const saved = { path: this.path(round), version: round.version };
      if ((await this.#readNotes(round))?.trim() === notes) return saved;
      await this.#storage.remove(approvalPath(round));
      const { projectId, featureSlug, note, project } = round;
      await this.#storage.writeProjectSpecRaw(projectId, featureSlug, notesFile(note), `${notes}\n`, project);
      return saved;
    });
  }

  approve(round: AlignmentRound, requestId: string): Promise<void> {
    return this.#inTurn(round, async () => {
      const notes = (await this.#readNotes(round))?.trim();
      if (!notes) throw new Error('Save the alignment notes before requesting document generation');
      const approval: BrainstormGenerationApproval = {
        version: round.version,
        requestId,
        notesHash: hashOf(notes),
      };
      await this.#storage.write(approvalPath(round), approval);
    });
  }

  clearApproval(round: Pick<AlignmentRound, 'projectId' | 'threadId'>): Promise<void> {
    return this.#inTurn(round, () => this.#storage.remove(approvalPath(round)));
  }

  /** Whether the user wants the round's document, which is still to be written, from these very notes. */
  isApproved(round: AlignmentRound): Promise<boolean> {
    return this.#inTurn(round, async () => {
      const approval = await this.#storage.read(approvalPath(round));
      const notes = await this.#readNotes(round);
      if (notes === null || !isRecord(approval) || approval['version'] !== round.version) return false;
      return approval['notesHash'] === hashOf(notes.trim());
    });
  }

  #readNotes({ projectId, featureSlug, note, project }: AlignmentRound): Promise<string | null> {
    return this.#storage.readProjectSpecRaw(projectId, featureSlug, notesFile(note), project);
  }

  #inTurn<T>({ projectId, threadId }: Pick<AlignmentRound, 'projectId' | 'threadId'>, job: () => Promise<T>) {
    return this.#threads.run(`${projectId}:${threadId}`, job);
  }
}

function notesFile(note: number): string {
  if (!Number.isSafeInteger(note) || note < 1) throw new Error('Invalid alignment version');
  return `align-note-${note}.md`;
}

function approvalPath({ projectId, threadId }: Pick<AlignmentRound, 'projectId' | 'threadId'>): string {
  return `projects/${projectId}/threads/${threadId}/brainstorm-generation-approval.json`;
}

function hashOf(notes: string): string {
  return createHash('sha256').update(notes).digest('hex');
}
