/*
 * Keeps a numbered history of each assistant's knowledge text, cut to the newest versions whenever
 * one is added. Writing happens directly in a transaction, which picks the number, stores the text
 * with a short summary and drops what is too old. Reading goes through the worker and turns rows
 * into revisions: the list carries summaries only, and the text comes with a single version.
 */
import type { AssistantKnowledgeRevision, KnowledgeRevisionCause } from '../../../lib/types/assistant.ts';
import type { SqlValue } from '../../../lib/types/database.ts';
import type { Database } from '../database.ts';

/**
 * Bounds both what is kept after a save and what the list returns.
 */
const MAX_REVISIONS = 40;
const EXCERPT_LENGTH = 160;
/**
 * Shared by the insert and the list. The insert binds its values by position, so a change of order
 * here needs the same change there.
 */
const SUMMARY_COLUMNS = 'id, assistant_id, "sequence", cause, label, characters, lines, excerpt, created_at';

interface RevisionRow {
  id: string;
  assistant_id: string;
  sequence: number;
  cause: KnowledgeRevisionCause;
  label: string | null;
  characters: number;
  lines: number;
  excerpt: string;
  created_at: number;
  /**
   * Present only when the query selects it, as the one for a single version does.
   */
  knowledge?: string;
}

/**
 * What the caller supplies; the number and the summary are worked out while saving.
 */
export interface KnowledgeRevisionInput extends Pick<
  AssistantKnowledgeRevision,
  'id' | 'assistantId' | 'cause' | 'label' | 'createdAt'
> {
  knowledge: string;
}

/** The newest versions of each assistant's knowledge. */
export class AssistantKnowledgeRevisionRepo {
  readonly #database: Pick<Database, 'run' | 'get' | 'transaction' | 'queryViaWorker'>;

  constructor(database: Pick<Database, 'run' | 'get' | 'transaction' | 'queryViaWorker'>) {
    this.#database = database;
  }

  /** Takes its number and writes in one transaction, so that no two saves share one. */
  append({ id, assistantId, knowledge, cause, label, createdAt }: KnowledgeRevisionInput): AssistantKnowledgeRevision {
    const summary = summarizeKnowledgeDocument(knowledge);
    return this.#database.transaction(() => {
      // The highest number is read inside the transaction that uses it. An assistant without
      // versions starts from 0, so its first one gets 1.
      const highest = this.#number('coalesce(max("sequence"), 0)', assistantId);
      const sequence = highest + 1;
      this.#database.run(
        `INSERT INTO assistant_knowledge_revisions (${SUMMARY_COLUMNS}, knowledge) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        assistantId,
        sequence,
        cause,
        label ?? null,
        summary.characters,
        summary.lines,
        summary.excerpt,
        createdAt,
        knowledge,
      );
      // Runs after the insert, so the new version counts among those kept. With a limit of 40, the
      // save of number 41 removes number 1 and leaves 2 to 41. The highest number always stays, so
      // the next one is 42 and none is given twice while the history lasts.
      this.#database.run(
        `DELETE FROM assistant_knowledge_revisions WHERE assistant_id = ?1 AND "sequence" NOT IN
          (SELECT "sequence" FROM assistant_knowledge_revisions WHERE assistant_id = ?1 ORDER BY "sequence" DESC LIMIT ${MAX_REVISIONS})`,
        assistantId,
      );
      return { id, assistantId, sequence, cause, ...(label !== undefined && { label }), ...summary, createdAt };
    });
  }

  /** Without their texts, the newest first. */
  async listViaWorker(assistantId: string): Promise<AssistantKnowledgeRevision[]> {
    return this.#read(
      `SELECT ${SUMMARY_COLUMNS} FROM assistant_knowledge_revisions WHERE assistant_id = ? ORDER BY "sequence" DESC LIMIT ${MAX_REVISIONS}`,
      [assistantId],
      'The instruction history could not be read',
    );
  }

  /** Null when no such version is this assistant's. */
  async getViaWorker(assistantId: string, revisionId: string): Promise<AssistantKnowledgeRevision | null> {
    const [revision] = await this.#read(
      'SELECT * FROM assistant_knowledge_revisions WHERE id = ? AND assistant_id = ?',
      [revisionId, assistantId],
      'This version of the instructions could not be read',
    );
    // The query also asks for the assistant's id, so a version of another assistant comes out as
    // null like a missing one.
    return revision ?? null;
  }

  count(assistantId: string): number {
    return this.#number('count(*)', assistantId);
  }

  /**
   * The expression becomes part of the SQL text, so it must be a fixed one from this code and
   * never input.
   */
  #number(expression: string, assistantId: string): number {
    const row = this.#database.get<{ value: number }>(
      `SELECT ${expression} AS value FROM assistant_knowledge_revisions WHERE assistant_id = ?`,
      assistantId,
    );
    return row?.value ?? 0;
  }

  async #read(sql: string, params: SqlValue[], failure: string): Promise<AssistantKnowledgeRevision[]> {
    const { ok, rows, error } = await this.#database.queryViaWorker<RevisionRow>(sql, params);
    // A failed query throws, with the original error as its cause, so it can't pass for an empty
    // history.
    if (!ok) throw new Error(failure, { cause: error });
    return rows.map(toRevision);
  }
}

/** Blank lines count for nothing, so versions that differ in spacing alone read as the same size. */
export function summarizeKnowledgeDocument(
  knowledge: string,
): Pick<AssistantKnowledgeRevision, 'characters' | 'lines' | 'excerpt'> {
  const lines = knowledge
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  const first = lines[0] ?? '';
  // Only `lines` and `excerpt` leave blank lines and outer spaces out; `characters` is the length
  // of the raw text. A line break, two spaces, 161 letters, two line breaks and "end" give 169
  // characters, 2 lines and an excerpt of 160 letters with an ellipsis. Text that is all blank
  // gives 0 lines and an empty excerpt.
  return {
    characters: knowledge.length,
    lines: lines.length,
    excerpt: first.length > EXCERPT_LENGTH ? `${first.slice(0, EXCERPT_LENGTH)}…` : first,
  };
}

function toRevision(row: RevisionRow): AssistantKnowledgeRevision {
  // A null label and an unselected text are left out as keys. Knowledge is compared with
  // undefined, so an empty text is still returned as one.
  return {
    id: row.id,
    assistantId: row.assistant_id,
    sequence: row.sequence,
    cause: row.cause,
    ...(row.label !== null && { label: row.label }),
    characters: row.characters,
    lines: row.lines,
    excerpt: row.excerpt,
    createdAt: row.created_at,
    ...(row.knowledge !== undefined && { knowledge: row.knowledge }),
  };
}
