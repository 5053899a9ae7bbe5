/*
 * Holds a turn while its user decides what to do about an image that could not be described. A
 * request puts a card into the engine's map of pending decisions, starts a countdown and returns a
 * promise; a reply, the countdown's end or an outside settlement takes the card out again and
 * resolves that promise. Cards are grouped by session, so one reply or one timeout ends the wait
 * of all of them. The watchdog is off while a card waits, and is started again before the answers
 * of a reply or a timeout are handed out.
 */
import { uuidv7 } from '../../../../lib/ids.ts';
import type { AgentProviderIssueKind } from '../../../../lib/providers/provider-issue.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import { IMAGE_DESCRIPTOR_ACTIONS } from '../../../../lib/types/tools/image-descriptor.ts';
import type { ImageDescriptorAction, ImageDescriptorCard } from '../../../../lib/types/tools/image-descriptor.ts';
import type { ThreadModelSelection } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { validateModelSelection } from '../../../ipc/validation/thread-input.ts';
import { buildImageDescriptorReplacement } from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type { DescriptorImage } from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import { reportAutoAnswer, resumeStatusOf, resumeThread } from '../cards/card-thread.ts';
import { isCutShort } from '../turns/stops.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { DescriptorRequest } from './image-descriptor-runs.ts';
import { startSessionWatchdog } from '../sessions/session-watchdog.ts';
import { startCountdown, stopCountdown, touchUserActivity } from '../cards/card-timer.ts';

export type ImageDescriptorAnswer =
  | { action: 'retry'; selection?: ThreadModelSelection }
  | { action: 'pick_image'; image: DescriptorImage }
  /** Chosen by the user, or because nobody answered. */
  | { action: 'ignore'; isChosen?: true };

/** A description that waits for its user. */
export interface PendingImageDescriptorDecision {
  request: ImageDescriptorCard;
  /**
   * The turn that was active when the card was raised; undefined if none was.
   */
  turnId: string | undefined;
  /**
   * Worked out before the thread is set to awaiting_approval, so that it can go back to where it
   * was.
   */
  resumeStatus: ThreadStatus;
  timer?: ReturnType<typeof setTimeout>;
  /**
   * Ends the wait of the run that raised the card. Taking the card out of the map first is what
   * keeps this to one call.
   */
  resolve(answer: ImageDescriptorAnswer): void;
}

/** Several descriptions of one turn may fail together; they share the card that is shown, and its answer. */
export async function requestImageDescriptorDecision(
  host: ChatEngine,
  { projectId, threadId, sessionId, images }: DescriptorRequest,
  failed: ThreadModelSelection | undefined,
  error: string,
  kind: AgentProviderIssueKind,
  imageId?: string,
): Promise<ImageDescriptorAnswer> {
  const { state, units, threadManager, sessionRegistry } = host;
  const thread = await threadManager.getThread(projectId, threadId);
  // The turn may have been stopped while the thread was read; then no card is made at all.
  if (isCutShort(host, sessionId)) return { action: 'ignore' };
  // Waiting for a person is silence too, and must not pass for a stall. resumeTurn starts the
  // watchdog again.
  host.state.sessionWatchdogs.delete(sessionId);
  state.harnessIdle.markActive(projectId, sessionRegistry.get(sessionId)?.driverId);
  // A worker's card is shown in its coordinator's thread, with the worker's title on it. threadId
  // still names the worker's own thread.
  const isWorker = thread?.assignmentRole === 'worker' && thread.coordinatorThreadId !== undefined;
  const selection = units['media-visual'].rememberedSelection(threadId) ?? failed;
  const requestingModel = units['runtime-agents'].visionReportModel(thread?.settings);
  // Must be read before this card enters the map, or it would count itself and no card would ever
  // be first.
  const isFirst = decisionsOf(host, sessionId).length === 0;
  const request: ImageDescriptorCard = {
    id: uuidv7(),
    sessionId,
    projectId,
    threadId,
    surfaceThreadId: isWorker ? (thread.coordinatorThreadId ?? threadId) : threadId,
    error,
    kind,
    imageCount: images.length,
    createdAt: Date.now(),
    ...(isWorker && { workerTitle: thread.title }),
    ...(selection && { selection }),
    ...(imageId !== undefined && { imageId }),
    ...(requestingModel && { requestingModel }),
  };
  const answer = Promise.withResolvers<ImageDescriptorAnswer>();
  const turnId = sessionRegistry.get(sessionId)?.activeTurnId;
  const resumeStatus = resumeStatusOf(host, request, thread?.status);
  const card: PendingImageDescriptorDecision = { request, turnId, resumeStatus, resolve: answer.resolve };
  // Registered before the next await, so that a stop during that wait finds the card and can
  // settle it.
  state.pendingImageDescriptorDecisions.set(request.id, card);
  // Compares the object itself, so it turns false as soon as the card has been taken out by
  // anyone.
  const isCurrent = () => state.pendingImageDescriptorDecisions.get(request.id) === card;
  const timeoutMs = await units.questions.pendingQuestionTimeoutMs();
  // The turn then goes on without the description.
  startCountdown(host, {
    card,
    sessionId,
    requestId: request.id,
    timeoutMs,
    isCurrent,
    deadline: () => request.expiresAt,
    setDeadline: (expiresAt) => {
      if (expiresAt === undefined) delete request.expiresAt;
      else request.expiresAt = expiresAt;
    },
    expire: () => {
      expire(host, request).catch((cause: unknown) => host.log.error('An image card could not expire:', cause));
    },
  });
  // A stop may have settled it.
  if (isCurrent())
    await threadManager.setStatus(projectId, threadId, 'awaiting_approval', { read: false }).catch(() => {});
  // Asked once more, because setting the status was another wait. Later cards of the session stay
  // unannounced: with two failures the user sees one card, and its answer settles both.
  if (isFirst && isCurrent())
    host.broadcast({ type: 'imageDescriptor.error', sessionId, projectId, threadId: request.surfaceThreadId, request });
  // Resolved by settle alone and never rejected; a card dropped from the map without settle would
  // leave the run waiting for good.
  return answer.promise;
}

export interface ImageDescriptorReply {
  projectId: string;
  threadId: string;
  requestId: string;
  /**
   * Unknown until it has been matched against the list of actions; the same goes for the
   * selection, which is validated before use.
   */
  action: unknown;
  selection?: unknown;
  imagePath?: string | undefined;
}

/** One answer settles all cards of the turn. A late one is no failure, and what it says of a model still counts. */
export async function replyImageDescriptor(host: ChatEngine, reply: ImageDescriptorReply): Promise<void> {
  const { state, units, log } = host;
  const { projectId, threadId, requestId } = reply;
  touchUserActivity(host);
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  validateEntityId(
    validateBoundedString(requestId, 'Image descriptor request ID', 1, 256),
    'Image descriptor request ID',
  );
  const action = IMAGE_DESCRIPTOR_ACTIONS.find((known) => known === reply.action);
  if (!action) throw new TypeError('Invalid image descriptor reply');
  const found = state.pendingImageDescriptorDecisions.get(requestId);
  // Matched by the thread that shows the card: for a worker that is the coordinator's id. A reply
  // with any other thread or project is handled like a late one.
  const card = found?.request.projectId === projectId && found.request.surfaceThreadId === threadId ? found : undefined;
  // Comes before the check for a missing card, since the report about the model holds even when
  // the card is gone.
  if (action === 'false_positive') await reportVision(host, reply, found?.request, card === undefined);
  const selection =
    action === 'retry' && reply.selection ? validateModelSelection(reply.selection, 'Image descriptor') : undefined;
  if (!card) return log.dev(`Ignoring reply for settled image descriptor request: ${requestId}`);

  const { imageId, sessionId } = card.request;
  let image: DescriptorImage | undefined;
  // The replacement is built while the card is still pending. If the path cannot be read this
  // throws, and the user can answer the same card again.
  if (action === 'pick_image') {
    if (imageId === undefined) throw new Error('This image descriptor request has no failed image to replace');
    image = await buildImageDescriptorReplacement(reply.imagePath, imageId);
  }
  // Stored under the thread that asked, not the one that shows the card, because the next run
  // looks it up by its own thread id.
  if (selection) units['media-visual'].rememberSelection(card.request.projectId, card.request.threadId, selection);
  const group = takeDecisions(host, sessionId);
  // The thread is resumed before any promise is resolved, so that the waiting runs go on in a turn
  // that is watched and has its status back.
  await resumeTurn(host, card);
  for (const member of group) {
    // A picked file replaces one image only. With cards for images 1 and 2 and a file picked for
    // 1, the card for 2 is settled as ignored, without the mark that the user chose so.
    const isAnswered = member === card || action !== 'pick_image';
    settle(
      host,
      member,
      isAnswered ? action : 'ignore',
      isAnswered ? answerOf(action, selection, image) : { action: 'ignore' },
    );
  }
}

/** Without a word to whoever raised the card but that nobody helps. */
export function settleImageDescriptorDecision(host: ChatEngine, decision: PendingImageDescriptorDecision): void {
  stopCountdown(decision);
  host.state.pendingImageDescriptorDecisions.delete(decision.request.id);
  settle(host, decision, 'ignore', { action: 'ignore' });
}

export function decisionsOf({ state }: ChatEngine, sessionId: string): PendingImageDescriptorDecision[] {
  return [...state.pendingImageDescriptorDecisions.values()].filter(({ request }) => request.sessionId === sessionId);
}

async function expire(
  host: ChatEngine,
  { id, sessionId, projectId, surfaceThreadId, error }: ImageDescriptorCard,
): Promise<void> {
  const card = host.state.pendingImageDescriptorDecisions.get(id);
  if (!card) return;
  // Taken before the report is awaited, so that a reply arriving meanwhile finds no card and
  // counts as late.
  const group = takeDecisions(host, sessionId);
  await reportAutoAnswer(host, {
    id,
    kind: 'image-descriptor',
    outcome: 'ignored',
    projectId,
    threadId: surfaceThreadId,
    at: Date.now(),
    entries: [{ prompt: error, options: ['Retry', 'Pick new image', 'Ignore'], picked: 'Ignore' }],
  });
  await resumeTurn(host, card);
  // Without isChosen, so that the run can tell the asking model that nobody answered.
  for (const decision of group) settle(host, decision, 'ignore', { action: 'ignore' });
}

/** All of them before any is answered, so that each is answered once. */
function takeDecisions(host: ChatEngine, sessionId: string): PendingImageDescriptorDecision[] {
  const group = decisionsOf(host, sessionId);
  for (const card of group) {
    stopCountdown(card);
    host.state.pendingImageDescriptorDecisions.delete(card.request.id);
  }
  return group;
}

async function resumeTurn(host: ChatEngine, card: PendingImageDescriptorDecision): Promise<void> {
  startSessionWatchdog(host, card.request.sessionId);
  await resumeThread(host, card.request, card);
}

/**
 * Announces the end in the thread that shows the card, then releases the waiting run. It does not
 * touch the map; callers remove the card beforehand.
 */
function settle(
  host: ChatEngine,
  { request, resolve }: PendingImageDescriptorDecision,
  action: ImageDescriptorAction,
  answer: ImageDescriptorAnswer,
): void {
  const { id, sessionId, projectId, surfaceThreadId } = request;
  host.broadcast({
    type: 'imageDescriptor.resolved',
    sessionId,
    projectId,
    threadId: surfaceThreadId,
    requestId: id,
    action,
  });
  resolve(answer);
}

function answerOf(
  action: ImageDescriptorAction,
  selection: ThreadModelSelection | undefined,
  image: DescriptorImage | undefined,
): ImageDescriptorAnswer {
  // Without a selection, retry means the model that was used last.
  if (action === 'retry') return { action, ...(selection && { selection }) };
  // false_positive ends here as well: for this request it is a chosen ignore, while reportVision
  // has recorded the model for later turns.
  return image ? { action: 'pick_image', image } : { action: 'ignore', isChosen: true };
}

/** The user knows that the model sees; from now on it gets the images themselves. */
async function reportVision(
  host: ChatEngine,
  { projectId, threadId }: ImageDescriptorReply,
  request: ImageDescriptorCard | undefined,
  isStale: boolean,
): Promise<void> {
  // The thread's present settings stand in only when no matching card is left; a failed lookup
  // counts as no settings.
  const settings = isStale
    ? (await host.threadManager.getThread(projectId, threadId).catch(() => undefined))?.settings
    : undefined;
  const model = request?.requestingModel ?? host.units['runtime-agents'].visionReportModel(settings);
  if (!model) throw new Error('This report needs the model that was executing the turn');
  await host.storage.addVisionModel(model.modelId);
  // Logged and not thrown: by now the model is already recorded in storage, so the reply can still
  // go through.
  await host.state.baseUrlProviders
    ?.markModelVisionCapable(model.harnessId, model.providerId, model.modelId)
    .catch((error: unknown) => host.log.error("The model could not be marked in its harness's own file:", error));
  host.log.info('Vision capability recorded from user report', model);
}
