/*
 * Keeps prompts for busy coordinators in one JSON file per thread and sends them later, oldest
 * first. `defer` checks a prompt and appends it. `drain` reads the first item, hands it to the
 * chat engine and takes it out of the file only after that has succeeded. `restore` starts a drain
 * for files found at startup. A lock per thread guards reading and changing the file but is never
 * held during a delivery, and the set of ids being delivered keeps a prompt on its way out from
 * being queued again.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import {
  MAX_PRESENTED_ACTION,
  MAX_PRESENTED_BODY,
  presentationOf,
} from '../../../lib/conversation/user-presentation.ts';
import { errorText } from '../../../lib/error-text.ts';
import { messageId } from '../../../lib/ids.ts';
import type { AgentMessage, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { ProjectPromptReference, PromptReference } from '../../../lib/types/prompt-reference.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { isRecord, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { queuedCoordinatorHandoffMessage } from '../../chat/chat-engine/pure/assignment-api-bodies.ts';
import type { PromptOptions } from '../../chat/chat-engine/turns/turn-preparation.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import { HANDOFFS_FOLDER } from './waiting-folders.ts';
import { claimWorkflowForDrive } from '../../chat/chat-engine/workflows/workflow-drive.ts';

/**
 * Counted per thread. At 50 waiting items a new one is refused with an error; the oldest is never
 * dropped to make room.
 */
const MAX_ITEMS = 50;
const MAX_TEXT_LENGTH = 200_000;
const SPEC_ACTIONS = ['request', 'review', 'implement'] as const;

/** A prompt that its coordinator could not take at once, with all that sending it takes. */
export interface CoordinatorHandoffItem {
  /**
   * Checked on the queue and again on each item; any other value makes the whole read throw.
   */
  schemaVersion: 1;
  /** The message id under which it is delivered. */
  id: string;
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
  /**
   * May be empty, but not longer than `MAX_TEXT_LENGTH`.
   */
  text: string;
  attachments: PromptAttachment[];
  specAction?: (typeof SPEC_ACTIONS)[number];
  promptContext?: string;
  promptReferences: PromptReference[];
  projectReferences: ProjectPromptReference[];
  presentation?: UserPresentation;
  taskReferences: NonNullable<PromptOptions['taskReferences']>;
  /**
   * Set when the prompt is deferred. The order of delivery follows the position in the array, not
   * this time.
   */
  createdAt: number;
}

/**
 * What one file holds. No file means an empty queue, and a queue that becomes empty through
 * `change` loses its file.
 */
export interface CoordinatorHandoffQueue {
  schemaVersion: 1;
  projectId: string;
  threadId: string;
  /** Oldest first. */
  items: CoordinatorHandoffItem[];
}

/** A prompt of the app's own to a coordinator. */
export interface CoordinatorPrompt extends Omit<PromptOptions, 'origin' | 'visiblePrompt'> {
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
  text: string;
}

/** Prompts that wait for busy coordinators, in one file for each. They are delivered one a turn, and outlive the process. */
export class CoordinatorHandoffs {
  readonly #host: ChatEngine;
  /**
   * Keyed by project and thread, so queues of different coordinators do not wait for each other.
   */
  readonly #locks = new KeyedQueue();
  /**
   * Also keyed by project and thread: a second `drain` during a running one gets the promise of
   * the first and its result.
   */
  readonly #drains = new SingleFlight<boolean>();
  /** Items on their way to their coordinator. */
  readonly #dispatching = new Set<string>();

  constructor(host: ChatEngine) {
    this.#host = host;
  }

  /** Nothing inside may send a prompt: its delivery takes the lock. */
  #withLock<T>(projectId: string, threadId: string, operation: () => Promise<T>): Promise<T> {
    return this.#locks.run(keyOf(projectId, threadId), operation);
  }

  /**
   * Takes no lock itself; its callers here hold it. One invalid item fails the whole read, so
   * nothing of that queue is sent or changed until the file can be read.
   */
  async read(projectId: string, threadId: string): Promise<CoordinatorHandoffQueue> {
    const stored = await this.#host.storage.read(pathOf(projectId, threadId));
    if (stored === null) return { schemaVersion: 1, projectId, threadId, items: [] };
    if (!isQueue(stored, projectId, threadId))
      throw new Error(`Invalid coordinator handoff queue for thread ${threadId}`);
    return {
      schemaVersion: 1,
      projectId,
      threadId,
      items: stored.items.map((item) => readItem(item, projectId, threadId)),
    };
  }

  /** Of the items, some may go. */
  change<Change extends (items: readonly CoordinatorHandoffItem[]) => readonly CoordinatorHandoffItem[]>(
    projectId: string,
    threadId: string,
    change: Change,
  ): Promise<void> {
    // Reading and writing happen under one lock. Otherwise two prompts deferred together could
    // both start from the same items, and the later write would lose the other's.
    return this.#withLock(projectId, threadId, async () => {
      const queue = await this.read(projectId, threadId);
      const items = change(queue.items);
      // Only the count decides whether anything is written. Adding to 3 items gives 4 and is
      // saved, while a filter that finds nothing leaves 3 and skips the write. A callback that
      // replaced an item with another would therefore not be saved.
      if (items.length === queue.items.length) return;
      const path = pathOf(projectId, threadId);
      if (items.length === 0) await this.#host.storage.remove(path);
      else await this.#host.storage.write(path, { ...queue, items });
    });
  }

  /** An item that waits already is not added again. */
  enqueue(item: CoordinatorHandoffItem): Promise<void> {
    return this.change(item.projectId, item.threadId, (items) => {
      // The same array has the same length, so `change` writes nothing. This comes before the
      // limit, so repeating a waiting id succeeds even when the queue is full.
      if (items.some(({ id }) => id === item.id)) return items;
      if (items.length >= MAX_ITEMS)
        throw new Error(`The Sr. Engineer handoff queue reached its ${MAX_ITEMS}-message limit`);
      return [...items, item];
    });
  }

  /** Keeps a prompt until its coordinator's next free moment. Undefined for one that comes from the queue. */
  async defer(prompt: CoordinatorPrompt): Promise<AgentMessage | undefined> {
    // An id given by the caller is kept through to delivery, which is how repeats are recognised;
    // a prompt without one gets a new id on every call.
    const { projectId, threadId, settings, text, userMessageId: id = messageId() } = prompt;
    // `#deliver` sends under the item's own id. If that prompt were queued here, it would find
    // itself still in the file, count as waiting, and then be removed without having been sent.
    if (this.#dispatching.has(id)) return undefined;
    const { attachments = [], promptReferences = [], projectReferences = [], taskReferences = [] } = prompt;
    const { specAction, promptContext, presentation } = prompt;
    // Read as it will be: one item that cannot be read again would hold up all that come after it.
    const item = readItem(
      {
        schemaVersion: 1,
        id,
        projectId,
        threadId,
        settings,
        text,
        attachments: [...attachments],
        specAction,
        promptContext,
        promptReferences: [...promptReferences],
        projectReferences: [...projectReferences],
        presentation: presentation && presentationOf(presentation.action, presentation.body),
        taskReferences: [...taskReferences],
        createdAt: Date.now(),
      },
      projectId,
      threadId,
    );
    // Must finish before the message is returned, so that a prompt shown as queued is already in
    // the file. A full queue rejects here and no message is made.
    await this.enqueue(item);
    return queuedCoordinatorHandoffMessage(item);
  }

  /** Sends the oldest item, unless the coordinator is busy. Whether one was sent. */
  drain(projectId: string, threadId: string): Promise<boolean> {
    // The result speaks for the first item only, even if the loop below sends more.
    return this.#drains.run(keyOf(projectId, threadId), async () => {
      const isSent = await this.#sendNext(projectId, threadId);
      // A turn that is over already has joined this call in place of sending the next item.
      while (isSent && this.#hasEnded(threadId) && (await this.#sendNext(projectId, threadId)));
      return isSent;
    });
  }

  /** At the start: what an earlier process left. Another instance that drives the workflow keeps its queue. */
  async restore(): Promise<void> {
    // The folders are named after projects and the files after threads: `p1/t1.json` leads to
    // thread `t1` of project `p1`.
    const { storage, threadManager, log } = this.#host;
    for (const projectId of await storage.listDirectories(HANDOFFS_FOLDER)) {
      for (const file of await storage.list(`${HANDOFFS_FOLDER}/${projectId}`)) {
        if (!file.endsWith('.json')) continue;
        const threadId = file.slice(0, -'.json'.length);
        const thread = await threadManager.getThread(projectId, threadId);
        // A thread that no longer exists needs no claim: its drain sends nothing and only removes
        // the file.
        const mayDrive = !thread || (await claimWorkflowForDrive(this.#host, thread, 'queued coordinator handoffs'));
        if (!mayDrive) continue;
        // Not awaited, so a slow delivery does not hold up the other queues. After a failed one
        // the item is still in its file.
        this.drain(projectId, threadId).catch((error: unknown) => {
          const details = { projectId, threadId, error: errorText(error) };
          log.error('Queued coordinator handoff could not be restored', details);
        });
      }
    }
  }

  async #sendNext(projectId: string, threadId: string): Promise<boolean> {
    const { threadManager, sessionStatuses, storage } = this.#host;
    // The lock is released as soon as the items are read, because the delivery below may need it.
    const [item] = await this.#withLock(projectId, threadId, async () => (await this.read(projectId, threadId)).items);
    if (!item) return false;
    const thread = await threadManager.getThread(projectId, threadId);
    // Nobody is left to take these prompts, so the whole file goes, not just the first item.
    if (thread?.assignmentRole !== 'coordinator') {
      await this.#withLock(projectId, threadId, () => storage.remove(pathOf(projectId, threadId)));
      return false;
    }
    // A thread without a session, or whose session has no known status, counts as free. Only a
    // known state other than `idle` holds the item back.
    const status = thread.sessionId ? sessionStatuses.get(thread.sessionId)?.state : undefined;
    if (status && status !== 'idle') return false;
    // Sending comes before removing. If sending throws, the item stays first in line for the next
    // drain; if the process ends between the two steps, it is sent again under the same id.
    await this.#deliver(item);
    // Filters a fresh read by id, so prompts that were queued during the delivery are kept.
    await this.change(projectId, threadId, (items) => items.filter(({ id }) => id !== item.id));
    return true;
  }

  /**
   * Idle alone is not enough, since a turn may still be registered as active. Without this check
   * the loop would try the next item while the turn just begun is running.
   */
  #hasEnded(threadId: string): boolean {
    const { threadManager, sessionRegistry, sessionStatuses } = this.#host;
    const sessionId = threadManager.findThread(threadId)?.sessionId ?? '';
    return sessionStatuses.get(sessionId)?.state === 'idle' && !sessionRegistry.get(sessionId)?.activeTurnId;
  }

  async #deliver(item: CoordinatorHandoffItem): Promise<void> {
    // `createdAt` is split off so that it does not travel with the options. `specAction` is split
    // off too, and only `implement` is put back below.
    const { id, projectId, threadId, settings, text, specAction, createdAt: _createdAt, ...options } = item;
    this.#dispatching.add(id);
    try {
      await this.#host.sendInternalPrompt(projectId, threadId, settings, text, {
        ...options,
        ...(specAction === 'implement' && { specAction }),
        userMessageId: id,
      });
    } finally {
      // Cleared after a failure as well, or a later `defer` under this id would return undefined
      // without keeping the prompt.
      this.#dispatching.delete(id);
    }
  }
}

function keyOf(projectId: string, threadId: string): string {
  return `${projectId}:${threadId}`;
}

/**
 * `restore` takes this path apart again to find the project and thread, so the two must change
 * together.
 */
function pathOf(projectId: string, threadId: string): string {
  return `${HANDOFFS_FOLDER}/${projectId}/${threadId}.json`;
}

/**
 * Compares the ids inside the data with those asked for, so a file copied to another thread's path
 * is rejected instead of being delivered there.
 */
function isOwnRecord(value: unknown, projectId: string, threadId: string): boolean {
  return (
    isRecord(value) &&
    value['schemaVersion'] === 1 &&
    value['projectId'] === projectId &&
    value['threadId'] === threadId
  );
}

/**
 * Looks only at the frame; the items stay `unknown` until `readItem` has checked each of them.
 */
function isQueue(value: unknown, projectId: string, threadId: string): value is { items: unknown[] } {
  return isOwnRecord(value, projectId, threadId) && isRecord(value) && Array.isArray(value['items']);
}

/**
 * A shallow check: the four lists must be arrays, but their entries are not looked at. Settings,
 * action and presentation are left to `readItem`.
 */
function isItem(value: unknown, projectId: string, threadId: string): value is CoordinatorHandoffItem {
  return (
    isOwnRecord(value, projectId, threadId) &&
    isRecord(value) &&
    typeof value['id'] === 'string' &&
    typeof value['text'] === 'string' &&
    typeof value['createdAt'] === 'number' &&
    ['attachments', 'promptReferences', 'projectReferences', 'taskReferences'].every((name) =>
      Array.isArray(value[name]),
    )
  );
}

/** The first thing that is wrong is thrown, and the file stays as it is. */
function readItem(value: unknown, projectId: string, threadId: string): CoordinatorHandoffItem {
  if (!isItem(value, projectId, threadId)) throw new Error(`Invalid coordinator handoff entry for thread ${threadId}`);
  const { specAction, presentation, promptContext } = value;
  if (specAction !== undefined && !SPEC_ACTIONS.includes(specAction))
    throw new Error(`Invalid coordinator handoff action for thread ${threadId}`);
  // Built field by field, so unknown properties are not carried along. A `promptContext` that is
  // not a string is dropped, whereas a wrong action or presentation throws.
  return withoutAbsent({
    schemaVersion: 1 as const,
    id: validateBoundedString(validateEntityId(value.id, 'Coordinator handoff ID'), 'Coordinator handoff ID', 1, 256),
    projectId,
    threadId,
    settings: validateThreadSettings(value.settings),
    text: validateBoundedString(value.text, 'Coordinator handoff', 0, MAX_TEXT_LENGTH),
    attachments: value.attachments,
    specAction,
    promptContext: typeof promptContext === 'string' ? promptContext : undefined,
    promptReferences: value.promptReferences,
    projectReferences: value.projectReferences,
    presentation: presentation === undefined ? undefined : readPresentation(presentation, threadId),
    taskReferences: value.taskReferences,
    createdAt: value.createdAt,
  });
}

function readPresentation(value: unknown, threadId: string): UserPresentation {
  // Anything but a record becomes an empty object, whose missing `action` then leads to the error
  // below.
  const { action, body } = isRecord(value) ? value : {};
  if (typeof action !== 'string' || (body !== undefined && typeof body !== 'string'))
    throw new Error(`Invalid coordinator handoff presentation for thread ${threadId}`);
  return {
    action: validateBoundedString(action, 'Coordinator handoff action', 1, MAX_PRESENTED_ACTION),
    ...(body !== undefined && { body: validateBoundedString(body, 'Coordinator handoff body', 1, MAX_PRESENTED_BODY) }),
  };
}
