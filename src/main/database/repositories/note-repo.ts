import type { Row, SqlValue } from '../../../lib/types/database.ts';
import type { StickyNote, StickyNoteAppearance, StickyNoteSummary, ThreadNote } from '../../../lib/types/note.ts';
import type { Database } from '../database.ts';

export interface BrowserTabNote extends Omit<ThreadNote, 'threadId'> {
  tabId: string;
}

type NoteDatabase = Pick<Database, 'run' | 'get' | 'all' | 'transaction' | 'queryViaWorker' | 'executeViaWorker'>;

interface NoteRow {
  id: string;
  body: string;
  created_at: number;
  updated_at: number;
}

const SUMMARY_COLUMNS = 'id, title, icon_type, custom_svg, image_path, color, created_at, updated_at';

/** The user's notes: of threads, of tabs of the global browser, and those that stand alone. */
export class NoteRepo {
  readonly #database: NoteDatabase;

  constructor(database: NoteDatabase) {
    this.#database = database;
  }

  get(threadId: string): ThreadNote | undefined {
    const row = this.#database.get<NoteRow>(
      'SELECT thread_id AS id, body, created_at, updated_at FROM thread_notes WHERE thread_id = ?',
      threadId,
    );
    return row && { threadId: row.id, body: row.body, createdAt: row.created_at, updatedAt: row.updated_at };
  }

  /** The first save settles when the note was made. */
  upsert({ threadId, body, createdAt, updatedAt }: ThreadNote): void {
    this.#database.run(
      `INSERT INTO thread_notes (thread_id, body, created_at, updated_at) VALUES (?, ?, ?, ?)
        ON CONFLICT (thread_id) DO UPDATE SET body = excluded.body, updated_at = excluded.updated_at`,
      threadId,
      body,
      createdAt,
      updatedAt,
    );
  }

  delete(threadId: string): void {
    this.#database.run('DELETE FROM thread_notes WHERE thread_id = ?', threadId);
  }

  /** The latest first. */
  listThreadIds(): string[] {
    return this.#database
      .all<{ id: string }>('SELECT thread_id AS id FROM thread_notes ORDER BY updated_at DESC')
      .map(({ id }) => id);
  }

  getForBrowserTab(tabId: string): BrowserTabNote | undefined {
    const row = this.#database.get<NoteRow>(
      'SELECT tab_id AS id, body, created_at, updated_at FROM browser_tab_notes WHERE tab_id = ?',
      tabId,
    );
    return row && { tabId: row.id, body: row.body, createdAt: row.created_at, updatedAt: row.updated_at };
  }

  upsertForBrowserTab({ tabId, body, createdAt, updatedAt }: BrowserTabNote): void {
    this.#database.run(
      `INSERT INTO browser_tab_notes (tab_id, body, created_at, updated_at) VALUES (?, ?, ?, ?)
        ON CONFLICT (tab_id) DO UPDATE SET body = excluded.body, updated_at = excluded.updated_at`,
      tabId,
      body,
      createdAt,
      updatedAt,
    );
  }

  deleteForBrowserTab(tabId: string): void {
    this.#database.run('DELETE FROM browser_tab_notes WHERE tab_id = ?', tabId);
  }

  listBrowserTabIds(): string[] {
    return this.#database
      .all<{ id: string }>('SELECT tab_id AS id FROM browser_tab_notes ORDER BY updated_at DESC')
      .map(({ id }) => id);
  }

  // Sticky notes

  async listStickyNotesViaWorker(): Promise<StickyNoteSummary[]> {
    const { ok, rows, error } = await this.#database.queryViaWorker(
      `SELECT ${SUMMARY_COLUMNS} FROM sticky_notes ORDER BY sort_order, created_at`,
    );
    if (!ok) throw new Error(error ?? 'Could not load sticky notes');
    return rows.map(summaryOf);
  }

  async getStickyNoteViaWorker(id: string): Promise<StickyNote | undefined> {
    const {
      ok,
      rows: [row],
      error,
    } = await this.#database.queryViaWorker(`SELECT ${SUMMARY_COLUMNS}, body FROM sticky_notes WHERE id = ?`, [id], 1);
    if (!ok) throw new Error(error ?? 'Could not load sticky note');
    return row && { ...summaryOf(row), body: String(row.body) };
  }

  /** Joins the end of the strip. */
  async createStickyNote(note: StickyNote): Promise<void> {
    const { ok, error } = await this.#database.executeViaWorker(
      `INSERT INTO sticky_notes (id, title, icon_type, custom_svg, image_path, color, body, sort_order, created_at, updated_at)
        SELECT ?, ?, ?, ?, ?, ?, ?, COALESCE(MAX(sort_order) + 1, 0), ?, ? FROM sticky_notes`,
      [note.id, ...appearanceValues(note), note.body, note.createdAt, note.updatedAt],
      { allowPrimaryFallback: false },
    );
    if (!ok) throw new Error(error ?? 'Could not create sticky note');
  }

  updateStickyNoteAppearance(id: string, appearance: StickyNoteAppearance, updatedAt: number): void {
    this.#database.run(
      'UPDATE sticky_notes SET title = ?, icon_type = ?, custom_svg = ?, image_path = ?, color = ?, updated_at = ? WHERE id = ?',
      ...appearanceValues(appearance),
      updatedAt,
      id,
    );
  }

  saveStickyNoteBody(id: string, body: string, updatedAt: number): void {
    this.#database.run('UPDATE sticky_notes SET body = ?, updated_at = ? WHERE id = ?', body, updatedAt, id);
  }

  deleteStickyNote(id: string): void {
    this.#database.run('DELETE FROM sticky_notes WHERE id = ?', id);
  }

  reorderStickyNotes(ids: readonly string[]): void {
    this.#database.transaction(() => {
      for (const [index, id] of ids.entries())
        this.#database.run('UPDATE sticky_notes SET sort_order = ? WHERE id = ?', index, id);
    });
  }
}

function appearanceValues({ title, iconType, customSvg, imagePath, color }: StickyNoteAppearance): SqlValue[] {
  return [title, iconType, customSvg, imagePath, color];
}

function summaryOf(row: Row): StickyNoteSummary {
  const text = (value: SqlValue | undefined): string | null => (typeof value === 'string' ? value : null);
  return {
    id: String(row.id),
    title: String(row.title),
    iconType: text(row.icon_type),
    customSvg: text(row.custom_svg),
    imagePath: text(row.image_path),
    color: String(row.color),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  };
}
