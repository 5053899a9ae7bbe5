/*
 * Copies a stored Claude transcript under a new session id, keeping only the entries that a cut
 * leaves. The text is split into entries that hold their raw line beside the parsed ids, cut by
 * the shared history code and relinked where a parent is gone. The result names the copy and ties
 * its entries to message ids again. A missing session id, an empty transcript or a cut without a
 * result gives undefined before anything is written.
 */
import { randomUUID } from 'node:crypto';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { cutEntries, type HistoryCut, type NativeEntry } from '../history-cut.ts';
import type { NativeCopy } from '../session-driver.ts';
import type { ClaudeTranscripts } from './claude-transcripts.ts';

interface Entry extends NativeEntry {
  line: string;
  id: string;
  parentId: string | undefined;
}

/** Writes a transcript that has what is kept of the session's, line by line. */
export async function copyClaudeHistory(
  transcripts: ClaudeTranscripts,
  session: CliSessionRecord,
  cut: HistoryCut,
): Promise<NativeCopy | undefined> {
  const { nativeSessionId, names = {} } = session;
  const text = nativeSessionId && (await transcripts.read(nativeSessionId));
  if (!text) return undefined;
  const kept = cutEntries(readEntries(text, names), cut, session.messages);
  if (!kept) return undefined;

  const copyId = randomUUID();
  const written = new Set<string>();
  let last: string | undefined;
  const lines = kept.map(({ id, parentId, line }) => {
    // The program follows the parents from the end to the beginning.
    const isLost = parentId !== undefined && !written.has(parentId);
    // Only the parent field of the raw line is replaced, so all its other content stays as it was.
    // With a, b and c in a chain and b cut, c's parent changes from b to a. A first entry whose
    // parent is gone gets null and becomes the root.
    const joined = isLost
      ? line.replace(`"parentUuid":"${parentId}"`, `"parentUuid":${JSON.stringify(last ?? null)}`)
      : line;
    written.add(id);
    last = id;
    return joined;
  });
  await transcripts.write(nativeSessionId, copyId, lines);
  const named = kept.flatMap(({ id, messageId }) => (messageId === undefined ? [] : [[id, messageId] as const]));
  return { nativeSessionId: copyId, names: Object.fromEntries(named) };
}

/** Lines without an id only repeat words, for the program's own lists. */
function readEntries(text: string, names: Readonly<Record<string, string>>): Entry[] {
  return text.split('\n').flatMap((line): Entry[] => {
    const value = parseJson(line);
    const id = isRecord(value) && textOf(value, 'uuid');
    if (!id) return [];
    // What was said in the middle of a turn.
    const steer = textOf(recordOf(value, 'attachment') ?? {}, 'source_uuid') ?? '';
    // The answer's own message id serves only when `names` knows neither the entry nor its steer.
    const answer = value['type'] === 'assistant' && textOf(recordOf(value, 'message') ?? {}, 'id');
    return [
      {
        line,
        id,
        parentId: textOf(value, 'parentUuid'),
        messageId: names[id] ?? names[steer] ?? (answer || undefined),
        isPrompt: value['type'] === 'user' && 'promptSource' in value,
        isSummary: value['subtype'] === 'compact_boundary',
      },
    ];
  });
}
