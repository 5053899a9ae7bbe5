import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import { estimateTextTokens } from '../../../../lib/conversation/prompt-budget.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { CliSessionRecord } from '../../cli-session.ts';
import { latestPiTurnIndex, unfinishedParts } from '../pi-messages.ts';
import type { PiUnitHost } from '../pi-units.ts';
import {
  activeBranch,
  entriesToMessages,
  messageOf,
  parseEntries,
  parseNativePiTranscriptText,
  prefillTranscriptEntries,
  reconcileNativeCompactions,
  SEEDED_API,
  type TranscriptEntry,
  withLostResults,
} from './transcript-entries.ts';
import {
  findNativePiTranscriptName,
  localPiNativeTranscriptSource,
  type PiNativeTranscriptSource,
} from './transcript-source.ts';
import { trimPiTranscript } from './transcript-trim.ts';

/** Pi writes a worker's transcript with its first message. */
const FLUSH_WAIT_MS = 10_000;
const FLUSH_POLL_MS = 150;

interface NativeSession {
  id: string;
  /** What Pi calls it. */
  nativeSessionId?: string | undefined;
}

/** Pi goes on with no other. */
const isReadable = ([first]: readonly TranscriptEntry[]) => first?.['type'] === 'session';

/** Binds the app's sessions to Pi's transcripts, which are the authority on what a session holds. */
export class PiNativeSessions {
  /** Sessions that began anew because Pi could not read their transcript, and have yet to be told of it. */
  readonly forgotten = new Set<string>();
  readonly #host: PiUnitHost;
  readonly #local: PiNativeTranscriptSource;

  constructor(host: PiUnitHost) {
    this.#host = host;
    this.#local = localPiNativeTranscriptSource(host.agentDirectory);
  }

  /** Asks the disk even for a live session: one that was only warmed holds nothing. */
  async holdsNativeHistory(projectPath: string, session: CliSessionRecord): Promise<boolean> {
    // A live session has read the one that it goes on with.
    if (this.#host.units.rpcSessions.client(session.id))
      return (await this.#nameOf(projectPath, session)) !== undefined;
    const transcript = await this.#read(projectPath, session);
    return transcript !== undefined && isReadable(await parseEntries(transcript.text));
  }

  /** What a new client goes on with. One that Pi cannot read is left alone, and the session begins anew. */
  async transcriptToResume(projectPath: string, session: CliSessionRecord): Promise<string | undefined> {
    const transcript = await this.#recoverLostAnswers(projectPath, session);
    if (transcript && !transcript.isReadable) this.forgotten.add(session.id);
    return transcript?.isReadable ? this.#sourceOf(session).resolve(projectPath, transcript.name) : undefined;
  }

  /** Saved at once: after a crash the transcript must be found again. */
  async bind(session: CliSessionRecord, nativeSessionId: string | undefined): Promise<void> {
    if (!nativeSessionId || nativeSessionId === session.nativeSessionId) return;
    session.nativeSessionId = nativeSessionId;
    await this.#host.persistSession(session);
  }

  /**
   * Replaces the session's transcript by one with the words of these messages, which models trust more than a recap. False
   * when they would fill too much of the model's window: a recap keeps to a budget.
   */
  async prefillNativeSession(
    projectPath: string,
    session: CliSessionRecord,
    messages: readonly AgentMessage[],
  ): Promise<boolean> {
    const nativeSessionId = randomUUID();
    const lines = prefillTranscriptEntries(projectPath, nativeSessionId, messages);
    const text = `${lines.join('\n')}\n`;
    const window = session.messages.findLast(({ contextWindow }) => contextWindow)?.contextWindow ?? 0;
    if (lines.length === 0 || estimateTextTokens(text) > window / 2) return false;
    const former = await this.#nameOf(projectPath, session);
    await this.#write(projectPath, { ...session, nativeSessionId }, text);
    await this.bind(session, nativeSessionId);
    if (former !== undefined) await this.#sourceOf(session).remove(projectPath, former);
    const facts = { sessionId: session.id, nativeSessionId, lines: lines.length };
    this.#host.log.info('Seeded a native Pi transcript from the edited mirror', facts);
    return true;
  }

  /**
   * A transcript of its own without the removed messages; nothing when there can be none. A summary that has taken one in goes,
   * too, so that the others are read again. Answers the name of its session.
   */
  async copyTranscript(
    projectPath: string,
    session: CliSessionRecord,
    removed: ReadonlySet<string>,
  ): Promise<string | undefined> {
    const transcript = await this.#read(projectPath, session);
    const entries = await parseEntries(transcript?.text ?? '');
    if (!isReadable(entries)) return undefined;
    const branch = activeBranch(entries);
    const kept =
      (await branchWithout(branch, session.messages, removed)) ??
      (await branchWithout(
        branch.filter(({ type }) => type !== 'compaction'),
        session.messages.filter(({ origin }) => origin !== 'compaction'),
        removed,
      ));
    if (!kept) return undefined;
    const nativeSessionId = randomUUID();
    const lines = [{ ...entries[0], id: nativeSessionId }, ...kept].map((entry) => JSON.stringify(entry));
    await this.#write(projectPath, { ...session, nativeSessionId }, `${lines.join('\n')}\n`);
    return nativeSessionId;
  }

  /** The session goes on in such a transcript, and its former one is gone. */
  async replaceTranscript(
    projectPath: string,
    session: CliSessionRecord,
    removed: ReadonlySet<string>,
  ): Promise<boolean> {
    const former = session.nativeSessionId;
    const nativeSessionId = await this.copyTranscript(projectPath, session, removed);
    if (!nativeSessionId) return false;
    await this.bind(session, nativeSessionId);
    await this.deleteNativeTranscripts(projectPath, session, [former]);
    return true;
  }

  #write(projectPath: string, session: NativeSession, text: string): Promise<void> {
    const stamp = new Date().toISOString().replace(/[:.]/g, '-');
    return this.#sourceOf(session).write(projectPath, `${stamp}_${session.nativeSessionId}.jsonl`, text);
  }

  /** Answers the transcript's path and how many records it got; nothing when it could not be done. */
  async trimTranscript(
    projectPath: string,
    session: CliSessionRecord,
    removed: ReadonlySet<string>,
  ): Promise<{ path: string; edited: number } | undefined> {
    const transcript = await this.#read(projectPath, session);
    if (!transcript) return undefined;
    const { name, text } = transcript;
    const { edits, missing } = trimPiTranscript(await parseEntries(text), session.messages, removed);
    if (missing > 0) {
      this.#host.log.dev('Pi native history trim could not find every removed turn:', {
        sessionId: session.id,
        missing,
      });
      return undefined;
    }
    const lines = edits.map((edit) => `${edit}\n`).join('');
    await this.#sourceOf(session).append(projectPath, name, text.endsWith('\n') ? lines : `\n${lines}`);
    return { path: this.#sourceOf(session).resolve(projectPath, name), edited: edits.length };
  }

  /** What the user deleted must not be read again. */
  async deleteNativeTranscripts(
    projectPath: string,
    { id }: Pick<CliSessionRecord, 'id'>,
    nativeSessionIds: readonly (string | undefined)[],
  ): Promise<void> {
    try {
      for (const nativeSessionId of nativeSessionIds) {
        const session = { id, nativeSessionId };
        const name = await this.#nameOf(projectPath, session);
        if (name === undefined) continue;
        await this.#sourceOf(session).remove(projectPath, name);
        this.#host.log.info('Removed the discarded native Pi transcript', { nativeSessionId });
      }
    } catch (error) {
      this.#host.log.dev('Native Pi transcript removal skipped:', error);
    }
  }

  /** Of a session without a process. The app's own record is kept where there is one, for its ids are the thread's. */
  async loadMessages(projectPath: string, session: CliSessionRecord): Promise<AgentMessage[]> {
    if (session.nativeSessionId === undefined) return session.messages;
    const recovering = this.#recoverLostAnswers(projectPath, session);
    // Another machine may be out of reach.
    if (this.#host.elsewhere) await succeeds(recovering);
    else if (!(await recovering)) return [];
    return session.messages;
  }

  async loadSubagentMessages(projectPath: string, childId: string, waitForFlush: boolean): Promise<AgentMessage[]> {
    for (const deadline = Date.now() + FLUSH_WAIT_MS; ; await sleep(FLUSH_POLL_MS)) {
      const text = (await this.#read(projectPath, { id: childId, nativeSessionId: childId }))?.text ?? '';
      const messages = await parseNativePiTranscriptText(text, childId);
      if (messages.length > 0 || !waitForFlush || Date.now() >= deadline) return messages;
    }
  }

  /** Pi may compact while nobody listens, or die before it has told. */
  async reconcileCompactions(projectPath: string, session: CliSessionRecord): Promise<void> {
    const text = (await this.#read(projectPath, session))?.text;
    if (!text?.includes('"type":"compaction"')) return;
    const found = reconcileNativeCompactions(session.messages, await parseEntries(text), session.id);
    if (found.length === 0) return;
    this.#host.mergeMessages(session, found);
    this.#host.log.dev(`Pi compaction reconciliation: ${found.length} recovered`);
  }

  /** The record is saved when a turn ends, so a crash of the app leaves its answers in the transcript alone. Answers that. */
  async #recoverLostAnswers(projectPath: string, session: CliSessionRecord) {
    const transcript = await this.#read(projectPath, session);
    if (!transcript) return undefined;
    const entries = await parseEntries(transcript.text);
    const found = { name: transcript.name, isReadable: isReadable(entries) };
    const branch = activeBranch(entries);
    this.#host.mergeMessages(session, withLostResults(session.messages, branch));
    const since = session.messages.at(-1)?.createdAt ?? session.createdAt;
    const first = branch.findIndex((entry) => {
      const { role, timestamp, api } = messageOf(entry);
      return role === 'assistant' && api !== SEEDED_API && typeof timestamp === 'number' && timestamp > since;
    });
    if (first < 0) return found;
    const latest = Math.max(session.numbersTaken ?? 0, latestPiTurnIndex(session.messages, session.id));
    const lost = entriesToMessages(branch.slice(first), session.id, latest)
      .filter(({ role, parts, origin }) => role === 'assistant' && parts.length > 0 && origin !== 'compaction')
      .map((message) => {
        const ended = new Map(unfinishedParts(message).map((part) => [part.id, part]));
        return { ...message, parts: message.parts.map((part) => ended.get(part.id) ?? part) };
      });
    const last = lost.at(-1);
    // What was cut off together with its process has neither failed nor ended.
    if (last && branch.map(messageOf).findLast(({ role }) => role === 'assistant')?.['stopReason'] === 'aborted') {
      delete last.error;
      delete last.completedAt;
    }
    this.#host.mergeMessages(session, lost);
    return found;
  }

  #sourceOf({ id }: NativeSession): PiNativeTranscriptSource {
    return this.#host.elsewhere?.transcriptsOf(id) ?? this.#local;
  }

  #nameOf(projectPath: string, session: NativeSession): Promise<string | undefined> {
    return findNativePiTranscriptName(this.#sourceOf(session), projectPath, session.nativeSessionId);
  }

  async #read(projectPath: string, session: NativeSession) {
    const name = await this.#nameOf(projectPath, session);
    const text = name === undefined ? null : await this.#sourceOf(session).read(projectPath, name);
    return name === undefined || text === null ? undefined : { name, text };
  }
}

async function branchWithout(
  branch: readonly TranscriptEntry[],
  messages: readonly AgentMessage[],
  removed: ReadonlySet<string>,
): Promise<TranscriptEntry[] | undefined> {
  const whole = inOneLine(branch);
  const { edits, missing } = trimPiTranscript(whole, messages, removed);
  if (missing > 0) return undefined;
  return inOneLine(activeBranch([...whole, ...(await parseEntries(edits.join('\n')))]));
}

/** Each entry follows the one before, without those that only took others out. */
function inOneLine(branch: readonly TranscriptEntry[]): TranscriptEntry[] {
  const entries = branch.filter(({ type }) => type !== 'session' && type !== 'context_edit');
  return entries.map((entry, index) => ({ ...entry, parentId: entries[index - 1]?.id ?? null }));
}
