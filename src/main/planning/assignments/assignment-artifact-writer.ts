import { stat, utimes } from 'node:fs/promises';
import { invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { FeatureFiles, FeaturePlace } from '../documents/feature-files.ts';
import { exportAssignmentMarkdown, exportAuditChecklist } from './assignment-markdown.ts';

export const EVIDENCE_KINDS = ['baseline', 'check'] as const;
/** What a worker found before its change, and after it. */
export type EvidenceKind = (typeof EVIDENCE_KINDS)[number];

const MARKDOWN_FILE = 'assignment.md';

type Coordinated = Pick<AssignmentPlan, 'projectId' | 'coordinatorThreadId'>;

/** The files of an Assignment, in the feature folder of its coordinator. */
export class AssignmentArtifactWriter {
  readonly #files: FeatureFiles;

  constructor(files: FeatureFiles) {
    this.#files = files;
  }

  /** Fails for a project that has no folder on this machine. */
  requireFolder({ projectId, coordinatorThreadId }: Coordinated): FeaturePlace {
    return this.#files.place(projectId, coordinatorThreadId);
  }

  /** Of the active version, or of an old one. */
  markdownPath(
    projectId: string,
    coordinatorThreadId: string,
    old?: Pick<AssignmentPlan, 'id' | 'version'>,
  ): Promise<string> {
    const file = old ? `versions/${old.id}-assignment-v${old.version}.md` : MARKDOWN_FILE;
    return this.#files.absolutePath(projectId, coordinatorThreadId, file);
  }

  writeMarkdown(plan: AssignmentPlan): Promise<void> {
    return this.#write(plan, MARKDOWN_FILE, exportAssignmentMarkdown(plan));
  }

  /** Of a plan that is stored. */
  mirrorMarkdown(place: FeaturePlace, plan: AssignmentPlan): Promise<void> {
    return this.#files.mirrorAt(place, MARKDOWN_FILE, exportAssignmentMarkdown(plan));
  }

  async writeAuditChecklist(plan: Coordinated, task: AssignmentTask): Promise<void> {
    if (task.threadId) await this.#write(plan, checklistFile(task), exportAuditChecklist(task));
  }

  async writeTaskEvidence(plan: Coordinated, task: AssignmentTask, kind: EvidenceKind, content: string): Promise<void> {
    const file = evidenceFile(task, kind);
    await this.#write(plan, file, content);
    // A file server dates files by its own clock, and tasks begin by this one. Where all files are another user's, only that one
    // may date them.
    const now = Date.now() / 1000;
    const path = await this.#files.absolutePath(plan.projectId, plan.coordinatorThreadId, file);
    await utimes(path, now, now).catch(() => undefined);
  }

  /** The path as prompts name it. Earlier versions kept that of all the coordinator's tasks in one place. */
  async readEvidence({ projectId, coordinatorThreadId }: Coordinated, task: AssignmentTask, kind: EvidenceKind) {
    const own = evidenceFile(task, kind);
    for (const file of new Set([own, evidenceFile({ ...task, owner: 'worker' }, kind)])) {
      const text = await this.#files.read(projectId, coordinatorThreadId, file);
      if (text !== null) return { path: this.#files.relativePath(projectId, coordinatorThreadId, file), text };
    }
    return { path: this.#files.relativePath(projectId, coordinatorThreadId, own), text: null };
  }

  /** Fails unless the task's thread submitted both kinds since it began. */
  async requireWorkerTestEvidence(plan: Coordinated, task: AssignmentTask): Promise<void> {
    const { id, threadId, startedAt = 0 } = task;
    if (!threadId) throw invalidTransition('Task thread is missing');
    const isFresh = async (kind: EvidenceKind): Promise<boolean> => {
      const file = evidenceFile(task, kind);
      const { size, mtimeMs } = await stat(
        await this.#files.absolutePath(plan.projectId, plan.coordinatorThreadId, file),
      );
      return size > 0 && Math.round(mtimeMs) >= startedAt;
    };
    const found = await Promise.all(EVIDENCE_KINDS.map((kind) => isFresh(kind).catch(() => false)));
    if (found.includes(false)) {
      throw invalidTransition(`Task ${id} must submit fresh baseline and check evidence through the Assignment API`);
    }
  }

  #write({ projectId, coordinatorThreadId }: Coordinated, file: string, text: string): Promise<void> {
    return this.#files.write(projectId, coordinatorThreadId, file, text);
  }
}

type Placed = Pick<AssignmentTask, 'id' | 'owner' | 'threadId'>;

/** A worker has one task in its thread, and the coordinator all of its own. */
export const taskFolder = ({ id, owner, threadId }: Placed): string =>
  owner === 'senior' ? `tasks/${threadId}/task-${encodeURIComponent(id)}` : `tasks/${threadId}`;
export const checklistFile = (task: Placed): string => `${taskFolder(task)}/audit-checklist.md`;
export const evidenceFile = (task: Placed, kind: EvidenceKind): string => `${taskFolder(task)}/test/${kind}.txt`;
