/*
 * Gives a short summary of a thread, from its file if that still holds and otherwise from a model.
 * A file is tested in two steps: first by stamp and title, which costs one read, then by a hash of
 * the excerpts, which needs the database but no model. Only if both fail is a prompt built, sent
 * and its checked answer saved. A file that is missing or malformed counts as no summary, so it is
 * written anew.
 */
import { createHash } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { isRecord } from '../../../lib/validation.ts';
import { atomicWrite } from '../../base/stored-files.ts';
import type { Database } from '../../database/database.ts';
import type { ConversationText } from '../index/conversation-text.ts';
import type { ThreadIndexCandidate } from '../index/thread-embedding-index.ts';
import { buildSearchSummaryPrompt, SUMMARY_CHARS, validateSearchSummary } from './search-summary-prompt.ts';
import { pruneSummaries, summaryFile } from './summary-files.ts';

/**
 * Part of both the record and the hash. Raising it makes the stored summaries invalid, as
 * isSummary then refuses them.
 */
const VERSION = 1;
const SUMMARY_EXCERPT_CHARS = 12_000;
const RECENT_MESSAGES = 64;
const RECENT_CHARS = 8_000;

interface ThreadSearchSummaryRecord {
  version: typeof VERSION;
  stamp: number;
  title: string;
  text: string;
  /** Of the title and the excerpts that were summed up. */
  contentHash: string;
}

export type SummarizeThread = (request: {
  projectId: string;
  threadId: string;
  prompt: string;
  signal: AbortSignal;
}) => Promise<string>;

interface SummaryServices {
  database: Pick<Database, 'queryViaWorker'>;
  text: Pick<ConversationText, 'document'>;
  folder: string;
  summarizeThread: SummarizeThread;
}

/** Short texts about whole threads, each written once for what was said and kept in a file. */
export class ThreadSearchSummaries {
  readonly #services: SummaryServices;

  constructor(services: SummaryServices) {
    this.#services = services;
  }

  /**
   * Rejects when the signal is aborted, the text cannot be read or the answer is empty; in these
   * cases the stored file stays as it was.
   */
  async get(thread: ThreadIndexCandidate, signal: AbortSignal): Promise<string> {
    signal.throwIfAborted();
    const { stamp, title } = thread;
    const path = summaryFile(this.#services.folder, thread.id);
    const stored = await readSummary(path);
    if (stored?.stamp === stamp && stored.title === title) return stored.text;
    const content = await this.#excerpts(thread, signal);
    const contentHash = createHash('sha256').update(`${VERSION}\0${title}`).update(content).digest('hex');
    // The stamp moved but the excerpts did not. Saving the new stamp lets the next call return at
    // the first test without reading the conversation.
    if (stored?.contentHash === contentHash && stored.title === title) {
      await this.#save(path, { ...stored, stamp });
      return stored.text;
    }
    const answer = await this.#services.summarizeThread({
      projectId: thread.projectId,
      threadId: thread.id,
      prompt: buildSearchSummaryPrompt(title, '', content),
      signal,
    });
    // The model may have answered in spite of a cancellation; such an answer is not saved.
    signal.throwIfAborted();
    const text = validateSearchSummary(answer);
    if (text === null) throw new Error('The search summary models returned no usable summary.');
    await this.#save(path, { version: VERSION, stamp, title, text, contentHash });
    return text;
  }

  /** Deletes the summaries of all other threads. */
  prune(threads: Iterable<{ id: string }>): Promise<void> {
    // The ids are gathered when pruneSummaries asks for them, which it does not do for a folder
    // without summaries.
    return pruneSummaries(this.#services.folder, () => Array.from(threads, ({ id }) => id));
  }

  /** Also one that was written while its thread was being deleted. */
  async remove(threadId: string): Promise<void> {
    await rm(summaryFile(this.#services.folder, threadId), { force: true });
  }

  async #save(path: string, record: ThreadSearchSummaryRecord): Promise<void> {
    // The folder is made on the first save; with recursive set, one that exists is no error.
    await mkdir(this.#services.folder, { recursive: true });
    await atomicWrite(path, JSON.stringify(record));
  }

  /** The conversation's beginning and its latest messages. */
  async #excerpts(thread: ThreadIndexCandidate, signal: AbortSignal): Promise<string> {
    const head = await this.#services.text.document(thread, signal, SUMMARY_EXCERPT_CHARS);
    signal.throwIfAborted();
    // Takes the last 6,000 characters of each of the 64 latest messages. Newest first is what
    // makes the limit keep the latest; the rows are then turned round to read in the order of the
    // conversation.
    const { ok, rows } = await this.#services.database.queryViaWorker(
      `SELECT role, substr(search_text, -${SUMMARY_EXCERPT_CHARS / 2}) AS text FROM agent_messages
       WHERE thread_id = ? AND session_id IS NULL AND visibility = 'conversation' ORDER BY created_at DESC, id DESC LIMIT ?`,
      [thread.id, RECENT_MESSAGES],
    );
    if (!ok) throw new Error('The latest conversation text could not be read for an optional summary.');
    const recent = rows
      .toReversed()
      .map(({ role, text }) => (typeof text === 'string' ? `${role === 'user' ? 'User' : 'Assistant'}: ${text}` : ''))
      .join('\n');
    // Cut from the front, so the newest text survives. Of two messages with 6,000 characters, the
    // newer stays whole and the older keeps a little under 2,000. In a short thread the same
    // messages can appear in both parts.
    return `${head}\n[Recent conversation]\n${recent.slice(-RECENT_CHARS)}`;
  }
}

/**
 * A failed read, broken JSON and a record of the wrong shape all give undefined, so a bad file
 * costs a new summary and not an error.
 */
async function readSummary(path: string): Promise<ThreadSearchSummaryRecord | undefined> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isSummary(record) ? record : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Also refuses blank texts and those above the limit that validateSearchSummary cuts to, so a
 * stored text meets the same bounds as a new one.
 */
function isSummary(record: unknown): record is ThreadSearchSummaryRecord {
  return (
    isRecord(record) &&
    record['version'] === VERSION &&
    typeof record['stamp'] === 'number' &&
    typeof record['title'] === 'string' &&
    typeof record['contentHash'] === 'string' &&
    typeof record['text'] === 'string' &&
    record['text'].trim() !== '' &&
    record['text'].length <= SUMMARY_CHARS
  );
}
