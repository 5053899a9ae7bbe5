import { escapeLike, toFtsQuery } from '../../../lib/search/query-evidence.ts';
import { buildSnippet, threadSearchMessageLimit, titleMatchScore } from '../../../lib/search/snippet.ts';
import { plainText, readableText } from '../../../lib/search/words.ts';
import type { Row, SqlValue, Statement } from '../../../lib/types/database.ts';
import {
  ASSISTANT_SPACE_ID,
  GLOBAL_BROWSER_PROJECT_ID,
  HIDDEN_CONTAINER_PROJECT_IDS,
  INBOX_PROJECT_ID,
} from '../../../lib/types/thread.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../../../lib/types/thread-search.ts';
import { rowToThread } from '../thread-row.ts';
import { unarchivedThreadSql } from './history-repo.ts';

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;
const SNIPPET_TOKENS = 64;
/** Up to so many matches are all ranked. */
const MOST_RANKED = 20_000;

export interface ThreadSearchSql {
  title: Required<Statement>;
  /** Nothing when the input has no words. */
  fts: Required<Statement> | null;
  limit: number;
}

/** For a WHERE clause, with `containedText` as its parameter. Most names need no change of their letters, which takes ten times as long. */
export const containsSql = (name: string): string =>
  String.raw`iif(${name} GLOB '*[^ -~]*', plain_text(${name}), ${name}) LIKE ? ESCAPE '\'`;

export const containedText = (text: string): string => `%${escapeLike(plainText(text))}%`;

/** The statements that find threads by title and by the words of their conversation. `useSearchMeta` takes the narrow copy of the messages. */
export function buildThreadSearchSql(
  input: string,
  options: ThreadSearchOptions = {},
  useSearchMeta = false,
  ftsQuery?: string,
  snippetTokens = SNIPPET_TOKENS,
): ThreadSearchSql {
  const text = input.trim();
  const limit = Math.max(1, Math.min(MAX_LIMIT, options.limit ?? DEFAULT_LIMIT));
  const scope = threadSearchScopeClause('t', options);
  const query = ftsQuery ?? toFtsQuery(text);
  return {
    limit,
    title: {
      sql: `SELECT t.* FROM threads AS t WHERE ${scope.sql} AND (${containsSql('t.title')} OR t.id = ?) ORDER BY t.last_activity DESC`,
      params: [...scope.params, containedText(text), text],
    },
    fts:
      query === ''
        ? null
        : messageStatement(query, options, useSearchMeta, snippetTokens, threadSearchMessageLimit(limit)),
  };
}

/**
 * A word may stand in most of the messages, so nothing but narrow rows is joined to the matches; excerpts and whole threads follow
 * for the few that are left. Every match counts for its thread. Ranking one costs several times as much, so of a great many only every
 * third, fifth and so on is ranked: never every second, since questions and answers take turns.
 */
function messageStatement(
  query: string,
  options: ThreadSearchOptions,
  useSearchMeta: boolean,
  snippetTokens: number,
  rows: number,
): Required<Statement> {
  const scope = threadSearchScopeClause('st', options);
  const messages = `agent_messages_fts CROSS JOIN ${useSearchMeta ? 'agent_message_search_meta' : 'agent_messages'} AS message ON message.rowid = agent_messages_fts.rowid`;
  const matches = "agent_messages_fts MATCH ? AND message.session_id IS NULL AND message.visibility = 'conversation'";
  return {
    sql: `WITH counts AS MATERIALIZED (
        SELECT message.thread_id, count(*) AS match_count FROM ${messages} WHERE ${matches}
        GROUP BY message.thread_id HAVING message.thread_id IN (SELECT st.id FROM threads AS st WHERE ${scope.sql})
      ),
      ranked AS MATERIALIZED (
        SELECT message.rowid AS id, message.thread_id, message.role, message.created_at, bm25(agent_messages_fts) AS fts_rank, counts.match_count
        FROM ${messages} CROSS JOIN counts ON counts.thread_id = message.thread_id
        WHERE ${matches} AND agent_messages_fts.rowid % (SELECT 1 + 2 * (sum(match_count) / ${MOST_RANKED}) FROM counts) = 0
        ORDER BY fts_rank, message.created_at DESC LIMIT ?
      )
      SELECT t.*, ranked.role AS match_role, snippet(agent_messages_fts, 0, '', '', ' … ', ?) AS snippet_text,
        ranked.created_at AS snippet_timestamp, ranked.fts_rank, ranked.match_count
      FROM agent_messages_fts
      CROSS JOIN ranked ON ranked.id = +agent_messages_fts.rowid
      CROSS JOIN threads AS t ON t.id = ranked.thread_id
      WHERE agent_messages_fts MATCH ? AND agent_messages_fts.rowid >= (SELECT min(id) FROM ranked)
      ORDER BY ranked.fts_rank, ranked.created_at DESC`,
    params: [query, ...scope.params, query, rows, snippetTokens, query],
  };
}

export function threadSearchScopeClause(alias: string, options: ThreadSearchOptions): Required<Statement> {
  const conditions = [
    options.archived ? `${alias}.archived < 2 AND NOT ${unarchivedThreadSql(alias)}` : unarchivedThreadSql(alias),
  ];
  const params: SqlValue[] = [];
  const require = (condition: string, ...values: SqlValue[]) => {
    conditions.push(condition);
    params.push(...values);
  };
  const { family, projectId, scopeBucketId, assistantId } = options;
  if (family === 'chats') require(`${alias}.project_id = ?`, INBOX_PROJECT_ID);
  else if (family === 'assistant') require(`${alias}.project_id = ?`, ASSISTANT_SPACE_ID);
  else {
    const hidden = family === 'projects' ? HIDDEN_CONTAINER_PROJECT_IDS : [GLOBAL_BROWSER_PROJECT_ID];
    require(`${alias}.project_id NOT IN (${hidden.map(() => '?').join(', ')})`, ...hidden);
    if (projectId !== undefined) require(`${alias}.project_id = ?`, projectId);
  }
  if (scopeBucketId !== undefined) require(`${alias}.scope_bucket_id = ?`, scopeBucketId);
  if (assistantId !== undefined) require(`${alias}.assistant_id = ?`, assistantId);
  return { sql: conditions.join(' AND '), params };
}

interface Found {
  hit: ThreadSearchHit;
  thread: Thread;
  titleGrade: number;
  matchCount: number;
  rank: number;
}

/** One hit for each thread: titles first, closer ones ahead; then conversations that speak of the subject most. */
export function mergeThreadSearchResults(
  titleRows: readonly Row[],
  messageRows: readonly Row[],
  input: string,
  limit: number,
): ThreadSearchHit[] {
  const found = new Map<string, Found>();
  for (const row of messageRows) {
    const id = String(row.id);
    // The best placed row of a thread comes first and supplies the excerpt.
    if (found.has(id)) continue;
    const thread = rowToThread(row);
    const hit: ThreadSearchHit = {
      kind: 'message',
      thread,
      role: row.match_role === 'assistant' ? 'assistant' : 'user',
      snippet: buildSnippet(excerptOf(row), input),
      timestamp: Number(row.snippet_timestamp ?? 0),
    };
    found.set(id, {
      hit,
      thread,
      titleGrade: 0,
      matchCount: Number(row.match_count ?? 1),
      rank: Number(row.fts_rank ?? 0),
    });
  }
  for (const row of titleRows) {
    const thread = rowToThread(row);
    const known = found.get(thread.id);
    found.set(thread.id, {
      hit: { kind: 'title', thread },
      thread,
      titleGrade: titleMatchScore(thread.title, input.trim()),
      matchCount: known?.matchCount ?? 0,
      rank: known?.rank ?? 0,
    });
  }
  return [...found.values()]
    .toSorted(compareFound)
    .slice(0, limit)
    .map(({ hit }) => hit);
}

/** The words that a row was found by, with those around them. */
export function excerptOf({ snippet_text: text }: Row): string {
  return typeof text === 'string' ? readableText(text) : '';
}

function compareFound(a: Found, b: Found): number {
  const byTitle = b.titleGrade - a.titleGrade;
  const byActivity = b.thread.lastActivity - a.thread.lastActivity;
  if (a.titleGrade > 0 || b.titleGrade > 0) return byTitle || byActivity;
  return b.matchCount - a.matchCount || byActivity || a.rank - b.rank;
}
