/*
 * Keeps one plan and one checklist for each thread in the database and mirrors them as `plan.md`
 * and `progress.md` in the folder of the thread's feature slug. The rows are what gets read back;
 * the files are only written here. A plan is saved unapproved, and approving it also freezes the
 * thread's checklist if there is one. Each checklist change goes through one private method that
 * stores the whole list and then renders the report again.
 */
import { generateId } from '../../lib/ids.ts';
import type { Checklist, ChecklistItem, ChecklistStatus, ThreadPlan } from '../../lib/types/plan.ts';
import type { Database } from '../database/database.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { ensureFeatureSlug, requireLocalProject } from './feature-slug.ts';

interface PlanRow {
  thread_id: string;
  content: string;
  approved: number;
  created_at: number;
  approved_at: number | null;
}

/** A plan and a checklist for each thread, also as Markdown among the project's planning documents. */
export class PlanEngine {
  readonly #storage: Pick<StorageEngine, 'writeProjectSpecRaw'>;
  readonly #database: Database;

  constructor(storage: Pick<StorageEngine, 'writeProjectSpecRaw'>, database: Database) {
    this.#storage = storage;
    this.#database = database;
  }

  async savePlan(projectId: string, threadId: string, content: string): Promise<ThreadPlan> {
    await this.#writeArtifact(projectId, threadId, 'plan.md', content);
    const createdAt = Date.now();
    // A second save replaces the thread's row and sets `approved` to 0, so a changed plan loses
    // its approval. The file is written first: if that fails, the stored plan and its approval
    // stay as they were.
    this.#database.run('INSERT OR REPLACE INTO plans (thread_id, content, approved, created_at) VALUES (?, ?, 0, ?)', threadId, content, createdAt);
    return { threadId, content, approved: false, createdAt };
  }

  getPlan(_projectId: string, threadId: string): ThreadPlan | undefined {
    const row = this.#database.get<PlanRow>('SELECT * FROM plans WHERE thread_id = ?', threadId);
    // SQLite has no booleans, hence the comparison with 1. `approvedAt` is left out altogether,
    // not set to null, while the plan is unapproved.
    return row && {
      threadId: row.thread_id, content: row.content, approved: row.approved === 1, createdAt: row.created_at,
      ...(row.approved_at !== null && { approvedAt: row.approved_at }),
    };
  }

  async approvePlan(projectId: string, threadId: string): Promise<ThreadPlan | undefined> {
    const plan = this.getPlan(projectId, threadId);
    if (!plan) return undefined;
    const approvedAt = Date.now();
    this.#database.run('UPDATE plans SET approved = 1, approved_at = ? WHERE thread_id = ?', approvedAt, threadId);
    const checklist = this.getChecklist(projectId, threadId);
    if (checklist) await this.#storeChecklist(projectId, { ...checklist, immutable: true });
    return { ...plan, approved: true, approvedAt };
  }

  /** One item for each line of the plan that a hyphen and a blank begin. */
  async generateChecklist(projectId: string, threadId: string, planContent: string): Promise<Checklist> {
    // Lines are trimmed before the test, so nested points become items of the same flat list: `  -
    // Add tests ` gives `Add tests`. A hyphen with nothing after it is trimmed to `-` and skipped.
    const items = planContent.split('\n').map((line) => line.trim()).filter((line) => line.startsWith('- ')).map((line): ChecklistItem => (
      { id: generateId(), content: line.slice(2).trim(), status: 'pending', threadId, notes: '' }
    ));
    return this.#storeChecklist(projectId, { threadId, items, immutable: false, createdAt: Date.now() });
  }

  getChecklist(_projectId: string, threadId: string): Checklist | undefined {
    const row = this.#database.get<{ data: string }>('SELECT data FROM checklists WHERE thread_id = ?', threadId);
    return row && JSON.parse(row.data) as Checklist;
  }

  async updateChecklistItem(projectId: string, threadId: string, itemId: string, status: ChecklistStatus, evidence?: string): Promise<Checklist | undefined> {
    const checklist = this.getChecklist(projectId, threadId);
    if (!checklist) return undefined;
    // Missing or empty evidence keeps what the item already had. An unknown id changes no item,
    // yet the list is still stored and the report written anew.
    const items = checklist.items.map((item) => (item.id === itemId ? { ...item, status, ...(evidence && { evidence }) } : item));
    return this.#storeChecklist(projectId, { ...checklist, items });
  }

  async #storeChecklist(projectId: string, checklist: Checklist): Promise<Checklist> {
    const { threadId, createdAt } = checklist;
    // The whole list is one JSON value, so changing an item means reading, copying and replacing
    // all of it.
    this.#database.run('INSERT OR REPLACE INTO checklists (thread_id, data, created_at) VALUES (?, ?, ?)', threadId, JSON.stringify(checklist), createdAt);
    await this.#writeArtifact(projectId, threadId, 'progress.md', progressReport(checklist));
    return checklist;
  }

  async #writeArtifact(projectId: string, threadId: string, name: string, text: string): Promise<void> {
    const project = requireLocalProject(this.#database, projectId);
    await this.#storage.writeProjectSpecRaw(projectId, ensureFeatureSlug(this.#database, projectId, threadId), name, text, project);
  }
}

/**
 * A complete item `Build` with the evidence ` passes ` becomes `- [x] Build` and below it `  -
 * Evidence: passes`. Every other status gives an empty box, and blank evidence adds no line.
 */
export function progressReport({ items }: Pick<Checklist, 'items'>): string {
  const lines = items.flatMap(({ status, content, evidence = '' }) => [
    `- [${status === 'complete' ? 'x' : ' '}] ${content}`, ...(evidence.trim() ? [`  - Evidence: ${evidence.trim()}`] : []),
  ]);
  return `${['# Progress', '', ...lines].join('\n')}\n`;
}
