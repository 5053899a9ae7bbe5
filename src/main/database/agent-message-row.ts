/*
 * Converts agent messages to rows of `agent_messages` and back, and derives search text, previews
 * and attachment grants from their parts. `COLUMNS` ties the directions together: the insert, its
 * parameters, the update on conflict, the content hash and the list of columns to read are all
 * built from it. A writer encodes a message, runs the write statement and then the grant
 * statements, which depend on the row being there. Readers decode row by row, and the mapping
 * functions turn a decoding error into a report instead of losing the whole list. The module keeps
 * no state between calls, and touches the file system only to resolve attached files.
 */
import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { SECRET_ANSWER_NOTE, capPartPayload } from '../../lib/conversation/agent-part-bounds.ts';
import { assistantResultText, hasResultTag } from '../../lib/conversation/assistant-result.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import { indexedText } from '../../lib/search/words.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { stripThinkingArtifacts } from '../../lib/conversation/thinking-artifacts.ts';
import {
  INLINE_ARTIFACT_ID_PREFIX,
  MESSAGE_ORIGINS,
  MESSAGE_VISIBILITIES,
  UNREAD_MARKS,
} from '../../lib/types/agent-message.ts';
import type {
  AgentMessage,
  AgentPart,
  MessageAuthor,
  MessageOrigin,
  MessageRole,
  MessageVisibility,
  UnreadMark,
  UserMessageSummary,
} from '../../lib/types/agent-message.ts';
import type { Row, SqlValue, Statement } from '../../lib/types/database.ts';
import { summarizeUserMessage } from '../../lib/conversation/user-message-summary.ts';
import { isRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';

/** The longest preview; one that is cut ends at a word when it can. */
const PREVIEW_BOUND = 160;
/**
 * A last space at or before this index is ignored, so a short word followed by a very long one
 * does not shrink the preview to that short word. With `See ` before 200 letters the last space is
 * at 3, and the cut stays at 160.
 */
const SHORTEST_PREVIEW_AT_A_WORD = 60;

/** A message in the form of its row. Absent values are null. */
export interface EncodedAgentMessage {
  id: string;
  threadId: string;
  /** Null for the thread's own conversation. */
  sessionId: string | null;
  role: MessageRole;
  /**
   * Never null: a message without an origin gets `provider`, or `subagent` when it is encoded for
   * a session.
   */
  origin: MessageOrigin;
  visibility: MessageVisibility;
  /**
   * The parts after `capPartPayload`, so they may hold less text than `searchText`.
   */
  partsJson: string;
  searchText: string;
  /** Null where it is the same. */
  indexedText: string | null;
  /**
   * SHA-256 in hexadecimal over the columns outside `UNHASHED`.
   */
  contentHash: string;
  /**
   * Null leaves the stored transport parts in place when the message is written again.
   */
  transportPartsJson: string | null;
  transportOrigin: MessageOrigin | null;
  modelId: string | null;
  providerId: string | null;
  harnessId: string | null;
  accountId: string | null;
  accountLabel: string | null;
  vantleId: string | null;
  vantleLabel: string | null;
  vantleAppearanceJson: string | null;
  thinkingLevel: string | null;
  referencesJson: string | null;
  projectReferencesJson: string | null;
  authorJson: string | null;
  createdAt: number;
  completedAt: number | null;
  cost: number | null;
  tokensJson: string | null;
  normalizedUsageJson: string | null;
  /**
   * Copied from the token counts in `tokensJson`; it is neither hashed nor read back.
   */
  tokensTotal: number | null;
  rateLimitsJson: string | null;
  creditsJson: string | null;
  contextWindow: number | null;
  contextUsed: number | null;
  contextEstimated: 0 | 1;
  generationMs: number | null;
  error: string | null;
  /**
   * The text `null` stands for a result that is null, and a null column for no result.
   */
  structuredOutputJson: string | null;
  /**
   * Takes effect when the row is inserted; a later write of the same message leaves the stored
   * mark alone.
   */
  unread: UnreadMark | null;
}

/**
 * The order is part of the contract: placeholders and parameters are matched by position, and the
 * hash joins values in this order. Moving, adding or removing a hashed column gives unchanged
 * messages a new hash. A new field of `EncodedAgentMessage` reaches the table only once it is
 * listed here, and the type checker does not ask for it.
 */
const COLUMNS: readonly (readonly [column: string, field: keyof EncodedAgentMessage])[] = [
  ['id', 'id'],
  ['thread_id', 'threadId'],
  ['session_id', 'sessionId'],
  ['role', 'role'],
  ['origin', 'origin'],
  ['visibility', 'visibility'],
  ['parts', 'partsJson'],
  ['search_text', 'searchText'],
  ['indexed_text', 'indexedText'],
  ['content_hash', 'contentHash'],
  ['transport_parts', 'transportPartsJson'],
  ['transport_origin', 'transportOrigin'],
  ['model_id', 'modelId'],
  ['provider_id', 'providerId'],
  ['harness_id', 'harnessId'],
  ['account_id', 'accountId'],
  ['account_label', 'accountLabel'],
  ['vantle_id', 'vantleId'],
  ['vantle_label', 'vantleLabel'],
  ['vantle_appearance_json', 'vantleAppearanceJson'],
  ['thinking_level', 'thinkingLevel'],
  ['references_json', 'referencesJson'],
  ['project_references_json', 'projectReferencesJson'],
  ['author', 'authorJson'],
  ['created_at', 'createdAt'],
  ['completed_at', 'completedAt'],
  ['cost', 'cost'],
  ['tokens_json', 'tokensJson'],
  ['normalized_usage_json', 'normalizedUsageJson'],
  ['tokens_total', 'tokensTotal'],
  ['rate_limits_json', 'rateLimitsJson'],
  ['usage_credits_json', 'creditsJson'],
  ['context_window', 'contextWindow'],
  ['context_used', 'contextUsed'],
  ['context_estimated', 'contextEstimated'],
  ['generation_ms', 'generationMs'],
  ['error', 'error'],
  ['structured_output', 'structuredOutputJson'],
  ['unread', 'unread'],
];
/**
 * What the conflict clause of the write compares or matches on; an update never sets these.
 */
const IDENTITY: ReadonlySet<string> = new Set(['id', 'thread_id', 'session_id']);
/** Whoever writes a message again may have read it before its agent did, so only `setUnread` changes the mark. */
const WRITTEN_ONCE: ReadonlySet<string> = new Set([...IDENTITY, 'unread']);
/** Most readers do without what the agent was sent, and may write the message again. */
const KEPT: ReadonlySet<string> = new Set(['transport_parts', 'transport_origin']);
/** Hashed in column order; the rest is the row's identity, changes apart from it or follows from another column. */
const UNHASHED: ReadonlySet<string> = new Set([...WRITTEN_ONCE, 'indexed_text', 'content_hash', 'tokens_total']);

/**
 * A column that `rowToMessage` starts to read has to leave this set. Otherwise queries built on
 * `MESSAGE_COLUMNS_SQL` would not fetch it, and it would silently read as absent.
 */
const NOT_READ: ReadonlySet<string> = new Set([
  'thread_id',
  'session_id',
  'search_text',
  'indexed_text',
  'content_hash',
  'tokens_total',
]);
/** Every column that `rowToMessage` reads. */
export const MESSAGE_COLUMNS_SQL = COLUMNS.map(([column]) => column)
  .filter((column) => !NOT_READ.has(column))
  .join(', ');

// An id belongs to one thread and session for life, so a write never takes over another's row.
const WRITE_SQL = `INSERT INTO agent_messages (${COLUMNS.map(([column]) => column).join(', ')})
VALUES (${COLUMNS.map(() => '?').join(', ')})
ON CONFLICT(id) DO UPDATE SET ${COLUMNS.filter(([column]) => !WRITTEN_ONCE.has(column))
  .map(
    ([column]) => `${column} = ${KEPT.has(column) ? `coalesce(excluded.${column}, ${column})` : `excluded.${column}`}`,
  )
  .join(', ')}
WHERE agent_messages.thread_id = excluded.thread_id AND agent_messages.session_id IS excluded.session_id`;

/** Every writer encodes here, so the same message always gives the same row and hash. */
export function encodeAgentMessage(message: AgentMessage, threadId: string, sessionId?: string): EncodedAgentMessage {
  // Taken from the parts before they are capped, so words beyond the stored text can still be
  // found. Since these parts still hold secret answers, `searchChunks` has to replace those
  // itself.
  const searchText = partsToSearchText(message.parts);
  const indexed = indexedText(searchText);
  const row = {
    id: message.id,
    threadId,
    sessionId: sessionId ?? null,
    role: message.role,
    origin: message.origin ?? (sessionId === undefined ? 'provider' : 'subagent'),
    visibility: message.visibility ?? (sessionId === undefined ? 'conversation' : 'subagent_trace'),
    partsJson: JSON.stringify(message.parts.map(capPartPayload)),
    searchText,
    indexedText: indexed === searchText ? null : indexed,
    contentHash: '',
    transportPartsJson: toJson(message.transportParts?.map(capPartPayload)),
    transportOrigin: message.transportOrigin ?? null,
    modelId: message.modelId ?? null,
    providerId: message.providerId ?? null,
    harnessId: message.harnessId ?? null,
    accountId: message.accountId ?? null,
    accountLabel: message.accountLabel ?? null,
    vantleId: message.vantleId ?? null,
    vantleLabel: message.vantleLabel ?? null,
    vantleAppearanceJson: toJson(message.vantleAppearance),
    thinkingLevel: message.thinkingLevel ?? null,
    referencesJson: toJson(message.references),
    projectReferencesJson: toJson(message.projectReferences),
    authorJson: toJson(message.author),
    createdAt: message.createdAt,
    completedAt: message.completedAt ?? null,
    cost: message.cost ?? null,
    tokensJson: toJson(message.tokens),
    normalizedUsageJson: toJson(message.normalizedUsage),
    tokensTotal: message.tokens?.total ?? null,
    rateLimitsJson: toJson(message.rateLimits),
    creditsJson: toJson(message.credits),
    contextWindow: message.contextWindow ?? null,
    contextUsed: message.contextUsed ?? null,
    contextEstimated: message.contextEstimated ? 1 : 0,
    generationMs: message.generationMs ?? null,
    error: message.error ?? null,
    // Null is a result as well.
    structuredOutputJson: message.structuredOutput === undefined ? null : JSON.stringify(message.structuredOutput),
    unread: message.unread ?? null,
  } satisfies EncodedAgentMessage;
  // The hash comes last because it reads the finished row. The empty `contentHash` in that row has
  // no effect, since the column is not hashed.
  return { ...row, contentHash: hashPersistedRow(row) };
}

/** Tells whether a stored row already holds a message, without comparing the row. */
export function hashPersistedRow(row: EncodedAgentMessage): string {
  // Null and the empty text hash alike, but 0 stays `0`, so a cost of zero differs from an unknown
  // one.
  const values = COLUMNS.filter(([column]) => !UNHASHED.has(column)).map(([, field]) => row[field] ?? '');
  // The separator keeps neighbouring values apart: `ab`, `c` and `a`, `bc` would otherwise be the
  // same input.
  return createHash('sha256').update(values.join('\0')).digest('hex');
}

/**
 * Running it inserts the row, updates it, or changes nothing without an error when the id belongs
 * to another thread or session.
 */
export function encodeWriteStatement(encoded: EncodedAgentMessage): Statement {
  return { sql: WRITE_SQL, params: COLUMNS.map(([, field]): SqlValue => encoded[field]) };
}

/** Throws when a JSON column is damaged; only a damaged author reads as none. */
export function rowToMessage(row: Row, includeTransport = false): AgentMessage {
  const id = text(row, 'id') ?? '';
  // Anything other than `assistant` reads as a user message, an unknown or missing role included.
  const role: MessageRole = row['role'] === 'assistant' ? 'assistant' : 'user';
  // An unknown word and the default `conversation` both end up absent, so callers treat a missing
  // visibility as ordinary conversation.
  const visibility = oneOf(MESSAGE_VISIBILITIES, row['visibility']);
  const author = text(row, 'author');
  return withoutAbsent<AgentMessage>({
    id,
    role,
    origin: oneOf(MESSAGE_ORIGINS, row['origin']),
    visibility: visibility === 'conversation' ? undefined : visibility,
    parts: decodeParts(text(row, 'parts') ?? '[]', role),
    ...(includeTransport && {
      transportParts: json(row, 'transport_parts'),
      transportOrigin: oneOf(MESSAGE_ORIGINS, row['transport_origin']),
    }),
    inlineArtifact: id.startsWith(INLINE_ARTIFACT_ID_PREFIX) || undefined,
    modelId: text(row, 'model_id'),
    providerId: text(row, 'provider_id'),
    harnessId: text(row, 'harness_id'),
    accountId: text(row, 'account_id'),
    accountLabel: text(row, 'account_label'),
    vantleId: text(row, 'vantle_id'),
    vantleLabel: text(row, 'vantle_label'),
    vantleAppearance: json(row, 'vantle_appearance_json'),
    thinkingLevel: text(row, 'thinking_level') || undefined,
    references: json(row, 'references_json'),
    projectReferences: json(row, 'project_references_json'),
    author: author ? parseMessageAuthor(author) : undefined,
    createdAt: number(row, 'created_at') ?? 0,
    completedAt: number(row, 'completed_at'),
    cost: number(row, 'cost'),
    tokens: json(row, 'tokens_json'),
    normalizedUsage: json(row, 'normalized_usage_json'),
    rateLimits: json(row, 'rate_limits_json'),
    credits: json(row, 'usage_credits_json'),
    contextWindow: number(row, 'context_window'),
    contextUsed: number(row, 'context_used'),
    contextEstimated: row['context_estimated'] === 1 || undefined,
    generationMs: number(row, 'generation_ms'),
    error: text(row, 'error'),
    structuredOutput: json(row, 'structured_output'),
    unread: oneOf(UNREAD_MARKS, row['unread']),
  });
}

/** Told of a row that cannot be read and was left out. */
export type DamagedRowReport = (messageId: string, error: unknown) => void;

/** A damaged row is left out, so that it never locks the rest of its thread. */
export function mapMessageRows(
  rows: readonly Row[],
  includeTransport: boolean,
  report: DamagedRowReport,
): AgentMessage[] {
  return mapReadable(rows, (row) => rowToMessage(row, includeTransport), report);
}

/** For rows of `id`, `parts`, `transport_origin` and `created_at` of user messages. */
export function mapUserMessageRows(rows: readonly Row[], report: DamagedRowReport): UserMessageSummary[] {
  // Parts are parsed strictly here, so that damage throws and reaches `report`. They are
  // summarized as stored, without the capping that `rowToMessage` applies.
  return mapReadable(
    rows,
    (row) => ({
      id: text(row, 'id') ?? '',
      ...summarizeUserMessage(parseStored<AgentPart[]>(text(row, 'parts') ?? '[]')),
      ...(row['transport_origin'] === 'orchestrator' && { isComposed: true }),
      createdAt: number(row, 'created_at') ?? 0,
    }),
    report,
  );
}

/**
 * Lenient, unlike the other JSON columns: damaged text gives no author instead of making the
 * message unreadable. Optional fields are checked one by one, so a numeric colour is dropped and
 * the rest kept, and unknown keys are not passed on.
 */
export function parseMessageAuthor(stored: string): MessageAuthor | undefined {
  const author = parseJson(stored);
  if (!isRecord(author)) return undefined;
  const { assistantId, name, icon, iconType, customSvg, color, projectId, threadId } = author;
  if (!isText(assistantId) || !isText(name) || !assistantId || !name) return undefined;
  return {
    assistantId,
    name,
    ...(isText(icon) && { icon }),
    ...(isText(iconType) && { iconType }),
    ...(isText(customSvg) && { customSvg }),
    ...(isText(color) && { color }),
    ...(isText(projectId) && { projectId }),
    ...(isText(threadId) && { threadId }),
  };
}

/** What full-text search finds a message by. */
export function partsToSearchText(parts: readonly AgentPart[]): string {
  // Parts without text contribute no chunk at all, so they leave no blank lines between the
  // others.
  return parts.flatMap(searchChunks).join('\n');
}

function searchChunks(part: AgentPart): string[] {
  switch (part.type) {
    case 'text':
    case 'reasoning':
      return part.text ? [part.text] : [];
    case 'question': {
      const { prompt, answer, secretRequest } = part.question;
      // An answer of blanks trims to the empty text and counts as not given. A secret one is
      // replaced by the note, so only the fact that it was answered becomes searchable.
      const given = answer?.trim() && (secretRequest ? SECRET_ANSWER_NOTE : answer.trim());
      return [given ? `Question: ${prompt}\nAnswer: ${given}` : `Question: ${prompt}`];
    }
    case 'user-presentation': {
      const { action, body } = part.presentation;
      return [body ? `${action}\n${body}` : action];
    }
    case 'subagent': {
      const { description, prompt, output } = part.activity;
      // Drops missing and empty chunks alike: a description and an output without a prompt give
      // two lines.
      return [description, prompt, output].flatMap((chunk) => chunk || []);
    }
    // Other types, such as attached files, cannot be found by search text.
    default:
      return [];
  }
}

/** One line of a stored message, or the empty text when it has none to show. */
export function previewText(partsJson: string, role: string): string {
  // Damaged JSON gives an empty preview here, where `rowToMessage` would throw.
  const parts = parseJson(partsJson);
  if (!Array.isArray(parts)) return '';
  // White space is collapsed before measuring, so line breaks and indentation do not use up the
  // bound.
  const line = rawPreview(parts, role).replace(/\s+/g, ' ').trim();
  if (line.length <= PREVIEW_BOUND) return line;
  const cut = cutText(line, PREVIEW_BOUND);
  const lastSpace = cut.lastIndexOf(' ');
  // The ellipsis comes on top of the bound, so a preview has at most 161 characters. For `word `
  // repeated 40 times the cut ends in the space at index 159, and slicing there leaves 32 whole
  // words.
  return `${(lastSpace > SHORTEST_PREVIEW_AT_A_WORD ? cut.slice(0, lastSpace) : cut).trimEnd()}…`;
}

function rawPreview(parts: AgentPart[], role: string): string {
  if (role === 'user') return summarizeUserMessage(parts).content;
  // Reasoning and tool parts are passed over. The texts are joined before the tag is looked for,
  // so a result that spans several text parts is still found.
  const said = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(' ');
  // With a result tag only the result is shown: `note <assistant_result>Short.</assistant_result>`
  // becomes `Short.`.
  return hasResultTag(said) ? assistantResultText(said, true) : said;
}

/** The real paths of the local files a stored message attached; a file that is gone has none. */
export function canonicalPaths(partsJson: string): string[] {
  const parts = parseJson(partsJson);
  if (!Array.isArray(parts)) return [];
  const paths = parts.flatMap((part: unknown) => {
    if (!isRecord(part) || part['type'] !== 'file' || !isText(part['url']) || !part['url'].startsWith('file:'))
      return [];
    // Resolving throws for a missing file and for a URL that is no valid local path; either one
    // costs only that file, not the others.
    try {
      return [realpathSync.native(fileURLToPath(part['url']))];
    } catch {
      return [];
    }
  });
  // A file attached both directly and through a link resolves to the same path twice and is kept
  // once.
  return [...new Set(paths)];
}

/**
 * Replace the grants of a message by those of its attached files. Only what the user attached in the thread's own
 * conversation is granted, and only once the message stands in that conversation.
 */
export function attachmentGrantStatements(encoded: EncodedAgentMessage): Statement[] {
  // The paths are resolved while the statements are built, not when they run, so a file that
  // disappears in between still gets its grant.
  const { id, threadId, createdAt } = encoded;
  // Bound to the thread as well as the message, so encoding an id that another thread owns cannot
  // delete that thread's grants.
  const forget: Statement = {
    sql: 'DELETE FROM attachment_grants WHERE message_id = ? AND thread_id = ?',
    params: [id, threadId],
  };
  // Assistant messages and everything inside a session only clear old grants, which also covers a
  // message whose role has changed.
  if (encoded.role !== 'user' || encoded.sessionId !== null) return [forget];
  // Run these after the write statement. The insert selects from the stored message, so it adds
  // nothing when the row is missing or the write was refused because another thread or session
  // owns the id.
  return [
    forget,
    ...canonicalPaths(encoded.partsJson).map((path): Statement => ({
      sql: `INSERT OR IGNORE INTO attachment_grants (message_id, thread_id, canonical_path, created_at)
SELECT id, thread_id, ?, ? FROM agent_messages WHERE id = ? AND thread_id = ? AND session_id IS NULL`,
      params: [path, createdAt, id, threadId],
    })),
  ];
}

function decodeParts(stored: string, role: MessageRole): AgentPart[] {
  // Caps on reading too, so a row that holds longer payloads still yields bounded parts. Valid
  // JSON that is not an array throws at `map` and counts as damage.
  const parts = parseStored<AgentPart[]>(stored).map(capPartPayload);
  if (role !== 'assistant') return parts;
  // Only an assistant's text is stripped; a user who typed such tags gets them back unchanged.
  return parts.map((part) => (part.type === 'text' ? { ...part, text: stripThinkingArtifacts(part.text) } : part));
}

/**
 * Keeps the order of the rows that can be decoded. An id that is not text is reported as the empty
 * text, and an error thrown by `report` itself ends the whole mapping.
 */
function mapReadable<T>(rows: readonly Row[], decode: (row: Row) => T, report: DamagedRowReport): T[] {
  return rows.flatMap((row) => {
    try {
      return [decode(row)];
    } catch (error) {
      report(text(row, 'id') ?? '', error);
      return [];
    }
  });
}

/**
 * Only undefined becomes null: an empty list is stored as `[]` and comes back as an empty list.
 */
function toJson(value: object | undefined): string | null {
  return value === undefined ? null : JSON.stringify(value);
}

/** For what this module wrote itself; the caller names the type it wrote. */
function parseStored<T>(stored: string): T {
  // Throws on malformed JSON and does not check the shape, so the type is a promise made by the
  // caller.
  return JSON.parse(stored);
}

/**
 * A null column is undefined, while the stored text `null` is parsed to null; that is how a null
 * `structuredOutput` survives.
 */
function json<T>(row: Row, column: string): T | undefined {
  const stored = text(row, column);
  return stored ? parseStored<T>(stored) : undefined;
}

/**
 * A word outside the list reads as absent, so an unexpected value in the table never enters the
 * typed message.
 */
function oneOf<T extends string>(words: readonly T[], value: SqlValue | undefined): T | undefined {
  return words.find((word) => word === value);
}

/**
 * Null, a column the query did not select and a value of another type all come out as undefined,
 * so narrower queries can use the same decoders.
 */
function text(row: Row, column: string): string | undefined {
  const value = row[column];
  return isText(value) ? value : undefined;
}

/**
 * Zero is returned as it is, so callers have to use `??` and not `||` for their defaults.
 */
function number(row: Row, column: string): number | undefined {
  const value = row[column];
  return typeof value === 'number' ? value : undefined;
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
