import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { findAgent } from '../../../../lib/agents.ts';
import { PermissionRequestGoneError } from '../../../../lib/driver-errors.ts';
import { messageId } from '../../../../lib/ids.ts';
import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import type {
  PermissionAskedEvent,
  PermissionRepliedEvent,
  PermissionRequest,
} from '../../../../lib/types/agent-event.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { BrowserActionReview } from '../../../../lib/types/browser/browser-agent.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { PendingPermission } from '../../../../lib/types/pending-permission.ts';
import {
  EMPTY_FOLDER_PERMISSION,
  PERMISSION_REPLIES,
  PLAN_PERMISSION,
  PROJECT_PROGRAMS_PERMISSION,
} from '../../../../lib/types/permission.ts';
import type { PermissionAnswer, PermissionDecision, PermissionReply } from '../../../../lib/types/permission.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRecord, validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { isRemoteVantleId, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { isLedByUser, isPawnThread } from '../../../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import { DEFAULT_APPROVAL_TTL_MS, PermissionPolicy } from '../../../drivers/permissions/permission-policy.ts';
import { policyRequestOf } from '../../../drivers/permissions/policy-request.ts';
import { reportExpiredPermission, resumeStatusOf, resumeThread, showAsking, sideChatOf } from './card-thread.ts';
import { startCountdown, stopCountdown, touchUserActivity } from './card-timer.ts';
import { chatPermissionScope } from './chat-permission-scope.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { EngineUnit } from '../engine-unit.ts';
import { LastingApprovals, policySummary } from './lasting-approvals.ts';
import { awaitEndedTurn } from '../turns/idle-signals.ts';
import { isCutShort, stopSession } from '../turns/stops.ts';
import { closeCards } from '../sessions/session-end.ts';
import { noteAddresses, noteAnswer, permissionHistory } from './permission-history.ts';
import { recordPermissionDecision } from './permission-log.ts';
import { reviewReplaced } from './replaced-files.ts';
import {
  confinementRefusal,
  isGatewayRequest,
  lostLettersRefusal,
  missingFolderRefusal,
  savedSinceRefusal,
  tempFolderRefusal,
} from './permission-request.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import { dropSessionCreations, trackAskedCreations, trackToolCreations } from '../changes/tool-creations.ts';
import { followAnswer, followEdit } from '../changes/turn-watch.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';

/** Only the user may release what is critical; an agent that speaks for them may not. */
export type PermissionDecider = 'user' | 'agent';

const SENSITIVE_FILES = 'bundled-pi-sensitive-files';
/** Of whatever risk. */
const FOR_THE_USER: readonly string[] = [SENSITIVE_FILES, PROJECT_PROGRAMS_PERMISSION, EMPTY_FOLDER_PERMISSION];
const DEFAULT_CARD_TIMEOUT_MS = 300_000;
const MINUTE_MS = 60_000;
const RELEASES_PER_TURN = 8;
/** Who decided what the user had allowed before. */
const ALLOWED_FOR_GOOD = 'user:always';
const TIMED_OUT = 'policy:timeout';

/** Guarded actions of agents: judged by the policy, else put before the user. */
export class ChatEnginePermissions extends EngineUnit {
  /** Requests that nobody has judged yet. Their harness may take them back meanwhile. */
  readonly #unjudged = new Set<PermissionRequest>();

  /**
   * Tells the pages itself. A harness that cannot be served is refused, so that it never waits for ever; only a browser action
   * fails back to its caller.
   */
  async handlePermissionAsked(
    driverId: string,
    { permission: request }: PermissionAskedEvent,
    driver?: AgentDriver,
    settleBrowserAction?: PendingPermission['settleBrowserAction'],
    review?: BrowserActionReview,
  ): Promise<void> {
    const session = rootRecordOf(this.host, request.sessionId);
    this.#unjudged.add(request);
    try {
      if (!session) throw new Error(`No conversation runs this session: ${request.sessionId}`);
      await this.#takeIn(session, request, { driverId, driver, settleBrowserAction, review });
    } catch (error) {
      if (settleBrowserAction) throw error;
      this.host.log.error('Permission request failed:', error);
      const card = this.cardOf(request, driver);
      if (card) this.dropPendingPermission(card);
      await this.#refuse(session, request, driver ?? driverForRuntime(this.host, driverId, session?.accountId));
    } finally {
      this.#unjudged.delete(request);
    }
  }

  /** It never gets a card. */
  forgetUnjudged({ requestId, sessionId }: PermissionRepliedEvent): void {
    for (const request of this.#unjudged)
      if (request.id === requestId && request.sessionId === sessionId) this.#unjudged.delete(request);
  }

  /** Without a card. */
  async #refuse(
    session: SessionRecord | undefined,
    request: PermissionRequest,
    driver: AgentDriver | undefined,
  ): Promise<void> {
    await driver
      ?.replyPermission(session?.projectPath ?? '', request.id, 'reject', undefined, request.sessionId)
      .catch((failure: unknown) => this.host.log.dev('Refusing a permission request failed:', failure));
  }

  async #takeIn(
    session: SessionRecord,
    request: PermissionRequest,
    {
      driverId,
      driver,
      settleBrowserAction,
      review,
    }: {
      driverId: string;
      driver?: AgentDriver;
      settleBrowserAction?: PendingPermission['settleBrowserAction'];
      review?: BrowserActionReview;
    },
  ): Promise<void> {
    const { state, threadManager, handledIdleSessions } = this.host;
    // The next turn may begin before the card is there.
    const turnId = session.activeTurnId;
    await awaitEndedTurn(this.host, session.sessionId);
    const policy = await this.#judge(session, request, review);
    const damage =
      turnId === undefined || isRemoteVantleId(session.activeTurnVantleId)
        ? undefined
        : (missingFolderRefusal(request, session.projectPath) ??
          (await lostLettersRefusal(request, session.projectPath)) ??
          savedSinceRefusal(request, session));
    const confinement =
      damage ?? (session.writableFolders && confinementRefusal(request, session.projectPath, session.writableFolders));
    const refusal =
      confinement ?? (policy.approved || settleBrowserAction ? undefined : await this.#refusalOf(session, request));
    const isAllowedForGood = await this.#isAllowedForGood({ session, request, policy });
    const thread = await threadManager.getThread(session.projectId, session.threadId);
    if (!this.#unjudged.has(request)) return;
    if (isCutShort(this.host, session.sessionId)) {
      if (settleBrowserAction) return settleBrowserAction(false);
      return this.#refuse(session, request, driver ?? driverForRuntime(this.host, driverId, session.accountId));
    }
    const known = this.cardOf(request, driver);
    if (known && isDeepStrictEqual(known.request, { ...request, id: known.request.id, policy: known.request.policy })) {
      return this.host.broadcast({ type: 'permission.asked', sessionId: request.sessionId, permission: known.request });
    }
    // A harness uses an id again once it has given up the request before.
    if (known) this.#retract(known);

    const { status = 'executing' } = thread ?? {};
    // On a full disk the end of the turn is written later.
    const isOver = handledIdleSessions.has(session.sessionId) && isThreadBusyStatus(status);
    const card: PendingPermission = {
      request: {
        ...request,
        id: state.cardIds.take(request.id),
        policy: policySummary(request, policy),
      },
      harnessRequestId: request.id,
      session,
      driverId,
      policy,
      turnId,
      resumeStatus: resumeStatusOf(this.host, session, isOver ? 'completed' : status),
      ...(driver && { driver }),
      ...(settleBrowserAction && { settleBrowserAction }),
    };
    const asksItself = isGatewayRequest(request, state.gatewayToolNames ?? new Set());
    if (!confinement && (policy.approved || asksItself))
      return this.#grant(card, asksItself ? 'gateway' : `policy:${policy.decision}`);
    if (refusal !== undefined) {
      await this.#tellDriver(card, this.#driverOf(card), 'reject', refusal);
      return recordPermissionDecision(
        this.host,
        card,
        'reject',
        damage ? 'policy:damage' : confinement ? 'policy:own-folders' : 'policy:temporary-folder',
      );
    }
    if (isAllowedForGood) return this.#grant(card, ALLOWED_FOR_GOOD);
    state.pendingPermissions.set(card.request.id, card);
    await this.#surfaceForApproval(card);
  }

  /** What nobody needs to decide: the agent learns at once where else to work. */
  async #refusalOf(session: SessionRecord, request: PermissionRequest): Promise<string | undefined> {
    const { allowedPaths, scratchPaths, workspaceRoots } = await chatPermissionScope(this.host, session);
    return tempFolderRefusal(request, [session.projectPath, ...allowedPaths, ...scratchPaths, ...workspaceRoots]);
  }

  async #isAllowedForGood({
    request,
    session,
    policy,
  }: Pick<PendingPermission, 'request' | 'session' | 'policy'>): Promise<boolean> {
    if (policy.approved || policySummary(request, policy).always === undefined) return false;
    return new LastingApprovals(this.host.storage).covers(conversationOf(this.host, session), { request, session });
  }

  /** For a turn on another machine, whose service answers its harness and keeps the cards. */
  async judgeRemote(session: SessionRecord, request: PermissionRequest): Promise<PermissionDecision> {
    const policy = await this.#judge(session, request);
    const { driverId } = session;
    const isAllowedForGood = await this.#isAllowedForGood({ session, request, policy });
    if (!policy.approved && !isAllowedForGood) return policy;
    const decider = isAllowedForGood ? ALLOWED_FOR_GOOD : `policy:${policy.decision}`;
    await recordPermissionDecision(this.host, { request, session, driverId, policy }, 'once', decider);
    return { ...policy, approved: true };
  }

  /** From now on nothing that its card names is asked for again in its conversation. */
  async allowForGood({ request, session }: Pick<PendingPermission, 'request' | 'session'>): Promise<void> {
    const { risk, always } = request.policy ?? {};
    if (risk === 'critical') throw new Error('Critical permissions cannot be approved permanently');
    if (always === undefined) throw new Error('This action can only be allowed once');
    await new LastingApprovals(this.host.storage).add(conversationOf(this.host, session), { request, session });
  }

  /** Agents ask for several things at a time, and one answer may hold for more than one. */
  async #releaseAllowed({ session }: PendingPermission): Promise<void> {
    const conversation = conversationOf(this.host, session);
    for (const card of this.host.state.pendingPermissions.values()) {
      if (conversationOf(this.host, card.session) === conversation && (await this.#isAllowedForGood(card)))
        await this.#settle(card, 'once', ALLOWED_FOR_GOOD);
    }
  }

  async #judge(
    root: SessionRecord,
    request: PermissionRequest,
    review?: BrowserActionReview,
  ): Promise<PermissionDecision> {
    const { permissionLevel = root.permissionLevel } = this.host.state.childSessions.get(request.sessionId) ?? {};
    const session = { ...root, permissionLevel };
    const replaced = new Set<string>();
    const { input } = request.metadata;
    const policy = await this.#policyOf(session, {
      askingSession: request.sessionId,
      onReplaced: (path) => replaced.add(path),
      mayOutliveTurn: isRecord(input) && input['run_in_background'] === true,
    });
    const asked = policyRequestOf(request);
    const decision = policy.evaluate(asked);
    if (!worksElsewhere(session))
      trackAskedCreations(this.host.state, request, asked.commands ?? [], session.projectPath);
    if (decision.approved) await noteAddresses(this.host, session.threadId, asked);
    const thread = this.host.threadManager.findThread(session.threadId);
    // Whoever lets an agent do anything has not agreed to a plan yet. Nobody reads those of other threads first.
    if (decision.approved && request.permission === PLAN_PERMISSION && thread && isLedByUser(thread))
      return { ...decision, approved: false, goesOn: true };
    if (review) return reviewedDecision(decision, session, request, review);
    if (!decision.approved || isUnrestrictedLevel(session.permissionLevel)) return decision;
    // Which programs write to files there isn't known here.
    if (worksElsewhere(session)) return decision;
    if (findAgent(session.driverId)?.replacesFiles && asked.commands?.length === 0 && decision.risk !== 'low')
      for (const path of asked.paths ?? []) replaced.add(resolve(session.projectPath, path));
    const loss = await reviewReplaced(session.projectPath, replaced);
    return loss ? reviewedDecision(decision, session, request, loss) : decision;
  }

  async #policyOf(
    session: SessionRecord,
    {
      askingSession = session.sessionId,
      onReplaced,
      mayOutliveTurn = false,
    }: { askingSession?: string; onReplaced?: (path: string) => void; mayOutliveTurn?: boolean } = {},
  ): Promise<PermissionPolicy> {
    const [scope, config, history] = await Promise.all([
      chatPermissionScope(this.host, session),
      this.host.storage.getConfig(),
      permissionHistory(this.host, session, mayOutliveTurn),
    ]);
    return new PermissionPolicy({
      projectRoot: session.projectPath,
      mode: session.permissionLevel,
      runsHere: !worksElsewhere(session),
      ...scope,
      ...history,
      ...(onReplaced && { onReplaced }),
      agentCreatedPaths: this.host.state.agentCreatedFiles.get(askingSession) ?? [],
      sensitiveFileProtectionEnabled: config.bundledPiSensitiveFileProtectionEnabled,
      guardsSecretFiles: findAgent(session.driverId)?.guardsSecretFiles === true,
    });
  }

  /** What a turn is sent with as its `judge`. */
  async judgeOf(sessionId: string): Promise<(request: PermissionRequest) => boolean> {
    const session = rootRecordOf(this.host, sessionId);
    if (!session) return () => false;
    const { driverId, projectPath, writableFolders, threadId } = session;
    const judge = await this.#policyOf(session);
    const passed = new Set<string>();
    return (request) => {
      if (writableFolders && confinementRefusal(request, projectPath, writableFolders)) return false;
      const asked = policyRequestOf(request);
      const policy = judge.evaluate(asked);
      if (policy.approved && !passed.has(request.id)) {
        passed.add(request.id);
        void noteAddresses(this.host, threadId, asked);
        void recordPermissionDecision(
          this.host,
          { request, session, driverId, policy },
          'once',
          `policy:${policy.decision}`,
        );
      }
      return policy.approved;
    };
  }

  async #grant(card: PendingPermission, decider: string): Promise<void> {
    if (card.settleBrowserAction) card.settleBrowserAction(true);
    else await this.#tellDriver(card, this.#driverOf(card), 'once');
    await recordPermissionDecision(this.host, card, 'once', decider);
  }

  async #surfaceForApproval(card: PendingPermission): Promise<void> {
    const { session, request } = card;
    if (!sideChatOf(this.host, session.sessionId)) await showAsking(this.host, session);
    if (!this.#isCurrent(card)) return;
    this.host.broadcast({ type: 'permission.asked', sessionId: request.sessionId, permission: card.request });
    await this.schedulePermissionTimeout(card);
  }

  /** An alternative instruction comes with a rejection and lets the turn go on. */
  async replyPermission(
    projectId: string,
    requestId: string,
    reply: PermissionReply,
    instruction?: string,
    decider: PermissionDecider = 'user',
  ): Promise<void> {
    if (decider === 'user') touchUserActivity(this.host);
    validateEntityId(projectId, 'Project ID');
    const id = validateEntityId(
      validateBoundedString(requestId, 'Permission request ID', 1, 256),
      'Permission request ID',
    );
    if (!PERMISSION_REPLIES.includes(reply)) throw new TypeError('Invalid permission reply');
    const alternative =
      instruction === undefined ? undefined : validateBoundedString(instruction, 'Alternative instruction', 1, 20_000);
    if (alternative !== undefined && reply !== 'reject')
      throw new TypeError('An alternative instruction must reject the requested action');
    if (await this.host.state.vantleChat?.permission(projectId, id, reply, alternative)) return;
    const card = this.host.state.pendingPermissions.get(id);
    // Another answer may be on its way already.
    if (!card || card.settling || card.session.projectId !== projectId) {
      if (alternative !== undefined) throw new Error('The agent no longer waits for this answer.');
      this.host.log.dev(`Ignoring reply for resolved permission request: ${id}`);
      return;
    }
    const needsUser = card.policy.risk === 'critical' || FOR_THE_USER.includes(card.request.permission);
    if (decider !== 'user' && reply !== 'reject' && needsUser)
      throw new Error('Only the user can approve this request');
    await this.#settle(card, reply, decider, alternative);
  }

  /** For a thread or a side chat, whose cards are its own. */
  async listPermissions(projectId: string, threadId: string): Promise<PermissionRequest[]> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const { vantleChat, pendingPermissions } = this.host.state;
    const thread = vantleChat && (await this.host.threadManager.getThread(projectId, threadId));
    if (vantleChat && thread && vantleChat.remote(thread)) return vantleChat.permissions(thread);
    return [...pendingPermissions.values()]
      .filter(
        ({ session }) =>
          session.projectId === projectId &&
          (sideChatOf(this.host, session.sessionId)?.id ?? session.threadId) === threadId,
      )
      .map(({ request }) => structuredClone(request));
  }

  /** The one way from a decided card to whoever asked. Of two answers only the first counts. */
  async #settle(card: PendingPermission, reply: PermissionReply, decider: string, alternative?: string): Promise<void> {
    if (!this.#isCurrent(card) || card.settling) return;
    card.settling = true;
    stopCountdown(card);
    try {
      await this.#deliver(card, reply, decider, alternative);
    } catch (error) {
      card.settling = false;
      await this.schedulePermissionTimeout(card);
      throw error;
    }
  }

  async #deliver(
    card: PendingPermission,
    reply: PermissionReply,
    decider: string,
    alternative: string | undefined,
  ): Promise<void> {
    const { policy, request } = card;
    if (card.settleBrowserAction) {
      if (reply === 'always') await this.allowForGood(card);
      await this.#settleBrowserAction(card, reply, decider, alternative);
      if (reply === 'always') await this.#releaseAllowed(card);
      return;
    }
    const driver = this.#driverOf(card);
    if (reply !== 'reject' && policy.approval.required && policy.approval.expiresAt <= Date.now()) {
      await this.#tellDriver(card, driver, 'reject').catch((error: unknown) => {
        if (!(error instanceof PermissionRequestGoneError)) throw error;
      });
      await recordPermissionDecision(this.host, card, 'reject', 'policy:expired');
      this.#retract(card);
      await resumeThread(this.host, card.session, card);
      throw new Error(`Permission request expired: ${request.id}`);
    }
    if (reply === 'always') await this.allowForGood(card);

    const sent = alternative === undefined && reply !== 'reject' ? 'once' : 'reject';
    // The user may have saved the file while the card stood. What another program saved is told from the call's work as that begins.
    const writesHere = sent === 'once' && !isRemoteVantleId(card.session.activeTurnVantleId);
    if (writesHere) followEdit(this.host, card.session.sessionId, request.tool?.callID);
    const refusal = writesHere ? savedSinceRefusal(request, card.session) : undefined;
    const by = decider === TIMED_OUT ? 'time' : 'user';
    await noteAnswer(this.host, card.session.threadId, policyRequestOf(request), sent, by);
    if (sent === 'once') await noteAddresses(this.host, card.session.threadId, policyRequestOf(request));
    const endsTurn = sent === 'reject' && alternative === undefined;
    const repliedAt = Date.now();
    // Its harness may end the turn before it has answered.
    const takeBack = endsTurn ? await this.#stop(card) : undefined;
    try {
      await this.#tellDriver(card, driver, refusal === undefined ? sent : 'reject', refusal ?? alternative);
    } catch (error) {
      // A harness whose turn has ended takes no answer any more, whatever it says about it.
      if (
        !(error instanceof PermissionRequestGoneError) &&
        !this.host.handledIdleSessions.has(card.session.sessionId)
      ) {
        await takeBack?.();
        throw error;
      }
      this.dropPendingPermission(card);
      await recordPermissionDecision(this.host, card, sent, `${decider}:stale-request`);
      await this.#interrupt(card, driver);
      this.host.log.dev(`Reconciled resolved permission request: ${request.id}`);
      return;
    }
    await recordPermissionDecision(this.host, card, reply, decider);
    if (refusal !== undefined) await recordPermissionDecision(this.host, card, 'reject', 'policy:damage');
    this.dropPendingPermission(card);
    if (endsTurn) return this.#interrupt(card, driver);
    this.#announceReply(card, reply);
    await resumeThread(this.host, card.session, card);
    if (reply === 'always') await this.#releaseAllowed(card);
    if (alternative !== undefined)
      await this.showAlternative(card, alternative, { isUnattended: decider === TIMED_OUT, saidAt: repliedAt });
  }

  async #settleBrowserAction(
    card: PendingPermission,
    reply: PermissionReply,
    decider: string,
    alternative?: string,
  ): Promise<void> {
    await recordPermissionDecision(this.host, card, reply, decider);
    if (!this.#isCurrent(card)) return;
    this.dropPendingPermission(card);
    await resumeThread(this.host, card.session, card);
    this.#announceReply(card, reply);
    card.settleBrowserAction?.(reply !== 'reject', alternative, reply === 'always');
  }

  /** Answers the way back. */
  async #stop({ session: { sessionId, projectId, threadId } }: PendingPermission): Promise<() => unknown> {
    const { threadManager } = this.host;
    const goOn = stopSession(this.host, sessionId);
    const thread = threadManager.findThread(threadId);
    // Whoever leads a pawn hears from this why it ends. In the user's own threads, what was said beside the card goes on.
    if (!thread || !isPawnThread(thread) || sideChatOf(this.host, sessionId)) return goOn;
    // It holds also where a full disk takes no word of it.
    await threadManager
      .markStoppedByUser(projectId, threadId)
      .catch((error: unknown) => this.host.log.error('A stop could not be noted:', { threadId }, error));
    return () => {
      goOn();
      return threadManager.clearStoppedByUser(projectId, threadId);
    };
  }

  /** The turn ends here; the user did not say what to do instead. */
  async #interrupt({ session, request }: PendingPermission, driver: AgentDriver): Promise<void> {
    const { units, threadManager } = this.host;
    const { sessionId, projectId, threadId } = session;
    stopSession(this.host, sessionId);
    this.#announceReply({ request }, 'reject');
    closeCards(this.host, sessionId);
    if (!sideChatOf(this.host, sessionId))
      // The agent stops also where a full disk takes no word of it.
      await threadManager
        // What was said beside the card opens the next turn.
        .setStatus(projectId, threadId, 'interrupted', { read: true, lastStopAt: session.watch?.since })
        .catch((error: unknown) => this.host.log.error('A stop could not be noted:', { threadId }, error));
    await units['media-visual'].abortImageDescriptorWork(sessionId, threadId);
    await driver.abort(session.projectPath, sessionId);
  }

  /** The conversation shows what the agent was told to do instead, before what it has done since. */
  async showAlternative(
    { session, request: { permission } }: Pick<PendingPermission, 'session' | 'request'>,
    alternative: string,
    { isUnattended, saidAt }: { isUnattended: boolean; saidAt: number },
  ): Promise<void> {
    const { units } = this.host;
    const id = messageId();
    const sideChat = sideChatOf(this.host, session.sessionId);
    if (sideChat) {
      units['temporary-chats'].recordTemporaryDisplayMessage(
        sideChat.id,
        session.sessionId,
        id,
        alternative,
        [],
        [],
        alternative,
      );
      units['temporary-chats'].refreshTemporaryChatExpiry(sideChat);
      return;
    }
    const transport = isUnattended
      ? [
          `The requested ${permission} action was automatically rejected:`,
          'nobody answered the permission card before its deadline.',
          'Find another way to finish the task without that action.',
          'Automatic instruction:',
        ]
      : [
          `The requested ${permission} action was rejected.`,
          `Do not perform the requested ${permission} action.`,
          'Continue seamlessly by following the user-provided alternative below.',
          'User alternative:',
        ];
    await units['messages-write'].persistOutboundMessage({
      projectId: session.projectId,
      threadId: session.threadId,
      userMessageId: id,
      text: alternative,
      transportText: [...transport, alternative].join('\n\n'),
      presentation: {
        action: `Alternative for ${permission}`,
        body: alternative,
        ...(isUnattended && { isUnattended }),
      },
      saidAt,
    });
  }

  async schedulePermissionTimeout(card: PendingPermission): Promise<void> {
    const timeoutMs = await this.#cardTimeoutMs();
    startCountdown(this.host, {
      card,
      sessionId: card.request.sessionId,
      requestId: card.request.id,
      timeoutMs,
      isCurrent: () => this.#isCurrent(card) && !card.settling,
      deadline: () => card.expiresAt,
      setDeadline: (deadline) => {
        if (deadline === undefined) delete card.expiresAt;
        else card.expiresAt = deadline;
        const { policy } = card.request;
        if (policy) card.request = { ...card.request, policy: { ...policy, expiresAt: deadline } };
      },
      expire: (waitedMs) => {
        this.#expire(card, waitedMs).catch((error: unknown) =>
          this.host.log.error('Could not expire a permission card:', error),
        );
      },
    });
  }

  async #cardTimeoutMs(): Promise<number> {
    try {
      const { questionTimeoutMs } = await this.host.storage.getConfig();
      return Number.isFinite(questionTimeoutMs) && questionTimeoutMs > 0 ? questionTimeoutMs : DEFAULT_CARD_TIMEOUT_MS;
    } catch (error) {
      this.host.log.error('Could not read the card timeout:', error);
      return DEFAULT_CARD_TIMEOUT_MS;
    }
  }

  /** Nobody ever approves in the user's place: the harness is told to find another way. */
  async #expire(card: PendingPermission, timeoutMs: number): Promise<void> {
    delete card.expiresAt;
    const { permission } = card.request;
    const minutes = Math.max(1, Math.round(timeoutMs / MINUTE_MS));
    await reportExpiredPermission(this.host, card.session, card.request);
    if (card.policy.goesOn) return this.#settle(card, 'once', TIMED_OUT);
    await this.#settle(
      card,
      'reject',
      TIMED_OUT,
      [
        `The permission card for ${permission} was automatically rejected after ${minutes} minute(s) without an answer.`,
        'Do not retry that exact action.',
        'Find another way to finish the task without it, and if nothing works, say plainly what is blocked and why.',
      ].join(' '),
    );
  }

  /** After the protection of sensitive files was switched off. */
  async refreshSensitiveFilePermissions(): Promise<void> {
    const { state, storage } = this.host;
    if ((await storage.getConfig()).bundledPiSensitiveFileProtectionEnabled !== false) return;
    const cards = [...state.pendingPermissions.values()].filter(
      ({ request }) => request.permission === SENSITIVE_FILES,
    );
    for (const [index, card] of cards.entries()) {
      if (index > 0 && index % RELEASES_PER_TURN === 0) await new Promise(setImmediate);
      if (this.#isCurrent(card) && !card.settling) await this.#releaseSensitiveFile(card);
    }
  }

  async #releaseSensitiveFile(card: PendingPermission): Promise<void> {
    const { session, request } = card;
    card.policy = new PermissionPolicy({
      projectRoot: session.projectPath,
      mode: session.permissionLevel,
      sensitiveFileProtectionEnabled: false,
      agentCreatedPaths: this.host.state.agentCreatedFiles.get(request.sessionId) ?? [],
    }).evaluate({ permission: request.permission, paths: request.patterns });
    if (!card.policy.approved) return;
    card.settling = true;
    try {
      await this.#tellDriver(card, this.#driverOf(card), 'once');
      await recordPermissionDecision(this.host, card, 'once', 'settings:sensitive-files-disabled');
    } catch (error) {
      if (!(error instanceof PermissionRequestGoneError)) {
        this.host.log.error('Could not release a disabled sensitive-file check:', error);
        return;
      }
    } finally {
      card.settling = false;
    }
    this.dropPendingPermission(card);
    this.#announceReply(card, 'once');
    await resumeThread(this.host, session, card);
  }

  /** Drops the card without an answer to its harness. */
  dropPendingPermission(card: PendingPermission): void {
    stopCountdown(card);
    delete card.expiresAt;
    if (this.#isCurrent(card)) this.host.state.pendingPermissions.delete(card.request.id);
  }

  /** Whoever tears the session down sees to its harness and its thread. */
  clearPendingPermissionsForSession(sessionId: string): void {
    for (const card of this.#cardsOf(sessionId)) this.#retract(card);
  }

  /** The agents hear that nobody answers. Their cards stay. */
  refuseAll(sessionId: string): void {
    for (const card of this.#cardsOf(sessionId)) {
      if (card.settling || card.settleBrowserAction) continue;
      Promise.try(() => this.#tellDriver(card, this.#driverOf(card), 'reject')).catch((error: unknown) =>
        this.host.log.dev('An agent that failed takes no answer any more:', error),
      );
    }
  }

  #cardsOf(sessionId: string): PendingPermission[] {
    return [...this.host.state.pendingPermissions.values()].filter(
      ({ request, session }) => request.sessionId === sessionId || session.sessionId === sessionId,
    );
  }

  #retract(card: PendingPermission): void {
    this.dropPendingPermission(card);
    card.settleBrowserAction?.(false);
    this.#announceReply(card, 'reject');
  }

  #announceReply({ request }: Pick<PendingPermission, 'request'>, reply: PermissionReply): void {
    this.host.broadcast({ type: 'permission.replied', sessionId: request.sessionId, requestId: request.id, reply });
  }

  async #tellDriver(
    { session, request, harnessRequestId }: PendingPermission,
    driver: AgentDriver,
    reply: PermissionAnswer,
    message?: string,
  ): Promise<void> {
    await followAnswer(this.host, session.sessionId, request.tool?.callID, reply !== 'reject');
    // The user may have stopped the turn meanwhile, and a driver out of reach would still let the command run.
    if (reply !== 'reject' && isCutShort(this.host, session.sessionId))
      throw new PermissionRequestGoneError(session.sessionId, request.id, driver.name);
    return driver.replyPermission(session.projectPath, harnessRequestId, reply, message, request.sessionId);
  }

  #driverOf({ driver, driverId, session }: PendingPermission): AgentDriver {
    const answering = driver ?? driverForRuntime(this.host, driverId, session.accountId);
    if (!answering) throw new Error(`Harness driver is unavailable: ${driverId}`);
    return answering;
  }

  /** The card of a request as its harness names it. */
  cardOf(
    { id, sessionId }: Pick<PermissionRequest, 'id' | 'sessionId'>,
    driver: AgentDriver | undefined,
  ): PendingPermission | undefined {
    return [...this.host.state.pendingPermissions.values()].find(
      (card) => card.harnessRequestId === id && card.request.sessionId === sessionId && card.driver === driver,
    );
  }

  #isCurrent(card: PendingPermission): boolean {
    return this.host.state.pendingPermissions.get(card.request.id) === card;
  }

  /** Notes the files a tool is about to create, while they do not exist yet. */
  trackToolCreations(sessionId: string, part: ToolPart, projectPath: string): void {
    trackToolCreations(this.host.state, sessionId, part, projectPath);
  }

  dropSessionCreations(sessionId: string): void {
    dropSessionCreations(this.host.state, sessionId);
  }
}

/** A side chat is a conversation of its own. */
function conversationOf(host: ChatEngine, { sessionId, threadId }: SessionRecord): string {
  return sideChatOf(host, sessionId)?.id ?? threadId;
}

/** On another machine, whose files can't be looked at from here. */
const worksElsewhere = ({ sessionId, activeTurnVantleId }: SessionRecord): boolean =>
  isVantleSessionId(sessionId) || isRemoteVantleId(activeTurnVantleId);

/** The browser's own agent has looked at the action and knows more than its name tells. */
function reviewedDecision(
  decision: PermissionDecision,
  { permissionLevel }: SessionRecord,
  { permission }: PermissionRequest,
  { approved, risk, reason }: BrowserActionReview,
): PermissionDecision {
  if (isUnrestrictedLevel(permissionLevel)) return decision;
  const { scope } = decision;
  const expiresAt = Date.now() + DEFAULT_APPROVAL_TTL_MS;
  return approved
    ? {
        decision: permissionLevel,
        approved,
        risk,
        reason,
        scope,
        approval: { required: false },
        ledger: { permission, risk, decision: permissionLevel, reason, scope },
      }
    : {
        decision: 'ask',
        approved,
        risk,
        reason,
        scope,
        approval: { required: true, expiresAt },
        ledger: { permission, risk, decision: 'ask', reason, scope, expiresAt },
      };
}
