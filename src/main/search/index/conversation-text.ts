/*
 * Presents the messages of a thread as one continuous text and reads only the stretches that are
 * asked for. A layout first records where each message begins; a window then turns an offset and a
 * width into slices of messages and fetches them in one query. A document instead walks the
 * messages in order, with speaker names, up to a maximum length. Nothing locks the conversation
 * between these reads, so a piece that has gone missing raises an error.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Row, SqlValue } from '../../../lib/types/database.ts';
import type { Database } from '../../database/database.ts';

const LAYOUT_PAGE_SIZE = 2_000;
const MESSAGE_PAGE_SIZE = 64;
const CHUNK_CHARS = 16_000;
const MAX_SOURCE_CHARS = 200_000;
/**
 * Ends a window early when it would span more messages than this, even if its width is not yet
 * filled.
 */
const MAX_WINDOW_PARTS = 512;

/**
 * Empty messages are left out here, so each part has at least one character and an empty piece
 * later can only mean a change.
 */
const CONVERSATION = "thread_id = ? AND session_id IS NULL AND visibility = 'conversation' AND search_text <> ''";
/**
 * Compares time and id as a pair, so messages of the same time are neither skipped nor repeated at
 * a page border.
 */
const AFTER_CURSOR = '(created_at, id) > (?, ?) ORDER BY created_at, id';

export interface ConversationPart {
  /** The message's. */
  id: string;
  /**
   * Counts the line breaks between messages too: after a message of 5 characters the next one
   * starts at 6.
   */
  start: number;
  chars: number;
}

/** Where each message lies in the text of a conversation, in characters as the database counts them. */
export interface ConversationLayout {
  total: number;
  parts: ConversationPart[];
}

interface Slice {
  id: string;
  /** Within the message. */
  from: number;
  length: number;
  /**
   * Whether the line break before this message lies inside the window and has to be put back.
   */
  afterSeparator: boolean;
}

interface Cursor {
  time: number;
  id: string;
}

/** Reads a thread's conversation as one text, without ever loading all of it. */
export class ConversationText {
  readonly #database: Pick<Database, 'queryViaWorker'>;

  constructor(database: Pick<Database, 'queryViaWorker'>) {
    this.#database = database;
  }

  async plan({ id: threadId }: { id: string }, signal: AbortSignal): Promise<ConversationLayout> {
    const parts: ConversationPart[] = [];
    let length = 0;
    const pages = this.#pages(
      { columns: 'length(search_text) AS chars', threadId, size: LAYOUT_PAGE_SIZE, signal },
      'The conversation could not be measured for search indexing.',
    );
    for await (const rows of pages) {
      for (const { id, chars } of rows) {
        if (typeof id !== 'string' || typeof chars !== 'number')
          throw new Error('The search corpus contained an invalid message.');
        parts.push({ id, start: length, chars });
        // The extra one is the line break after the message. Messages of 5 and 8 characters start
        // at 0 and 6 and leave `length` at 15.
        length += chars + 1;
      }
    }
    // Takes off the break after the last message, 15 - 1 = 14; an empty conversation would give -1
    // and is held at 0.
    return { total: Math.max(0, length - 1), parts };
  }

  /** The text from `offset` on, at most `width` characters. */
  async window(layout: ConversationLayout, offset: number, width: number, signal: AbortSignal): Promise<string> {
    const slices = slicesOf(layout, offset, offset + width);
    if (slices.length === 0) return '';
    // All slices travel as one JSON parameter, so the statement stays the same for any number of
    // them. `from + 1` is needed because `substr` counts from 1.
    const rows = await this.#read(
      `SELECT slice.key AS position, substr(message.search_text, json_extract(slice.value, '$[1]'), json_extract(slice.value, '$[2]')) AS piece
       FROM json_each(?) AS slice JOIN agent_messages AS message ON message.id = json_extract(slice.value, '$[0]')`,
      [JSON.stringify(slices.map(({ id, from, length }) => [id, from + 1, length]))],
      signal,
      'A conversation window could not be read for search indexing.',
    );
    // The join promises no order, so pieces are found by their position in the JSON array.
    const pieces = new Map(rows.map(({ position, piece }) => [position, piece]));
    return slices
      .map(({ afterSeparator }, position) => {
        const piece = pieces.get(position);
        if (typeof piece !== 'string' || piece === '')
          throw new Error('A conversation message changed during search indexing.');
        return afterSeparator ? `\n${piece}` : piece;
      })
      .join('');
  }

  /** The whole conversation in order, each message behind a line break and its speaker. */
  async *#chunks({ id: threadId }: { id: string }, signal: AbortSignal): AsyncGenerator<string> {
    const pages = this.#pages(
      {
        columns: `role, length(search_text) AS chars, substr(search_text, 1, ${CHUNK_CHARS}) AS piece`,
        threadId,
        size: MESSAGE_PAGE_SIZE,
        signal,
      },
      'The conversation could not be read for search summarization.',
    );
    for await (const rows of pages) {
      for (const { id, role, created_at, chars, piece } of rows) {
        if (
          typeof id !== 'string' ||
          typeof created_at !== 'number' ||
          typeof chars !== 'number' ||
          typeof piece !== 'string'
        )
          throw new Error('The search summary corpus contained an invalid message.');
        yield `\n${role === 'user' ? 'User' : 'Assistant'}: ${piece}`;
        // The page query brought the first chunk; only longer messages need more. With 40,000
        // characters this reads from 16,000 and from 32,000.
        for (let read = CHUNK_CHARS; read < chars; read += CHUNK_CHARS) {
          yield await this.#nextChunk(threadId, id, read, signal);
        }
      }
    }
  }

  /** The conversation from its beginning, cut to so many characters. */
  async document(thread: { id: string }, signal: AbortSignal, maxChars = MAX_SOURCE_CHARS): Promise<string> {
    let text = '';
    for await (const piece of this.#chunks(thread, signal)) {
      // Lengths here are those of JavaScript strings, where a character outside the basic plane
      // counts as two, unlike in a layout.
      text += piece.slice(0, maxChars - text.length);
      // Leaving the loop also ends the generators behind it, so no further page is read.
      if (text.length >= maxChars) break;
    }
    return text;
  }

  async #nextChunk(threadId: string, messageId: string, from: number, signal: AbortSignal): Promise<string> {
    const changed = 'A conversation message changed during search summarization.';
    const [row] = await this.#read(
      'SELECT substr(search_text, ?, ?) AS piece FROM agent_messages WHERE id = ? AND thread_id = ?',
      [from + 1, CHUNK_CHARS, messageId, threadId],
      signal,
      changed,
    );
    // The caller asks only for offsets below the length it measured, so an empty answer means the
    // message was shortened or removed.
    if (typeof row?.piece !== 'string' || row.piece === '') throw new Error(changed);
    return row.piece;
  }

  async *#pages(
    { columns, threadId, size, signal }: { columns: string; threadId: string; size: number; signal: AbortSignal },
    failure: string,
  ): AsyncGenerator<Row[]> {
    // Lies before any message whose time is zero or later.
    const cursor: Cursor = { time: -1, id: '' };
    for (;;) {
      const rows = await this.#read(
        `SELECT id, created_at, ${columns} FROM agent_messages WHERE ${CONVERSATION} AND ${AFTER_CURSOR} LIMIT ?`,
        [threadId, cursor.time, cursor.id, size],
        signal,
        failure,
      );
      yield rows;
      const last = rows.at(-1);
      // A short page is the last one. If the count is an exact multiple of `size`, one more query
      // runs and yields an empty page.
      if (!last || rows.length < size) return;
      cursor.id = String(last.id);
      if (typeof last.created_at === 'number') cursor.time = last.created_at;
      // Gives other work on the event loop a turn between pages.
      await nextTurn();
    }
  }

  async #read(sql: string, params: SqlValue[], signal: AbortSignal, failure: string): Promise<Row[]> {
    // Cancelling takes effect before a query starts; one that is already running is waited for.
    signal.throwIfAborted();
    const { ok, rows } = await this.#database.queryViaWorker(sql, params);
    if (!ok) throw new Error(failure);
    return rows;
  }
}

/**
 * Example: messages of 5 and 8 characters at 0 and 6, window from 3 to 10. The first gives 2
 * characters from 3, the second 4 from 0, and the break between them makes up the 7.
 */
function slicesOf({ parts }: ConversationLayout, offset: number, end: number): Slice[] {
  const slices: Slice[] = [];
  for (let index = firstReaching(parts, offset); index < parts.length; index += 1) {
    const part = parts[index];
    if (!part || part.start >= end || slices.length >= MAX_WINDOW_PARTS) break;
    const from = Math.max(0, offset - part.start);
    const length = Math.min(part.chars, end - part.start) - from;
    // Happens when the window starts on the line break behind a message; the next part then brings
    // that break along.
    if (length <= 0) continue;
    const afterSeparator = from === 0 && part.start > 0 && part.start - 1 >= offset;
    slices.push({ id: part.id, from, length, afterSeparator });
  }
  return slices;
}

/** The last part that starts at or before the offset. */
function firstReaching(parts: readonly ConversationPart[], offset: number): number {
  let low = 0;
  let high = parts.length - 1;
  while (low < high) {
    // Rounds up because `low = middle` must make progress: with 0 and 1, rounding down would give
    // 0 forever. For an empty list the loop is skipped and 0 returned.
    const middle = Math.ceil((low + high) / 2);
    if ((parts[middle]?.start ?? 0) <= offset) low = middle;
    else high = middle - 1;
  }
  return low;
}
