import { open } from 'node:fs/promises';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf, textsIn } from '../../../lib/wire-readers.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { cutEntries, type HistoryCut, type NativeEntry } from '../history-cut.ts';
import type { NativeCopy } from '../session-driver.ts';
import type { CodexDriver } from './codex-driver.ts';
import { projectTrust } from './codex-project-trust.ts';

interface Entry extends NativeEntry {
  items: UnknownRecord[];
}

/** A conversation as Codex wrote it down. */
interface Conversation {
  entries: Entry[];
  /** What a new one has to begin with. */
  start: { model?: unknown; modelProvider?: unknown; dynamicTools?: unknown };
}

/** Begins a conversation with what is kept of the session's, its tool results and pictures included. */
export async function copyCodexHistory(
  driver: CodexDriver,
  projectPath: string,
  session: CliSessionRecord,
  cut: HistoryCut,
): Promise<NativeCopy | undefined> {
  const path = session.nativeSessionId && (await driver.recordOf(session.nativeSessionId));
  if (!path || driver.hasActiveTurn(session.id)) return undefined;
  const { entries: all, start } = await readRecord(path, session);
  const kept = cutEntries(all, cut, session);
  if (!kept) return undefined;

  const { runtime } = driver.units;
  const host = await runtime.ensureAppServerHost(projectPath);
  // Nobody may take the server for idle.
  host.startingTurns += 1;
  try {
    const config = await projectTrust(projectPath, await driver.mayLoadProject(projectPath));
    // With another model Codex would compact the conversation first.
    const answer = await runtime.appServerRequest(host, 'thread/start', { cwd: projectPath, config, ...start });
    const threadId = textOf(recordOf(answer, 'thread') ?? {}, 'id');
    if (threadId === undefined) throw new Error('Codex did not name the conversation it opened');
    const summary = kept.entries.findLastIndex(({ isSummary }) => isSummary);
    const entries = kept.entries.slice(Math.max(0, summary));
    const items = entries.flatMap((entry) => entry.items);
    await runtime.appServerRequest(host, 'thread/inject_items', { threadId, items }).catch(async (error: unknown) => {
      await runtime.appServerRequest(host, 'thread/delete', { threadId }).catch(() => undefined);
      throw error;
    });
    // The next turn loads it with its own settings.
    await runtime.appServerRequest(host, 'thread/unsubscribe', { threadId });
    const names = entries.flatMap(({ messageId, items: [item] }) =>
      messageId !== undefined && item ? [[nameOf(item), messageId] as const] : [],
    );
    return { nativeSessionId: threadId, names: Object.fromEntries(names), summarized: kept.summarized };
  } finally {
    host.startingTurns -= 1;
  }
}

async function readRecord(path: string, session: CliSessionRecord): Promise<Conversation> {
  const known = new Set(session.messages.map(({ id }) => id));
  const entries: Entry[] = [];
  const start: Conversation['start'] = {};
  await using file = await open(path);
  for await (const line of file.readLines()) {
    const value = parseJson(line);
    const payload = isRecord(value) && recordOf(value, 'payload');
    if (!payload) continue;
    switch (value['type']) {
      case 'session_meta':
        start.modelProvider = payload['model_provider'];
        start.dynamicTools = payload['dynamic_tools'] ?? [];
        break;
      case 'turn_context':
        start.model = payload['model'] ?? start.model;
        break;
      case 'response_item': {
        // A summary stands once more in what replaces the conversation.
        if (!isConversation(payload) || recordOf(value, 'metadata')?.['compaction_output'] === true) break;
        const name = nameOf(payload);
        const own = `${session.id}:${name}`;
        const messageId = session.names?.[name] ?? (known.has(own) ? own : undefined);
        const [leads, isPrompt] = [payload['type'] === 'reasoning', payload['role'] === 'user'];
        entries.push({ items: [payload], messageId, leads, isPrompt });
        break;
      }
      case 'event_msg': {
        // The program's word for what the app calls the prompt that it has just written down.
        const messageId = textOf(recordOf(payload, 'item') ?? {}, 'client_id');
        const prompt = entries.findLast(({ items }) => items[0]?.['role'] === 'user');
        if (messageId !== undefined && prompt) prompt.messageId ??= messageId;
        break;
      }
      case 'compacted':
        entries.push({
          items: (listOf(payload, 'replacement_history') ?? []).filter(isRecord).filter(isConversation),
          isSummary: true,
        });
        break;
      default:
    }
  }
  return { entries, start };
}

/** Codex tells each conversation anew where it is and what it may do. */
function isConversation(item: UnknownRecord): boolean {
  if (item['role'] !== 'user') return item['role'] !== 'developer';
  const about = recordOf(item, 'internal_chat_message_metadata_passthrough') ?? {};
  return textsIn(about['content_item_kinds']).some((kind) => /^(?:user|compaction)\./.test(kind));
}

/** A call and its result have one. */
function nameOf(item: UnknownRecord): string {
  return textOf(item, 'call_id', 'id') ?? '';
}
