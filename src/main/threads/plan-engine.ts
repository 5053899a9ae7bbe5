/*
 * Keeps one plan and one checklist for each thread in rows keyed by thread ID and writes both out
 * as `plan.md` and `progress.md`. Reads come from the database alone, so the Markdown is output
 * and editing it changes nothing here. A checklist is stored as one JSON text, so a change to one
 * item reads, copies and stores the whole list through `#storeChecklist`. File writes pass through
 * a queue keyed by thread and file name.
 */
import { generateId } from '../../lib/ids.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { Checklist, ChecklistItem, ChecklistStatus, ThreadPlan } from '../../lib/types/plan.ts';
import type { Database } from '../database/database.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { ensureFeatureSlug, requireLocalProject } from './feature-slug.ts';

interface PlanRow {
  thread_id: string;
  content: string;
  approved: number;
  created_at: number;
  /**
   * Null until approval; `getPlan` then leaves `approvedAt` out altogether instead of passing the
   * null on.
   */
  approved_at: number | null;
}

/** A plan and a checklist for each thread, also as Markdown among the project's planning documents. */
export class PlanEngine {
  readonly #storage: Pick<StorageEngine, 'writeProjectSpecRaw'>;
  readonly #database: Database;
  readonly #writes = new KeyedQueue();

  constructor(storage: Pick<StorageEngine, 'writeProjectSpecRaw'>, database: Database) {
    this.#storage = storage;
    this.#database = database;
  }

  async savePlan(projectId: string, threadId: string, content: string): Promise<ThreadPlan> {
    // The file comes first: if the project or folder is refused or the write fails, the stored
    // plan and its approval stay as they were.
    await this.#artifact(projectId, threadId, 'plan.md')(content);
    const createdAt = Date.now();
    // Replaces the thread's earlier plan. New text needs approval again, so `approved` returns to
    // 0 even when the old plan had 1.
    this.#database.run(
      'INSERT OR REPLACE INTO plans (thread_id, content, approved, created_at) VALUES (?, ?, 0, ?)',
      threadId,
      content,
      createdAt,
    );
    return { threadId, content, approved: false, createdAt };
  }

  getPlan(_projectId: string, threadId: string): ThreadPlan | undefined {
    const row = this.#database.get<PlanRow>('SELECT * FROM plans WHERE thread_id = ?', threadId);
    return (
      row && {
        threadId: row.thread_id,
        content: row.content,
        approved: row.approved === 1,
        createdAt: row.created_at,
        ...(row.approved_at !== null && { approvedAt: row.approved_at }),
      }
    );
  }

  async approvePlan(projectId: string, threadId: string): Promise<ThreadPlan | undefined> {
    const plan = this.getPlan(projectId, threadId);
    if (!plan) return undefined;
    // Read and parsed before the UPDATE, so checklist JSON that can't be parsed throws while the
    // plan is still unapproved.
    const checklist = this.getChecklist(projectId, threadId);
    const approvedAt = Date.now();
    this.#database.run('UPDATE plans SET approved = 1, approved_at = ? WHERE thread_id = ?', approvedAt, threadId);
    if (checklist) await this.#storeChecklist(projectId, { ...checklist, immutable: true });
    return { ...plan, approved: true, approvedAt };
  }

  /** One item for each line of the plan that a hyphen and a blank begin. */
  async generateChecklist(projectId: string, threadId: string, planContent: string): Promise<Checklist> {
    // Indented items count too, since each line is trimmed first: `  - Add tests` gives `Add
    // tests`. A lone hyphen loses its blank in the trim and is dropped, so no item has empty
    // content. Each call makes new IDs and replaces the thread's former checklist, along with its
    // statuses and evidence.
    const items = planContent
      .split('\n')
      .map((line) => line.trim())
      .filter((line) => line.startsWith('- '))
      .map((line): ChecklistItem => ({
        id: generateId(),
        content: line.slice(2).trim(),
        status: 'pending',
        threadId,
        notes: '',
      }));
    return this.#storeChecklist(projectId, { threadId, items, immutable: false, createdAt: Date.now() });
  }

  getChecklist(_projectId: string, threadId: string): Checklist | undefined {
    const row = this.#database.get<{ data: string }>('SELECT data FROM checklists WHERE thread_id = ?', threadId);
    return row && (JSON.parse(row.data) as Checklist);
  }

  async updateChecklistItem(
    projectId: string,
    threadId: string,
    itemId: string,
    status: ChecklistStatus,
    evidence?: string,
  ): Promise<Checklist | undefined> {
    // No await may come between this read and the store in `#storeChecklist`; otherwise two
    // updates could start from the same list and the later would undo the earlier.
    const checklist = this.getChecklist(projectId, threadId);
    if (!checklist) return undefined;
    const items = checklist.items.map((item) =>
      item.id === itemId ? { ...item, status, ...(evidence !== undefined && { evidence }) } : item,
    );
    return this.#storeChecklist(projectId, { ...checklist, items });
  }

  async #storeChecklist(projectId: string, checklist: Checklist): Promise<Checklist> {
    const { threadId, createdAt } = checklist;
    // Resolved before the row is written, so a refused project or folder leaves the stored
    // checklist unchanged.
    const write = this.#artifact(projectId, threadId, 'progress.md');
    this.#database.run(
      'INSERT OR REPLACE INTO checklists (thread_id, data, created_at) VALUES (?, ?, ?)',
      threadId,
      JSON.stringify(checklist),
      createdAt,
    );
    await write(progressReport(checklist));
    return checklist;
  }

  /** Throws at once when the thread has no folder for it. The file ends as the last write has it. */
  #artifact(projectId: string, threadId: string, name: string): (text: string) => Promise<void> {
    const project = requireLocalProject(this.#database, projectId);
    const slug = ensureFeatureSlug(this.#database, projectId, threadId);
    return (text) =>
      this.#writes.run(`${threadId}/${name}`, () =>
        this.#storage.writeProjectSpecRaw(projectId, slug, name, text, project),
      );
  }
}

/**
 * A complete item `Add tests` with evidence ` ok ` gives `- [x] Add tests` and below it `  -
 * Evidence: ok`. Every other status shows an empty box, and blank evidence adds no line.
 */
export function progressReport({ items }: Pick<Checklist, 'items'>): string {
  const lines = items.flatMap(({ status, content, evidence = '' }) => [
    `- [${status === 'complete' ? 'x' : ' '}] ${content}`,
    ...(evidence.trim() ? [`  - Evidence: ${evidence.trim()}`] : []),
  ]);
  return `${['# Progress', '', ...lines].join('\n')}\n`;
}
