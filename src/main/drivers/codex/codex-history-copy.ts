import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf, textsIn } from '../../../lib/wire-readers.ts';
import { atomicWriteDurable } from '../../base/stored-files.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { cutEntries, type HistoryCut, type NativeEntry } from '../history-cut.ts';
import type { NativeCopy } from '../session-driver.ts';

interface Entry extends NativeEntry {
  /** What Codex calls it. A call and its result have one name. */
  name: string;
}

/** A line of Codex's record. What is no entry tells the model where it is and what it may do. */
interface Line {
  text: string;
  entry?: Entry;
}

/** Writes a record that has what is kept of the session's, line by line, so that the provider finds all of it in its cache. */
export async function copyCodexHistory(
  path: string,
  session: CliSessionRecord,
  cut: HistoryCut,
): Promise<NativeCopy | undefined> {
  const { nativeSessionId = '' } = session;
  const lines = readLines(await readFile(path, 'utf8'), session);
  const kept = new Set(
    cutEntries(
      lines.flatMap(({ entry }) => entry ?? []),
      cut,
      session.messages,
    ),
  );
  const last = lines.findLastIndex(({ entry }) => entry && kept.has(entry));
  if (last === -1) return undefined;
  const text = lines
    .filter(({ entry }, index) => (entry ? kept.has(entry) : index < last))
    .map((line) => `${line.text}\n`)
    .join('');
  // Codex takes no other kind of id, and finds the record by it.
  const copyId = `${nativeSessionId.slice(0, 14)}7${randomUUID().slice(15)}`;
  await atomicWriteDurable(path.replace(nativeSessionId, copyId), text.replaceAll(nativeSessionId, copyId));
  const names = [...kept].flatMap(({ name, messageId }) =>
    messageId === undefined ? [] : [[name, messageId] as const],
  );
  return { nativeSessionId: copyId, names: Object.fromEntries(names) };
}

function readLines(text: string, { id, messages, names = {} }: CliSessionRecord): Line[] {
  const known = new Set(messages.map((message) => message.id));
  const lines: Line[] = [];
  let prompt: Entry | undefined;
  for (const line of text.split('\n')) {
    const value = parseJson(line);
    const payload = isRecord(value) && recordOf(value, 'payload');
    if (!payload) continue;
    switch (value['type']) {
      case 'session_meta':
      case 'turn_context':
      case 'world_state':
        lines.push({ text: line });
        break;
      case 'response_item': {
        if (!isConversation(payload)) {
          lines.push({ text: line });
          break;
        }
        const name = textOf(payload, 'call_id', 'id') ?? '';
        const own = `${id}:${name}`;
        const entry: Entry = {
          name,
          messageId: names[name] ?? (known.has(own) ? own : undefined),
          leads: payload['type'] === 'reasoning',
          isPrompt: payload['role'] === 'user',
          isSummary: recordOf(value, 'metadata')?.['compaction_output'] === true,
        };
        if (entry.isPrompt) prompt = entry;
        lines.push({ text: line, entry });
        break;
      }
      case 'compacted':
        lines.push({ text: line, entry: { name: '', isSummary: true } });
        break;
      default: {
        // What the app calls the prompt that was written down before. All else in these lines is there twice.
        const messageId = textOf(recordOf(payload, 'item') ?? {}, 'client_id');
        if (messageId !== undefined && prompt) prompt.messageId ??= messageId;
      }
    }
  }
  return lines;
}

function isConversation(item: UnknownRecord): boolean {
  if (item['role'] !== 'user') return item['role'] !== 'developer';
  const about = recordOf(item, 'internal_chat_message_metadata_passthrough') ?? {};
  return textsIn(about['content_item_kinds']).some((kind) => kind.startsWith('user.'));
}
