/*
 * Stores and reads three kinds of notes in SQLite. Notes of threads and of browser tabs have the
 * same shape, so both go through an OwnedNotes that knows its table and owner column, while
 * NoteRepo splits the owner's id off before a save and puts it back after a read. Sticky notes
 * have an order and a table of their own, with their SQL in NoteRepo itself. Listing, reading and
 * creating them goes through the worker and throws on a result that is not ok; their other writes
 * run directly on the database.
 */
import type { Row, SqlValue } from '../../../lib/types/database.ts';
import type { StickyNote, StickyNoteAppearance, StickyNoteSummary, ThreadNote } from '../../../lib/types/note.ts';
import type { Database } from '../database.ts';

export interface BrowserTabNote extends Note {
  tabId: string;
}

type NoteDatabase = Pick<Database, 'run' | 'get' | 'all' | 'transaction' | 'queryViaWorker' | 'executeViaWorker'>;

type Note = Omit<ThreadNote, 'threadId'>;

/**
 * Leaves out the body, so a list does not carry the texts. summaryOf reads these column names, so
 * both must change together.
 */
const SUMMARY_COLUMNS = 'id, title, icon_type, custom_svg, image_path, color, created_at, updated_at';

/** At the end of the strip. */
const ADD_STICKY = `INSERT INTO sticky_notes
    (id, title, icon_type, custom_svg, image_path, color, body, sort_order, created_at, updated_at)
  SELECT ?, ?, ?, ?, ?, ?, ?, COALESCE(MAX(sort_order) + 1, 0), ?, ? FROM sticky_notes WHERE true`;

/** A table with at most one note for each owner. */
class OwnedNotes {
  readonly #database: NoteDatabase;
  readonly #table: string;
  readonly #owner: string;

  /**
   * Both names are written into the SQL text, since SQLite can't bind identifiers; the literal
   * types keep them to fixed words. The types don't tie the two together: thread_notes must come
   * with thread_id and browser_tab_notes with tab_id.
   */
  constructor(database: NoteDatabase, table: 'thread_notes' | 'browser_tab_notes', owner: 'thread_id' | 'tab_id') {
    this.#database = database;
    this.#table = table;
    this.#owner = owner;
  }

  get(ownerId: string): Note | undefined {
    return this.#database.get<Note>(
      `SELECT body, created_at AS createdAt, updated_at AS updatedAt FROM ${this.#table} WHERE ${this.#owner} = ?`,
      ownerId,
    );
  }

  /** The first save settles when the note was made. */
  upsert(ownerId: string, { body, createdAt, updatedAt }: Note): void {
    // The update leaves created_at out. A first save with createdAt 10 and updatedAt 10, then one
    // with 50 and 50, leaves a row with 10 and 50.
    this.#database.run(
      `INSERT INTO ${this.#table} (${this.#owner}, body, created_at, updated_at) VALUES (?, ?, ?, ?)
        ON CONFLICT (${this.#owner}) DO UPDATE SET body = excluded.body, updated_at = excluded.updated_at`,
      ownerId,
      body,
      createdAt,
      updatedAt,
    );
  }

  delete(ownerId: string): void {
    this.#database.run(`DELETE FROM ${this.#table} WHERE ${this.#owner} = ?`, ownerId);
  }

  /** Those with the latest notes first. */
  listOwners(): string[] {
    return this.#database
      .all<{ id: string }>(`SELECT ${this.#owner} AS id FROM ${this.#table} ORDER BY updated_at DESC`)
      .map(({ id }) => id);
  }
}

/** The user's notes: of threads, of tabs of the global browser, and those that stand alone. */
export class NoteRepo {
  readonly #database: NoteDatabase;
  readonly #threadNotes: OwnedNotes;
  readonly #tabNotes: OwnedNotes;

  constructor(database: NoteDatabase) {
    this.#database = database;
    this.#threadNotes = new OwnedNotes(database, 'thread_notes', 'thread_id');
    this.#tabNotes = new OwnedNotes(database, 'browser_tab_notes', 'tab_id');
  }

  get(threadId: string): ThreadNote | undefined {
    const note = this.#threadNotes.get(threadId);
    // Without a row the result stays undefined instead of becoming an object that holds just the
    // threadId.
    return note && { threadId, ...note };
  }

  upsert({ threadId, ...note }: ThreadNote): void {
    this.#threadNotes.upsert(threadId, note);
  }

  delete(threadId: string): void {
    this.#threadNotes.delete(threadId);
  }

  /** The latest first. */
  listThreadIds(): string[] {
    return this.#threadNotes.listOwners();
  }

  getForBrowserTab(tabId: string): BrowserTabNote | undefined {
    const note = this.#tabNotes.get(tabId);
    return note && { tabId, ...note };
  }

  upsertForBrowserTab({ tabId, ...note }: BrowserTabNote): void {
    this.#tabNotes.upsert(tabId, note);
  }

  deleteForBrowserTab(tabId: string): void {
    this.#tabNotes.delete(tabId);
  }

  listBrowserTabIds(): string[] {
    return this.#tabNotes.listOwners();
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
    // An id without a row leaves row undefined, which is returned as such, while a failed read
    // throws: the caller can tell a missing note from an unreadable one.
    const {
      ok,
      rows: [row],
      error,
    } = await this.#database.queryViaWorker(`SELECT ${SUMMARY_COLUMNS}, body FROM sticky_notes WHERE id = ?`, [id], 1);
    if (!ok) throw new Error(error ?? 'Could not load sticky note');
    return row && { ...summaryOf(row), body: String(row.body) };
  }

  async createStickyNote(note: StickyNote): Promise<void> {
    // The place is worked out inside the insert: with sort orders 0 and 4 the new note gets 5, in
    // an empty table 0. An id that exists already is an error here, unlike in saveStickyNoteBody.
    const { ok, error } = await this.#database.executeViaWorker(ADD_STICKY, stickyValues(note), {
      allowPrimaryFallback: false,
    });
    if (!ok) throw new Error(error ?? 'Could not create sticky note');
  }

  updateStickyNoteAppearance(id: string, appearance: StickyNoteAppearance, updatedAt: number): void {
    // Touches neither body nor sort_order. An id that is gone changes no row, so a new look does
    // not bring a deleted note back.
    this.#database.run(
      'UPDATE sticky_notes SET title = ?, icon_type = ?, custom_svg = ?, image_path = ?, color = ?, updated_at = ? WHERE id = ?',
      ...appearanceValues(appearance),
      updatedAt,
      id,
    );
  }

  /** One that another window has deleted meanwhile stands at the end of the strip again: somebody writes in it. */
  saveStickyNoteBody(note: StickyNote): void {
    // For a note that exists, just the body and its time change; title, look and place stay as
    // stored. The WHERE true at the end of ADD_STICKY is needed here: without it SQLite would read
    // the ON after a SELECT as a join condition.
    this.#database.run(
      `${ADD_STICKY} ON CONFLICT (id) DO UPDATE SET body = excluded.body, updated_at = excluded.updated_at`,
      ...stickyValues(note),
    );
  }

  deleteStickyNote(id: string): void {
    this.#database.run('DELETE FROM sticky_notes WHERE id = ?', id);
  }

  reorderStickyNotes(ids: readonly string[]): void {
    // One transaction, so a failure halfway can't leave a mix of old and new places. The ids b, a
    // get 0 and 1; a note that is not in the list keeps its number, and equal numbers are listed
    // by created_at.
    this.#database.transaction(() => {
      for (const [index, id] of ids.entries())
        this.#database.run('UPDATE sticky_notes SET sort_order = ? WHERE id = ?', index, id);
    });
  }
}

function appearanceValues({ title, iconType, customSvg, imagePath, color }: StickyNoteAppearance): SqlValue[] {
  return [title, iconType, customSvg, imagePath, color];
}

function stickyValues(note: StickyNote): SqlValue[] {
  // Must follow the order of the placeholders in ADD_STICKY. sort_order has none, as the statement
  // computes it.
  return [note.id, ...appearanceValues(note), note.body, note.createdAt, note.updatedAt];
}

function summaryOf(row: Row): StickyNoteSummary {
  // Anything but a string, NULL included, becomes null.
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
