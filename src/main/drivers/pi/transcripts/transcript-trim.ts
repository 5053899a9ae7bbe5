import { randomUUID } from 'node:crypto';
import { stripThinkingArtifacts } from '../../../../lib/conversation/thinking-artifacts.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { listOf } from '../../../../lib/wire-readers.ts';
import { plainTextOf, promptTextOf } from '../pi-messages.ts';
import { activeBranch, messageOf, type TranscriptEntry, wordsOf } from './transcript-entries.ts';

export interface TranscriptTrim {
  /** The records to append; none unless every message was found. */
  edits: string[];
  /** The user's messages that the transcript does not hold, or that a summary has taken in. */
  missing: number;
}

/** Takes messages out of the model's sight as Pi itself does it: by records that are appended, so no line is ever rewritten. */
export function trimPiTranscript(
  entries: readonly TranscriptEntry[],
  known: readonly AgentMessage[],
  removed: ReadonlySet<string>,
): TranscriptTrim {
  const branch = activeBranch(entries);
  const summarized = branch.findLastIndex((entry) => entry['type'] === 'compaction');
  const taken: TranscriptEntry[] = [];
  let missing = 0;
  // From the end, and over the kept messages too: of two that read alike the right one goes.
  let end = branch.length;
  for (const message of known.toReversed()) {
    const isRemoved = removed.has(message.id);
    if (message.origin === 'compaction') missing += Number(isRemoved);
    const index = branch.findLastIndex((entry, at) => at < end && matches(entry, message));
    if (index >= 0) end = index;
    if (!isRemoved) continue;
    if (index > summarized) taken.push(...withResults(branch, index));
    else if (index >= 0 || message.role === 'user') missing += 1;
  }
  let parentId = entries.at(-1)?.id;
  const edits = (missing > 0 ? [] : taken).map(({ id: targetId }) => {
    const edit = { type: 'context_edit', id: randomUUID(), parentId, timestamp: new Date(), targetId };
    parentId = edit.id;
    return JSON.stringify({ ...edit, replacement: null });
  });
  return { edits, missing };
}

/** A prompt has its attachments before the user's words; an answer is known by its time. */
function matches(entry: TranscriptEntry, message: AgentMessage): boolean {
  const native = messageOf(entry);
  if (native['role'] !== message.role || message.origin === 'compaction') return false;
  if (native['timestamp'] === message.createdAt) return true;
  const { content } = native;
  const words = wordsOf(message);
  if (message.role === 'user') {
    const text = promptTextOf(content).trim();
    if (words === '') return message.parts.some(({ type }) => type === 'file') && text.startsWith('Attached ');
    return text === words || text.endsWith(`\n\n${words}`);
  }
  if (words === '' || listOf(native, 'content') === undefined) return false;
  return stripThinkingArtifacts(plainTextOf(content)).trim() === words;
}

/** An answer goes with the results of its calls. */
function withResults(branch: readonly TranscriptEntry[], index: number): TranscriptEntry[] {
  const [first, ...later] = branch.slice(index).filter((entry) => entry['type'] === 'message');
  if (!first) return [];
  const end = later.findIndex((entry) => messageOf(entry)['role'] !== 'toolResult');
  return messageOf(first)['role'] === 'assistant' ? [first, ...later.slice(0, end < 0 ? undefined : end)] : [first];
}
