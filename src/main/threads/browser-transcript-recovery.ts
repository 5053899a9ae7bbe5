import { setImmediate as nextTurn } from 'node:timers/promises';
import { capPartPayload } from '../../lib/conversation/agent-part-bounds.ts';
import { appendPartDelta, mergeParts, mergeStreamedPart } from '../../lib/conversation/agent-part-merge.ts';
import { LineReader } from '../../lib/formats/line-reader.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { turnStreamPath } from './turn-stream-log.ts';
import type { RawChunkStore } from './turn-stream-log.ts';

const CHUNK_BYTES = 262_144;
const LINES_PER_TURN = 32;

/** The part of the configuration store that the recovery reads through. */
export interface RecoveryStorage extends RawChunkStore {
  rawSize(relativePath: string): Promise<number | null>;
}

export interface RecoverySink {
  read(messageId: string): Promise<AgentMessage | undefined>;
  write(message: AgentMessage): Promise<void>;
}

type RecoveredThread = Pick<Thread, 'id' | 'projectId' | 'sessionHarnessId' | 'settings'>;

/**
 * Rebuilds the assistant's messages of an interrupted browser conversation from the app's own log of it. What was stored
 * otherwise stays as it is: only messages that came from the stream are written.
 */
export async function recoverBrowserTranscript(
  storage: RecoveryStorage,
  thread: RecoveredThread,
  sink: RecoverySink,
): Promise<void> {
  const path = turnStreamPath(thread.projectId, thread.id);
  const size = await storage.rawSize(path);
  if (!size) return;
  const rebuild = new TranscriptRebuild(thread, sink);
  const reader = new LineReader();
  let offset = 0;
  let lines = 0;
  while (offset < size) {
    const chunk = await storage.readRawChunk(path, offset, Math.min(CHUNK_BYTES, size - offset));
    if (!chunk || chunk.buffer.length === 0) break;
    offset = chunk.nextByte;
    for (const line of reader.push(chunk.buffer)) {
      await rebuild.absorb(line);
      lines += 1;
      if (lines % LINES_PER_TURN === 0) await nextTurn();
    }
    await nextTurn();
  }
  await rebuild.flush();
}

/** Rebuilds one message at a time from the records that name it in a row. */
class TranscriptRebuild {
  readonly #thread: RecoveredThread;
  readonly #sink: RecoverySink;
  readonly #written = new Set<string>();
  #message: AgentMessage | undefined;
  /** The stored message did not come from the stream. */
  #skipped = false;
  readonly #parts = new Map<string, AgentPart>();

  constructor(thread: RecoveredThread, sink: RecoverySink) {
    this.#thread = thread;
    this.#sink = sink;
  }

  async absorb(line: string): Promise<void> {
    const record = parsePartRecord(line);
    const messageId = record?.['messageId'];
    const ts = record?.['ts'];
    if (!record || typeof messageId !== 'string' || messageId === '' || typeof ts !== 'number') return;
    if (messageId !== this.#message?.id) await this.#begin(messageId, ts);
    if (!this.#skipped) this.#apply(record);
  }

  async flush(): Promise<void> {
    const message = this.#message;
    if (!message || this.#skipped || this.#parts.size === 0) return;
    // A log that was compacted may know less than what is stored, so a stored part is refined and never dropped.
    await this.#sink.write({ ...message, parts: mergeParts(message.parts, [...this.#parts.values()]) });
    this.#written.add(message.id);
  }

  async #begin(messageId: string, ts: number): Promise<void> {
    await this.flush();
    const stored = await this.#sink.read(messageId);
    this.#skipped = stored !== undefined && (stored.role !== 'assistant' || stored.origin !== 'harness');
    this.#message = stored ?? this.#newMessage(messageId, ts);
    this.#parts.clear();
    // The log is the whole story of a message, so what an earlier walk stored is told anew and not added to.
    if (this.#written.has(messageId)) for (const part of this.#message.parts) this.#parts.set(part.id, part);
  }

  #newMessage(id: string, createdAt: number): AgentMessage {
    const harnessId = this.#thread.sessionHarnessId ?? this.#thread.settings?.harnessId;
    return {
      id,
      role: 'assistant',
      origin: 'harness',
      visibility: 'conversation',
      parts: [],
      createdAt,
      ...(harnessId !== undefined && { harnessId }),
    };
  }

  #apply(record: UnknownRecord): void {
    if (record['kind'] === 'part.updated') {
      const part = record['part'];
      if (!isPart(part)) return;
      const held = this.#parts.get(part.id);
      const capped = capPartPayload(part);
      this.#parts.set(part.id, held ? mergeStreamedPart(held, capped) : capped);
      return;
    }
    const { partId, field, delta } = record;
    const held = typeof partId === 'string' ? this.#parts.get(partId) : undefined;
    if (!held || typeof field !== 'string' || typeof delta !== 'string') return;
    this.#parts.set(held.id, capPartPayload(appendPartDelta(held, field, delta)));
  }
}

function parsePartRecord(line: string): UnknownRecord | undefined {
  const record = parseRecord(line);
  return record?.['kind'] === 'part.updated' || record?.['kind'] === 'part.delta' ? record : undefined;
}

/** The log holds what the app wrote; a part without an id is the one damage that would spread. */
function isPart(value: unknown): value is AgentPart {
  return isRecord(value) && typeof value['id'] === 'string';
}
