import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PermissionReply } from '../../../lib/types/permission.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { TurnElsewhere } from '../../drivers/elsewhere.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import { findHarness } from '../../agents/harness-catalog.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { startRequestCountdown } from '../../chat/chat-engine/cards/card-timer.ts';
import { policySummary } from '../../chat/chat-engine/cards/lasting-approvals.ts';
import {
  programsReason,
  programsRequest,
  withdrawnReason,
} from '../../chat/chat-engine/cards/project-programs-card.ts';
import { forbiddenBy, unallowedPrograms } from '../../drivers/project-program-files.ts';
import { ProjectPrograms } from '../../drivers/project-programs.ts';
import { readFileThere } from '../client/files-there.ts';
import type { VantleService } from '../client/vantle-service.ts';

/** What a machine says of a file that is missing, or that it does not read, such as a link out of the project. */
const UNREADABLE = /\bE(?:ACCES|ISDIR|LOOP|NOENT|NOTDIR|PERM)\b|symbolic link/;

type ProjectFilesUse = Pick<TurnElsewhere, 'loadsProject' | 'forbidden'>;

interface OpenCard {
  thread: Thread;
  request: PermissionRequest;
  answer(reply: PermissionReply): void;
}

/** Asks before a turn whether its harness may start what the project's own files on the Vantle name. */
export class ProgramCards {
  readonly #engine: ChatEngine;
  readonly #service: Pick<VantleService, 'workspace'>;
  readonly #open = new Map<string, OpenCard>();

  constructor(engine: ChatEngine, service: Pick<VantleService, 'workspace'>) {
    this.#engine = engine;
    this.#service = service;
  }

  ofThread(threadId: string): PermissionRequest[] {
    return [...this.#open.values()].filter(({ thread }) => thread.id === threadId).map(({ request }) => request);
  }

  /** False when no such card is open. */
  answer(projectId: string, requestId: string, reply: PermissionReply): boolean {
    const card = this.#open.get(requestId);
    if (card?.thread.projectId !== projectId) return false;
    card.answer(reply);
    return true;
  }

  /** What the project's files there may do in a turn. Fails when the harness can't work without what was refused. */
  async ask(thread: Thread, settings: ThreadSettings, root: string, signal: AbortSignal): Promise<ProjectFilesUse> {
    const { vantleId = '', harnessId = DEFAULT_AGENT_ID, permissionLevel = 'auto_review' } = settings;
    if (isUnrestrictedLevel(permissionLevel)) return { loadsProject: true, forbidden: [] };
    const { storage, state } = this.#engine;
    const allowed = new ProjectPrograms(storage);
    const there = `${vantleId}:${root}`;
    const look = () => this.#service.workspace(vantleId, { operation: 'programs', root, harnessId });
    const rules = forbiddenBy(harnessId, root, (path) => this.#read(vantleId, root, path));
    const [found, withdrawn] = await Promise.all([look(), allowed.withdrawn(harnessId, there, rules)]);
    const use = async (loadsProject: boolean) => ({
      loadsProject,
      forbidden: await allowed.forbidden(harnessId, there, rules),
    });
    // What was allowed for good on this computer holds for the same files there.
    const here = (await state.projectManager.getProject(thread.projectId))?.path ?? '';
    const isAllowedFor = (folder: string) => allowed.isAllowed(harnessId, folder, found.fingerprint);
    const mayLoad = found.programs.length === 0 || (await isAllowedFor(there)) || (await isAllowedFor(here));
    if (mayLoad && withdrawn.length === 0) return use(true);

    const name = findHarness(harnessId)?.name ?? harnessId;
    // Single instructions are left out on this computer only.
    const worksWithoutThem =
      elsewhereOf(harnessId)?.leavesOutPrograms === true && !found.programs.some(({ reads }) => reads);
    const request = programsRequest(thread.sessionId ?? '', {
      programs: [...(mayLoad ? [] : found.programs), ...withdrawn],
    });
    const asked = JSON.stringify([harnessId, there, mayLoad || found.fingerprint, withdrawn]);
    if (state.rejectedPrograms.get(thread.id) === asked) return use(mayLoad);
    const reason = mayLoad ? withdrawnReason(name) : programsReason(name, worksWithoutThem);
    const policy = policySummary(request, { risk: 'high', reason, scope: { projectRoot: root, paths: [] } });
    const { reply, isUsers } = await this.#ask(thread, { ...request, policy }, signal);
    signal.throwIfAborted();
    if (reply === 'reject' && isUsers && (mayLoad || worksWithoutThem)) state.rejectedPrograms.set(thread.id, asked);
    if (reply !== 'reject') await allowed.letGo(harnessId, there, withdrawn, reply === 'always');
    if (mayLoad) return use(true);
    if (reply === 'always') await allowed.allowAlways(harnessId, there, found.fingerprint);
    // Another agent may have changed the files while the card was open.
    const isAllowed = reply !== 'reject' && (await look()).fingerprint === found.fingerprint;
    if (!isAllowed && !worksWithoutThem) throw new Error(unallowedPrograms(name));
    return use(isAllowed);
  }

  #read(vantleId: string, root: string, path: string): Promise<string> {
    return readFileThere(this.#service, vantleId, root, path).then(String, (error: unknown) => {
      if (!UNREADABLE.test(errorText(error))) throw error;
      return '';
    });
  }

  /** A card that nobody answers in time is rejected. */
  async #ask(
    thread: Thread,
    request: PermissionRequest,
    signal: AbortSignal,
  ): Promise<{ reply: PermissionReply; isUsers: boolean }> {
    const { id: requestId, sessionId } = request;
    const { promise, resolve } = Promise.withResolvers<{ reply: PermissionReply; isUsers: boolean }>();
    const refuse = (): void => resolve({ reply: 'reject', isUsers: false });
    signal.addEventListener('abort', refuse, { once: true });
    if (signal.aborted) return { reply: 'reject', isUsers: false };
    const harnessId = thread.settings?.harnessId ?? DEFAULT_AGENT_ID;
    this.#open.set(requestId, { thread, request, answer: (reply) => resolve({ reply, isUsers: true }) });
    this.#engine.units.turns.handleDriverEvent(harnessId, { type: 'permission.asked', sessionId, permission: request });
    const place = { projectId: thread.projectId, threadId: thread.id };
    startRequestCountdown(this.#engine, place, request, () => this.#open.has(requestId), refuse).catch(refuse);
    const answer = await promise;
    this.#open.delete(requestId);
    this.#engine.broadcast({ type: 'permission.replied', sessionId, requestId, reply: answer.reply });
    // Only a thread at work is shown as failed when its turn can't start, and one that was stopped is not at work again.
    if (!signal.aborted) await this.#engine.threadManager.setStatus(thread.projectId, thread.id, 'executing');
    return answer;
  }
}
