import { textOfParts } from '../../lib/conversation/text-of-parts.ts';
import type {
  AgentMessage,
  AgentPart,
  ProviderDeltaOutcome,
  ProviderSyncCursor,
} from '../../lib/types/agent-message.ts';
import type { Row, StatementExecutor } from '../../lib/types/database.ts';
import { timeInThread } from './thread-time.ts';
import { attachmentGrantStatements, encodeAgentMessage, encodeWriteStatement } from './agent-message-row.ts';

/** A harness may note a prompt this much later than the app stored it: preparing the turn takes time. */
const SAME_PROMPT_WINDOW_MS = 600_000;

interface StoredMessage {
  thread_id: string;
  session_id: string | null;
  content_hash: string | null;
  created_at: number;
}

/**
 * Writes the messages of a thread that are new or changed, in one transaction. It deletes nothing: a transcript that
 * arrives late must not remove what a newer turn has stored meanwhile.
 */
export function runProviderDeltaSync(
  executor: StatementExecutor,
  threadId: string,
  sessionId: string,
  messages: readonly AgentMessage[],
): ProviderDeltaOutcome {
  return executor.transaction(() => {
    const outcome = { applied: 0, skipped: 0, collisions: 0, duplicatedPrompts: 0 };
    const prompts = new StoredPrompts(executor, threadId, messages);
    let added = 0;
    for (const message of messages) {
      const encoded = encodeAgentMessage(message, threadId);
      const stored = executor.get<StoredMessage>(
        'SELECT thread_id, session_id, content_hash, created_at FROM agent_messages WHERE id = ?',
        message.id,
      );
      if (stored && (stored.thread_id !== threadId || stored.session_id !== null)) {
        outcome.collisions += 1;
      } else if (stored?.content_hash === encoded.contentHash) {
        outcome.skipped += 1;
      } else if (!stored && isMirroredPrompt(message) && prompts.takeEqual(message)) {
        outcome.duplicatedPrompts += 1;
      } else {
        const placed = { ...encoded, createdAt: placeOf(executor, threadId, message, stored) };
        for (const { sql, params = [] } of [encodeWriteStatement(placed), ...attachmentGrantStatements(placed)]) {
          executor.run(sql, ...params);
        }
        outcome.applied += 1;
        if (!stored) added += 1;
      }
    }
    const noop = outcome.applied === 0;
    const before = readProviderCursor(executor, threadId, sessionId);
    const last = messages.at(-1);
    const cursor =
      noop || !last
        ? before
        : saveProviderCursor(executor, threadId, sessionId, (before?.messageCount ?? 0) + added, last.id);
    return { ...outcome, total: messages.length, ...(cursor && { cursor }), noop };
  });
}

/**
 * Agents date their messages by a clock that may have been set back. A new one stands behind what is there already, and none is
 * carried over a prompt by a later version of it.
 */
function placeOf(
  executor: StatementExecutor,
  threadId: string,
  { createdAt }: AgentMessage,
  stored: StoredMessage | undefined,
): number {
  if (!stored) {
    const time = timeInThread(executor, threadId);
    return time > Date.now() + 1 ? Math.max(createdAt, time) : createdAt;
  }
  const passes =
    createdAt < stored.created_at &&
    executor.get(
      `SELECT 1 FROM agent_messages WHERE thread_id = ? AND session_id IS NULL AND created_at > ? AND created_at < ?
        AND role = 'user' AND visibility = 'conversation' LIMIT 1`,
      threadId,
      createdAt,
      stored.created_at,
    );
  return passes ? stored.created_at : createdAt;
}

export function readProviderCursor(
  executor: Pick<StatementExecutor, 'get'>,
  threadId: string,
  sessionId: string,
): ProviderSyncCursor | undefined {
  return executor.get<{ [Key in keyof ProviderSyncCursor]: ProviderSyncCursor[Key] }>(
    `SELECT session_id AS sessionId, message_count AS messageCount, last_message_id AS lastMessageId, synced_at AS syncedAt
FROM provider_sync_cursors WHERE thread_id = ? AND session_id = ?`,
    threadId,
    sessionId,
  );
}

export function saveProviderCursor(
  executor: Pick<StatementExecutor, 'run'>,
  threadId: string,
  sessionId: string,
  messageCount: number,
  lastMessageId: string,
): ProviderSyncCursor {
  const syncedAt = Date.now();
  executor.run(
    `INSERT INTO provider_sync_cursors (thread_id, session_id, message_count, last_message_id, synced_at)
VALUES (?, ?, ?, ?, ?)
ON CONFLICT(thread_id, session_id) DO UPDATE SET message_count = excluded.message_count,
  last_message_id = excluded.last_message_id, synced_at = excluded.synced_at`,
    threadId,
    sessionId,
    messageCount,
    lastMessageId,
    syncedAt,
  );
  return { sessionId, messageCount, lastMessageId, syncedAt };
}

/** The app stores a prompt before the harness sees it; some harnesses then list it under an id of their own. */
class StoredPrompts {
  readonly #executor: StatementExecutor;
  readonly #threadId: string;
  readonly #taken: Set<string>;
  /** Where the clock was set back, the newest are dated ahead of it. */
  readonly #newest: number;

  constructor(executor: StatementExecutor, threadId: string, incoming: readonly AgentMessage[]) {
    this.#executor = executor;
    this.#threadId = threadId;
    // A prompt that the harness lists by the app's own id answers for itself.
    this.#taken = new Set(incoming.map(({ id }) => id));
    this.#newest = timeInThread(executor, threadId);
  }

  /** Each stored prompt accounts for one message of the harness. */
  takeEqual(message: AgentMessage): boolean {
    const text = promptText(message.parts);
    if (text === '') return false;
    const near = this.#executor.all<Row & { id: string; parts: string; transport_parts: string | null }>(
      `SELECT id, parts, transport_parts FROM agent_messages
WHERE thread_id = ? AND session_id IS NULL AND created_at BETWEEN ? AND ? AND role = 'user' AND origin <> 'provider'
ORDER BY created_at, id`,
      this.#threadId,
      message.createdAt - SAME_PROMPT_WINDOW_MS,
      Math.max(message.createdAt + SAME_PROMPT_WINDOW_MS, this.#newest > Date.now() + 1 ? this.#newest : 0),
    );
    const equal = near.find(
      ({ id, parts, transport_parts: sent }) =>
        !this.#taken.has(id) && (storedText(parts) === text || (sent !== null && storedText(sent) === text)),
    );
    if (equal) this.#taken.add(equal.id);
    return equal !== undefined;
  }
}

function isMirroredPrompt({ role, origin = 'provider' }: AgentMessage): boolean {
  return role === 'user' && origin === 'provider';
}

function storedText(partsJson: string): string {
  try {
    const parts: AgentPart[] = JSON.parse(partsJson);
    return promptText(parts);
  } catch {
    return '';
  }
}

function promptText(parts: readonly AgentPart[]): string {
  return textOfParts(parts).trim();
}
