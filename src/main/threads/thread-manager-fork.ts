import { constants, cp, mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { settingsAfterLeaving } from '../../lib/workspace/former-directories.ts';
import { messageId } from '../../lib/ids.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type { Statement, WorkerWriteResult } from '../../lib/types/database.ts';
import type { CreateThreadInput, Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { isRecord, validateEntityId } from '../../lib/validation.ts';
import { scheduledLike } from '../../lib/workspace/thread-roles.ts';
import { Hook } from '../base/hook.ts';
import { readJson, writeJson } from '../base/stored-files.ts';
import type { ThreadDatabase } from '../database/repositories/thread-repo.ts';
import { isInside } from '../base/contained-path.ts';
import type { PrepareThreadOptions } from './thread-creation-service.ts';
import type { ThreadRows } from './thread-rows.ts';
import type { ThreadProjects } from './thread-scope-binding-service.ts';
import { threadOwnedPaths } from './thread-sweep-service.ts';
import { copyWorkspace, threadScratchDirectory, threadWorkspaceDirectory } from './thread-workspaces.ts';

export interface ForkOrigin {
  parentThreadId: string;
  forkedAt: number;
}

export interface ForkRequest {
  title: string;
  /** Cuts the copy behind the turn of this checkpoint. */
  checkpointId?: string;
  /** Cuts the copy behind this message. */
  messageId?: string;
  targetProjectId?: string;
}

export interface ThreadForkDependencies {
  database: ThreadDatabase & { transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult> };
  rows: ThreadRows;
  projects: ThreadProjects;
  configRoot: string;
  createThread: (input: CreateThreadInput, options?: PrepareThreadOptions) => Promise<Thread>;
  deleteThread: (projectId: string, threadId: string) => Promise<void>;
}

/**
 * Copies one conversation row under a new id. Parts that name their message are keyed anew; the copy carries none of the
 * source's costs, session or transport.
 */
const COPY_MESSAGE_SQL = `INSERT INTO agent_messages (id, thread_id, role, origin, visibility, parts, search_text, indexed_text, model_id, provider_id, harness_id,
    thinking_level, references_json, project_references_json, created_at, completed_at, generation_ms, author, error)
  SELECT ?1, ?2, role, origin, visibility, (
      SELECT json_group_array(json(CASE WHEN json_type(part.value, '$.messageID') IS NULL THEN part.value
        ELSE json_set(part.value, '$.messageID', ?1, '$.id', ?1 || ':' || json_extract(part.value, '$.id')) END))
      FROM json_each(agent_messages.parts) AS part
    ), search_text, indexed_text, model_id, provider_id, harness_id,
    thinking_level, references_json, project_references_json, created_at, completed_at, generation_ms, author, error
  FROM agent_messages WHERE id = ?3 AND thread_id = ?4`;

/** Pages may read what messages were sent with, wherever it lies: those of the copy also once the source is deleted. */
const COPY_GRANTS_SQL = `INSERT INTO attachment_grants (message_id, thread_id, canonical_path, created_at)
  SELECT ?1, ?2, canonical_path, created_at FROM attachment_grants WHERE message_id = ?3 AND thread_id = ?4`;

/** Copies a conversation into a new thread that remembers where it came from. */
export class ThreadForkService {
  readonly #deps: ThreadForkDependencies;
  readonly #origins = new Map<string, ForkOrigin | undefined>();
  /** Tells what the copied messages are called in the new thread. */
  readonly forked = new Hook<[source: Thread, fork: Thread, copied: ReadonlyMap<string, string>]>('thread forked');

  constructor(deps: ThreadForkDependencies) {
    this.#deps = deps;
  }

  async forkThread(projectId: string, threadId: string, request: ForkRequest): Promise<Thread> {
    const { rows, createThread, deleteThread, database } = this.#deps;
    const source = rows.requireOwnedThread(projectId, threadId);
    const messageIds = await this.#messagesToCopy(threadId, request);
    // Making room must not delete the conversation that is about to be copied.
    const fork = await createThread(forkInput(source, request), { keepIds: [threadId] });
    try {
      const ids = new Map(messageIds.map((id) => [id, messageId()]));
      const copied = await database.transactionViaWorker(
        [...ids].flatMap(([id, copyId]) =>
          [COPY_MESSAGE_SQL, COPY_GRANTS_SQL].map((sql) => ({ sql, params: [copyId, fork.id, id, threadId] })),
        ),
      );
      if (!copied.ok) throw new Error(copied.error);
      await this.#makeOwn(source, fork, ids);
      // Without a project a thread has a folder of its own, and the conversation speaks of what its agent wrote there.
      await copyWorkspace(this.#deps.configRoot, threadWorkspaceDirectory(source), threadWorkspaceDirectory(fork));
      await this.#writeOrigin(fork, { parentThreadId: threadId, forkedAt: Date.now() });
      // Nobody waits for it.
      void this.forked.run(source, fork, ids);
    } catch (error) {
      await deleteThread(fork.projectId, fork.id).catch(() => undefined);
      throw error;
    }
    rows.announce(fork);
    return fork;
  }

  /** Where the thread was forked from; nothing for one that was not forked. */
  async readForkOrigin(projectId: string, threadId: string): Promise<ForkOrigin | undefined> {
    const key = `${projectId}/${threadId}`;
    if (!this.#origins.has(key))
      this.#origins.set(key, parseForkOrigin(await readJson(this.#originPath(projectId, threadId)).catch(() => null)));
    return this.#origins.get(key);
  }

  /**
   * What lies in the source's own folders goes with it when it is deleted, so the copy shows files of its own. And what
   * answers words of the source answers those of the copy: sent again, it would go to the source.
   */
  async #makeOwn(source: Thread, fork: Thread, ids: ReadonlyMap<string, string>): Promise<void> {
    const { database, projects, configRoot } = this.#deps;
    const rows = database.all<{ id: string; parts: string }>(
      'SELECT id, parts FROM agent_messages WHERE thread_id = ? AND instr(parts, ?) > 0',
      fork.id,
      source.id,
    );
    if (rows.length === 0) return;
    const [from, to] = await Promise.all([source, fork].map(({ projectId }) => projects.getViaWorker(projectId)));
    const owned = threadOwnedPaths(configRoot, source, from);
    const place = { projectId: fork.projectId, threadId: fork.id, assistantId: fork.assistantId };
    const folder = join(threadScratchDirectory(to, place), 'attachments');
    for (const { id, parts } of rows) {
      const copied = await Promise.all(
        (JSON.parse(parts) as AgentPart[]).map(async (part) => {
          if (part.type === 'reply' && part.threadId === source.id) {
            const repliedMessageId = ids.get(part.repliedMessageId) ?? part.repliedMessageId;
            return { ...part, projectId: fork.projectId, threadId: fork.id, title: fork.title, repliedMessageId };
          }
          const path = part.type === 'file' ? localPath(part.url) : undefined;
          const root = path && owned.find((each) => isInside(each, path));
          if (part.type !== 'file' || !path || !root) return part;
          const own = join(folder, relative(root, path));
          // One that is gone already is as lost here as there.
          const isCopied = await cp(path, own, { mode: constants.COPYFILE_FICLONE }).then(
            () => true,
            () => false,
          );
          return isCopied ? { ...part, url: isAbsolute(part.url) ? own : pathToFileURL(own).href } : part;
        }),
      );
      database.run('UPDATE agent_messages SET parts = ? WHERE id = ?', JSON.stringify(copied), id);
    }
  }

  async #writeOrigin(fork: Thread, origin: ForkOrigin): Promise<void> {
    const path = this.#originPath(fork.projectId, fork.id);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await writeJson(path, origin);
    this.#origins.set(`${fork.projectId}/${fork.id}`, origin);
  }

  #originPath(projectId: string, threadId: string): string {
    return join(
      this.#deps.configRoot,
      'projects',
      validateEntityId(projectId, 'Project ID'),
      'threads',
      validateEntityId(threadId, 'Thread ID'),
      'branches',
      'origin.json',
    );
  }

  /** The conversation's rows in their order, up to the cut. */
  async #messagesToCopy(threadId: string, { checkpointId, messageId: lastId }: ForkRequest): Promise<string[]> {
    const { database } = this.#deps;
    // What no agent has read yet is still to be sent where it was written.
    const rows = database.all<{ id: string; created_at: number }>(
      'SELECT id, created_at FROM agent_messages WHERE thread_id = ? AND session_id IS NULL AND (unread IS NULL OR id IS ?) ORDER BY created_at, id',
      threadId,
      lastId ?? null,
    );
    if (lastId !== undefined) {
      const last = rows.findIndex(({ id }) => id === lastId);
      if (last === -1) throw new Error('The message to fork from is not part of this thread');
      return rows.slice(0, last + 1).map(({ id }) => id);
    }
    if (checkpointId === undefined) return rows.map(({ id }) => id);
    const checkpoint = database.get<{ completedAt: number | null }>(
      "SELECT json_extract(data, '$.completedAt') AS completedAt FROM turn_checkpoints WHERE turn_id = ? AND thread_id = ?",
      checkpointId,
      threadId,
    );
    if (!checkpoint) throw new Error('The checkpoint to fork from is not part of this thread');
    const end = checkpoint.completedAt ?? Number.POSITIVE_INFINITY;
    return rows.filter((row) => row.created_at <= end).map(({ id }) => id);
  }
}

function localPath(url: string): string | undefined {
  if (isAbsolute(url)) return url;
  return URL.parse(url)?.protocol === 'file:' ? fileURLToPath(url) : undefined;
}

/** A fork works where its source does, with the same model; another project gives it a place of its own. */
function forkInput(source: Thread, { title, targetProjectId }: ForkRequest): CreateThreadInput {
  const sameProject = targetProjectId === undefined || targetProjectId === source.projectId;
  const settings = sameProject ? source.settings : settingsElsewhere(source);
  return {
    projectId: targetProjectId ?? source.projectId,
    providerId: source.providerId,
    title,
    titleSource: 'manual',
    settings: settings && forkSettings(settings),
    ...(sameProject && {
      workingDirectory: source.workingDirectory,
      scopeBucketId: source.scopeBucketId,
      boundScope: source.boundScope,
      assistantId: source.assistantId,
      scheduled: scheduledLike(source),
    }),
  };
}

function settingsElsewhere(source: Thread): ThreadSettings | undefined {
  const left = settingsAfterLeaving(source, Date.now());
  if (!left) return undefined;
  const { vantleId: _vantle, vantlePath: _folder, ...settings } = left;
  return settings;
}

/** What the app noted about the source's own run is not the fork's. */
function forkSettings({
  stoppedByUserAt: _stopped,
  orvoIntroAskedAt: _asked,
  implementationBrainstorm: _brainstorm,
  ...settings
}: ThreadSettings): ThreadSettings {
  return settings;
}

function parseForkOrigin(value: unknown): ForkOrigin | undefined {
  if (!isRecord(value) || typeof value.parentThreadId !== 'string' || value.parentThreadId === '') return undefined;
  return { parentThreadId: value.parentThreadId, forkedAt: typeof value.forkedAt === 'number' ? value.forkedAt : 0 };
}

/** The same messages under new ids, for a conversation that becomes a thread of its own. */
export function remapCopiedMessages(messages: readonly AgentMessage[]): AgentMessage[] {
  return messages.map((message) => {
    const id = messageId();
    const rekey = (parts: AgentPart[]) => parts.map((part) => rekeyPart(part, message.id, id));
    return {
      ...message,
      id,
      parts: rekey(message.parts),
      ...(message.transportParts && { transportParts: rekey(message.transportParts) }),
    };
  });
}

function rekeyPart(part: AgentPart, oldId: string, newId: string): AgentPart {
  if (!('messageID' in part)) return part;
  const id = part.id.includes(oldId) ? part.id.replace(oldId, () => newId) : `${newId}-${part.id}`;
  return { ...part, id, messageID: newId };
}
