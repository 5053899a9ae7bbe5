import { dirname, join } from 'node:path';
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { deriveTitleFromText } from '../../../../lib/conversation/title-of-text.ts';
import { readableBrief } from '../../../../lib/assignment/worker-brief.ts';
import { summarizeUserMessage } from '../../../../lib/conversation/user-message-summary.ts';
import { composeBudgetedSend, estimateTextTokens } from '../../../../lib/conversation/prompt-budget.ts';
import { pathOfFileUrl } from '../../../../lib/file-url.ts';
import { featureArtifactDirectory } from '../../../../lib/slug.ts';
import { resolveThreadBoundScope } from '../../../../lib/workspace/bound-scope.ts';
import { isAssistantSetupThread } from '../../../../lib/workspace/thread-roles.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../../lib/types/scope.ts';
import { ASSISTANT_SPACE_ID } from '../../../../lib/types/thread.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { ensureFeatureSlug } from '../../../threads/feature-slug.ts';
import { pathIsAccessible } from '../../../base/stored-files.ts';
import { gitText } from '../../../git/git-runner.ts';
import { RunBaseRecorder } from '../../../git/run-receipt-service.ts';
import { followClock } from '../../../checkpoints/disk-clock.ts';
import type { TurnDispatchTimer } from '../../turn-dispatch-timer.ts';
import type { DispatchOrigin, OutboundMessage } from '../messages/chat-engine-messages-write.ts';
import { tellLeftOut } from '../messages/left-out.ts';
import type { ExecutionScope, PromptMode } from '../../prompt-assembler/prompt-assembler.ts';
import type { CalledCommand } from '../processes/chat-engine-runtime-agents.ts';
import type { ResolvedDriver } from './chat-engine-turns.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { AnswerContract } from './answer-contract.ts';
import { closeUnusedCheckpoint } from '../changes/checkpoint-finish.ts';
import { resolveProjectPath } from '../changes/turn-paths.ts';
import { askAboutEmptyFolder } from '../cards/empty-folder-card.ts';
import { askForProjectPrograms } from '../cards/project-programs-card.ts';
import { writtenConversationFile } from '../prompts/conversation-file.ts';
import { promptContextText } from '../prompts/prompt-context.ts';
import { endRequest } from '../sessions/session-end.ts';
import type { RunScopeGate } from './run-scope-gate.ts';
import {
  ARTIFACT_INSTRUCTION,
  chatFilesystemBoundaryInstruction,
  engineeringArtifactBoundaryInstruction,
  composeBrainstormSystemPrompt,
  composeTurnSystemPrompt,
  workspaceInstruction,
} from '../prompts/system-prompt.ts';
import { bindSession, threadAccountId } from '../threads/thread-session.ts';
import type { TurnRuntime } from '../threads/thread-session.ts';
import { beginDocumentTurn } from '../workflows/document-turns.ts';
import { repositoryText } from './process-ahead.ts';
import { tellOfStock } from './stock-note.ts';
import { isChat, turnAccess } from './turn-access.ts';
import { opensTurn } from './turn-boundaries.ts';
import { inBackground } from './turn-signals.ts';
import { maybeAutoCompactOnModelSwitch, publishCompactionFallback } from '../sessions/session-compaction.ts';
import { claimWorkflowOwnershipForThread } from '../workflows/workflow-drive.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { refuseIfStopped, takeOverSession, type OnItsWay } from './stops.ts';
import { getBehaviorPrompt } from '../prompts/behavior-prompt.ts';
import { promptOfSession, wholePrompt, type ToldPrompt, type TurnPrompt } from '../prompts/told-prompt.ts';
import { describePromptAttachments } from '../media/image-evidence.ts';
import { CALL } from '../processes/chat-engine-runtime-agents.ts';

const LABEL_LENGTH = 120;
const RECENT_MESSAGES = 20;
const BLIND_MODEL_NOTE =
  'The user attached an image, and the selected model may not be able to see it. Say so if the answer depends on it, and do not guess what it shows.';

/** One prompt on its way to become a turn. */
export interface DispatchRequest extends OnItsWay, OutboundMessage {
  settings: ThreadSettings;
  attachments: readonly PromptAttachment[];
  /** Those of the attachments that the context has in words. */
  described?: readonly PromptAttachment[] | undefined;
  origin: DispatchOrigin;
  /** Absent until the tagged tasks were seen to. */
  assignmentContext?: string;
  /** What the user has read of an answer that was cut off. */
  unfinishedAnswer?: string;
  contract?: AnswerContract;
  /** One of the harness's own, which runs in place of the text. */
  command?: CalledCommand | undefined;
  /** Refused instead of joining a turn that began meanwhile: what interrupts it would undo the user's newest wish. */
  onlyAtRest?: boolean;
  /** The user's words go out once more by themselves. */
  isTry?: boolean;
  /** The sender waits until the agent has the words, which may take as long as its step. */
  untilHeard?: boolean;
  /**
   * Runs when nothing comes of the prompt, before those hear of that who wait for the thread: its sender, who may be one of them,
   * hears of it by the failure.
   */
  takeBack?(error: unknown): Promise<unknown>;
  /** For an agent that is driven from here and works on another machine. */
  remote?: ResolvedDriver;
  /** Its thread reads as at work since. */
  isShown?: boolean;
  /** The id of such a turn, which belongs to this process from before its machine is prepared. */
  heldTurnId?: string;
  /** When the first of the messages was written that this one takes the place of. */
  replacesFrom?: number | undefined;
  /** Runs once the message stands in the conversation, and before an agent is asked. */
  stored?(): Promise<void>;
}

/** The prompt needs a thread at rest. */
export class TurnUnderWayError extends Error {
  override readonly name = 'TurnUnderWayError';

  constructor(message = 'The thread has begun another turn meanwhile.') {
    super(message);
  }
}

/** What may go with a prompt besides its text. */
export type PromptOptions = Partial<Omit<DispatchRequest, 'projectId' | 'threadId' | 'settings' | 'text' | 'remote'>>;

export interface PreparedTurn extends TurnRuntime {
  sessionId: string;
  /** The id of its checkpoint. */
  turnId: string;
  /** When the checkpoint had the files. */
  lookedAt?: number;
  /** What git says of the files as the checkpoint has them. */
  repository?: string | undefined;
  message: AgentMessage;
  driverText: string;
  /** What the user pointed at, which a command gets behind its name. */
  hiddenText: string;
  systemPrompt: string;
  /** What has changed for the agent, which is no part of the message. */
  news?: string | undefined;
  /** What the agent will have been told, once it has the turn. */
  knows?: ToldPrompt | undefined;
  historyRecap: string;
  allowedPrograms?: string;
  /** Names a new thread by its first message. */
  startTitle?: (sessionId: string) => void;
}

type OpenedCheckpoint = Pick<PreparedTurn, 'turnId' | 'lookedAt' | 'repository'>;

/** Stores the prompt and gathers all that its harness must know. No harness has seen the turn when this returns. */
export async function prepareTurn(
  host: ChatEngine,
  request: DispatchRequest,
  before: Thread,
  gate: RunScopeGate,
  timer: TurnDispatchTimer,
): Promise<PreparedTurn> {
  const { projectId, threadId, settings, origin } = request;
  const { units, threadManager } = host;
  if (request.contract) host.state.answerContracts.set(threadId, request.contract);
  else host.state.answerContracts.delete(threadId);
  const startTitle = await titleByFirstMessage(host, request, before);
  if (origin === 'internal') await claimThread(host, before, request);
  const message = await timer.step('storeMessage', () => storeMessage(host, request));

  const thread = await requireActiveThread(host, projectId, threadId);
  await gate.guard(thread, (parkReason) => threadManager.updateThread(projectId, threadId, { parkReason }));
  const driverId = settings.harnessId ?? DEFAULT_AGENT_ID;
  const accountId = await threadAccountId(host, thread, settings);
  const runtime = {
    ...(request.remote ?? (await host.units.turns.resolve(projectId, driverId, threadId, accountId))),
    driverId,
    accountId,
  };
  const sessionId = await timer.step('session', () => bindSession(host, thread, runtime));
  bindRecord(host, request, runtime, sessionId);
  await claimWorkflowOwnershipForThread(host, projectId, thread);
  await requireActiveThread(host, projectId, threadId);
  takeOverSession(host, sessionId, request);
  // No old wait wakes up into the user's own prompt, and every correction may be tried again.
  if (origin === 'user') endRequest(host, sessionId);
  const allowed = await timer.step('programs', () => allowPrograms(host, request, runtime, sessionId));
  await timer.step('compaction', async () => {
    // The turn would cut off the summary that the user has asked for.
    await host.state.activeCompactions.get(sessionId)?.catch(() => undefined);
    await maybeAutoCompactOnModelSwitch(host, projectId, threadId, sessionId, runtime, settings);
  });

  const images = await timer.step('images', () => describeImages(host, request, runtime.projectPath, sessionId));

  const checkpoint = timer.step('checkpoint', () =>
    openCheckpoint(host, request, thread, { projectPath: runtime.projectPath, sessionId }, message),
  );
  const prompt = timer.step('prompt', () => composePrompt(host, request, thread, runtime, sessionId, message, images));
  try {
    const [opened, composed] = await Promise.all([checkpoint, prompt, host.turnStarting.run(thread)]);
    return { ...runtime, ...composed, ...allowed, ...opened, sessionId, startTitle };
  } catch (error) {
    const closed = checkpoint.then(async ({ turnId }) => {
      if (turnId !== request.heldTurnId)
        await closeUnusedCheckpoint(host, { sessionId, projectId, threadId }, turnId, error);
    });
    await Promise.allSettled([closed, prompt]);
    await units.utilities?.cleanupTurnUtilities(sessionId);
    throw error;
  }
}

/** Before the checkpoint: what the user changes while the card waits is not the turn's. */
async function allowPrograms(
  host: ChatEngine,
  request: DispatchRequest,
  { driver }: TurnRuntime,
  sessionId: string,
): Promise<Pick<PreparedTurn, 'allowedPrograms'>> {
  const { projectId, settings, remote } = request;
  if (remote) return {};
  if (kindOfTurn(request).scope === 'project-thread')
    await askAboutEmptyFolder(host, driver, { sessionId, projectPath: await resolveProjectPath(host, projectId) });
  return askForProjectPrograms(host, driver, sessionId, turnAccess(projectId, settings));
}

interface ImagesInWords {
  evidence?: string;
  note?: string;
}

async function composePrompt(
  host: ChatEngine,
  request: DispatchRequest,
  thread: Thread,
  runtime: TurnRuntime,
  sessionId: string,
  message: AgentMessage,
  images: ImagesInWords,
): Promise<
  Pick<PreparedTurn, 'message' | 'driverText' | 'hiddenText' | 'systemPrompt' | 'news' | 'knows' | 'historyRecap'>
> {
  const { projectId, threadId, settings, contract } = request;
  const { units } = host;
  const { scope, mode } = kindOfTurn(request);
  const budget = units.transcripts.selectedModelInputBudget(
    projectId,
    settings.providerId,
    settings.modelId,
    settings.contextWindow,
  );
  const budgetContext = { selectedModelInputTokens: budget, composedTurnTokens: 0, parentTurnId: message.id };
  const plans = !request.remote && !contract && request.specAction !== 'implement';
  const document = plans ? await beginDocumentTurn(host, { thread, sessionId, settings }) : undefined;
  const turn = {
    driver: runtime.driver,
    thread,
    sessionId,
    projectPath: runtime.projectPath,
    settings,
    ...(document?.utilities && { turnUtilities: document.utilities }),
  };
  const tools = contract
    ? contract.prepareTools(turn, budgetContext)
    : units.utilities?.prepareTurnUtilities(turn, budgetContext);
  const leftOut: string[] = [];
  const texts = Promise.all([
    getBehaviorPrompt(host, {
      projectId,
      threadId,
      projectPath: runtime.projectPath,
      mode,
      settings,
      scope,
      attributionKey: message.id,
      leftOut: (what) => void leftOut.push(what),
    }),
    units.transcripts.buildHistoryRecap(projectId, threadId, runtime.driverId, budget, message.id),
    units.memory?.responseInstruction(thread),
    publishCompactionFallback(host, threadId, sessionId, runtime),
  ]);
  const told = thread.assistantId ? units['assistant-authoring']?.assistantTurnPrompt(thread) : undefined;
  // All end first: after a failure, nothing may be prepared that is not cleaned up.
  await Promise.allSettled([texts, tools, told]);
  const [[behavior, recapText, memoryInstruction], utilityInstructions, assistant] = await Promise.all([
    texts,
    tools,
    told,
  ]);
  await tellLeftOut(host, projectId, threadId, leftOut);
  const pieces = { utilityInstructions, memoryInstruction, assistantInstruction: assistant?.assistantInstruction };
  const ordinaryPrompt = async () => {
    const places = [
      placeInstruction(host, thread, runtime.projectPath, settings),
      copiedFilesInstruction(host, thread),
    ];
    const place = (await Promise.all(places)).filter(Boolean).join(' ');
    const standing = composeTurnSystemPrompt({
      ...pieces,
      behaviorPrompt: behavior.prompt,
      behaviorMode: mode,
      assignmentCoordinatorSystemPrompt: await units.assignment?.assignmentCoordinatorUserTurnPrompt(
        thread,
        request.origin,
      ),
      ...(scope === 'project-thread' && { chatPrompt: ARTIFACT_INSTRUCTION }),
      ...(mode === 'implement' &&
        scope === 'project-thread' && { engineeringPrompt: await documentsInstruction(host, thread) }),
    });
    const now = { standing, memory: behavior.memory, place };
    if (!runtime.driver.capabilities.nativeResume) return { systemPrompt: wholePrompt(now) };
    return promptOfSession(host.state.toldPrompts.get(sessionId), now);
  };
  const plannedPrompt =
    document &&
    composeBrainstormSystemPrompt({
      ...pieces,
      behaviorPrompt: [behavior.prompt, behavior.memory].filter(Boolean).join('\n\n'),
      imageDescriptorNote: images.note,
      ...document.prompt,
    });
  const contractPrompt = contract && [contract.systemPrompt, utilityInstructions].filter(Boolean).join('\n\n');
  const given = contractPrompt ?? plannedPrompt;
  const { systemPrompt, knows, ...prompt }: TurnPrompt =
    given === undefined ? await ordinaryPrompt() : { systemPrompt: given };
  // A told conversation ends with what was not finished.
  const news = [recapText === '' && request.unfinishedAnswer, prompt.news].filter(Boolean).join('\n\n');
  const hiddenText = (
    request.command
      ? [promptContextText({ ...request, assignmentContext: undefined }), images.evidence]
      : [given === undefined && images.note, promptContextText(request), assistant?.hiddenContext, images.evidence]
  )
    .filter(Boolean)
    .join('\n\n');
  const sent = composeBudgetedSend({
    userText: request.text,
    systemPrompt,
    hiddenText,
    recapText,
    systemReserveTokens: estimateTextTokens(news),
    availableInputTokens: budget,
  });
  if (sent.hiddenText.length < hiddenText.length)
    await tellLeftOut(host, projectId, threadId, [
      'The end of what came with your message: the model has no room for it',
    ]);
  budgetContext.composedTurnTokens = sent.totalTokens;
  return {
    message: await withTransportText(host, request, message, sent.driverText),
    driverText: sent.driverText,
    hiddenText: sent.hiddenText,
    systemPrompt,
    // A command hears nothing but what belongs to it. Some agents find theirs by themselves, where the words begin.
    ...(!request.command && !CALL.test(request.text) && { news, knows }),
    historyRecap: sent.recapText,
  };
}

/** An unnamed thread is called by its first message until a model finds better words. */
export async function titleByFirstMessage(
  host: ChatEngine,
  request: DispatchRequest,
  thread: Thread,
): Promise<PreparedTurn['startTitle']> {
  const { projectId, threadId, origin, settings, text, userMessageId } = request;
  if (
    origin !== 'user' ||
    thread.status !== 'created' ||
    thread.titleSource === 'manual' ||
    isAssistantSetupThread(thread)
  )
    return undefined;
  const { messages } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, 1);
  if (messages.length > 0) return undefined;
  const title = deriveTitleFromText(text);
  if (title) await host.threadManager.updateThread(projectId, threadId, { title, titleSource: 'auto' });
  if (settings.titleMode === 'deterministic') return undefined;
  return (sessionId) =>
    void host.units['threads-title']
      .autoTitleThread({
        projectId,
        threadId,
        harnessId: settings.harnessId ?? DEFAULT_AGENT_ID,
        settings,
        message: text,
        parentTurnId: userMessageId,
        parentSessionId: sessionId,
      })
      .catch((error: unknown) => host.log.dev('Automatic title failed:', { threadId }, error));
}

/** From here on the thread can no longer be archived; one that was a moment ago gets its status back. */
export async function claimThread(
  host: ChatEngine,
  { projectId, id, status: earlier }: Thread,
  request: DispatchRequest,
): Promise<void> {
  const { threadManager } = host;
  request.isShown = true;
  const claimed = await threadManager.setStatus(projectId, id, 'executing', { turn: request.settings });
  if (!claimed.archived) return;
  await threadManager.setStatus(projectId, id, earlier);
  throw hiddenThreadError(host, id);
}

export async function storeMessage(host: ChatEngine, request: DispatchRequest): Promise<AgentMessage> {
  const store = () => host.units['messages-write'].persistOutboundMessage(request);
  const message = await store();
  if (!request.stored) return message;
  await request.stored();
  // Its place in the conversation may be another now.
  return store();
}

/** Why nobody may write into a conversation that is shown nowhere. Another window can show it a little longer. */
export function hiddenThreadError({ threadManager }: ChatEngine, threadId: string): Error {
  return new Error(
    threadManager.isStaying(threadId)
      ? 'Unarchive this thread and its project or assistant before continuing'
      : 'This thread was deleted',
  );
}

export async function requireActiveThread(host: ChatEngine, projectId: string, threadId: string): Promise<Thread> {
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread || thread.archived) throw hiddenThreadError(host, threadId);
  return thread;
}

/** The account belongs to the session before anybody looks for its driver. */
function bindRecord(
  host: ChatEngine,
  { projectId, threadId, settings }: DispatchRequest,
  runtime: TurnRuntime,
  sessionId: string,
): void {
  const permissionLevel = settings.permissionLevel ?? 'auto_review';
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath: runtime.projectPath,
    permissionLevel,
    driverId: runtime.driverId,
  });
  const record = host.sessionRegistry.get(sessionId);
  if (record) record.accountId = runtime.accountId;
}

function kindOfTurn({ projectId, settings, specAction }: DispatchRequest): { scope: ExecutionScope; mode: PromptMode } {
  if (projectId === ASSISTANT_SPACE_ID) return { mode: 'assistant', scope: 'assistant' };
  const mode = specAction === 'implement' ? 'implement' : 'chat';
  if (isChat(projectId)) return { mode, scope: settings.fileSystemMode ? 'file-system-chat' : 'inbox-chat' };
  return { mode, scope: 'project-thread' };
}

async function placeInstruction(
  host: ChatEngine,
  thread: Thread,
  directory: string,
  { fileSystemMode = false }: ThreadSettings,
): Promise<string> {
  const { state, log } = host;
  if (thread.projectId === ASSISTANT_SPACE_ID) return workspaceInstruction(directory, 'this assistant', fileSystemMode);
  if (isChat(thread.projectId))
    return `${chatFilesystemBoundaryInstruction()} ${workspaceInstruction(directory, 'this chat', fileSystemMode)}`;
  try {
    const folder = await state.generatedArtifactService.projectArtifactDirectory(thread);
    const part = await partOfCheckout(host, thread, directory).catch(() => '');
    return [
      `Your work folder in this conversation is ${folder}/.`,
      part && `The project is the folder ${part} of this checkout: its files are there, and new ones belong there.`,
    ]
      .filter(Boolean)
      .join(' ');
  } catch (error) {
    log.dev('The folder for the pictures of a thread could not be fixed:', { threadId: thread.id }, error);
    return '';
  }
}

/** A work tree has the whole repository, of which the project may be a part. */
async function partOfCheckout(host: ChatEngine, { projectId }: Thread, directory: string): Promise<string> {
  const project = await resolveProjectPath(host, projectId);
  if (project === directory || !(await pathIsAccessible(join(directory, '.git')))) return '';
  return (await gitText(project, ['rev-parse', '--show-prefix'])).trimEnd();
}

/** An agent that has its session from the source of a copy knows the files where they lay there, until the source is deleted. */
async function copiedFilesInstruction(host: ChatEngine, thread: Thread): Promise<string> {
  const { database, threadManager } = host;
  const origin = await threadManager.readForkOrigin(thread.projectId, thread.id);
  if (!origin) return '';
  const files = database.all<{ url: string }>(
    `SELECT part.value ->> 'url' AS url FROM agent_messages, json_each(parts) AS part
      WHERE thread_id = ? AND created_at <= ? AND part.value ->> 'type' = 'file'`,
    thread.id,
    origin.forkedAt,
  );
  const paths = files.flatMap(({ url }) => pathOfFileUrl(url) ?? []).filter((path) => path.includes(thread.id));
  const folders = new Set(paths.map((path) => dirname(dirname(path))));
  const file = await writtenConversationFile(host, thread);
  return [
    folders.size > 0 &&
      `Files that were attached before this conversation was copied lie below ${[...folders].join(' and ')} now.`,
    file && `What was said before this conversation was copied is in the file ${file} now.`,
  ]
    .filter(Boolean)
    .join(' ');
}

async function documentsInstruction({ database, units }: ChatEngine, thread: Thread): Promise<string> {
  const folder = featureArtifactDirectory(ensureFeatureSlug(database, thread.projectId, thread.id));
  return [engineeringArtifactBoundaryInstruction(folder), await units.spec?.implementationPrompt(thread)]
    .filter(Boolean)
    .join('\n\n');
}

/** A model that sees no images gets words in their place. */
export async function describeImages(
  host: ChatEngine,
  {
    projectId,
    threadId,
    settings,
    attachments,
    described = [],
  }: Pick<DispatchRequest, 'projectId' | 'threadId' | 'settings' | 'attachments' | 'described'>,
  projectPath: string,
  sessionId: string,
): Promise<ImagesInWords> {
  const images = attachments.filter((each) => each.mime.startsWith('image/') && !described.includes(each));
  const isBlind = () => host.units['runtime-agents'].modelLacksVision(projectId, settings);
  if (images.length === 0 || !(await isBlind())) return {};
  const evidence = await describePromptAttachments(host, images, { projectId, threadId, projectPath, sessionId });
  // The user may have said on a card that it does see them.
  if (!(await isBlind())) return {};
  return evidence ? { evidence } : { note: BLIND_MODEL_NOTE };
}

/** Not earlier than needed: until the session is registered with it, nobody else closes the checkpoint. */
async function openCheckpoint(
  host: ChatEngine,
  request: DispatchRequest,
  thread: Thread,
  { projectPath, sessionId }: Pick<PreparedTurn, 'projectPath' | 'sessionId'>,
  message: AgentMessage,
): Promise<OpenedCheckpoint> {
  const { projectId, threadId } = request;
  const checkpoints = host.checkpointManager;
  // Files on another machine are not followed.
  if (request.heldTurnId) return { turnId: request.heldTurnId };
  // The engine's own prompts belong to what the user asked last.
  const isHidden = message.visibility === 'hidden';
  const last = isHidden ? await lastAsked(host, projectId, threadId) : labelled(message);
  // Whoever stops it from now on ends the look at the files.
  refuseIfStopped(host, request, sessionId);
  const opening = checkpoints.beginTurn({
    projectId,
    threadId,
    projectPath,
    label: last?.label ?? '',
    includeGitMetadata: !isChat(projectId),
    sourceMessageId: last?.sourceMessageId ?? message.id,
  });
  const checkpoint = await tellOfStock(host, { projectId, sessionId }, opening);
  followClock(checkpoint.before);
  // In this very millisecond a large file may have got its second name, which looks like a change.
  const lookedAt = Date.now() + 1;
  // The windows know the stopped attempt that it goes on with as ended, and would offer its undo.
  if (checkpoint.changes.length > 0) host.broadcast({ type: 'checkpoint.liveUpdated', sessionId, projectId, threadId });
  const head = checkpoint.before.git?.head;
  if (head && !thread.runBase) {
    const scope = resolveThreadBoundScope(thread) ?? { projectId, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID };
    inBackground(host, 'The commit that a run started from was not kept', () =>
      new RunBaseRecorder(host.threadManager).record(projectId, threadId, head, scope),
    );
  }
  return { turnId: checkpoint.id, lookedAt, repository: repositoryText(checkpoint.before.git) };
}

type Asked = Pick<TurnCheckpoint, 'label' | 'sourceMessageId'>;

/** By what a message asks, its turn is named where the changes are listed. */
export const turnNameOf = ({ parts }: AgentMessage): string =>
  readableBrief(summarizeUserMessage(parts).content).slice(0, LABEL_LENGTH);

const labelled = (message: AgentMessage): Asked => ({ label: turnNameOf(message), sourceMessageId: message.id });

/** The app may have ended before the newest message came to a turn. */
async function lastAsked(host: ChatEngine, projectId: string, threadId: string): Promise<Asked | null> {
  const [turn, { messages }] = await Promise.all([
    host.checkpointManager.getLatestCompleted(projectId, threadId),
    host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES),
  ]);
  const newest = messages.findLast((message) => opensTurn(message) && message.visibility !== 'hidden');
  const isOfTurn = !newest || newest.id === turn?.sourceMessageId || newest.createdAt <= (turn?.completedAt ?? 0);
  return isOfTurn ? turn : labelled(newest);
}

async function withTransportText(
  host: ChatEngine,
  request: DispatchRequest,
  message: AgentMessage,
  driverText: string,
): Promise<AgentMessage> {
  const [first, ...rest] = message.transportParts ?? [];
  if (driverText === request.text || first?.type !== 'text') return message;
  const sent = { ...message, transportParts: [{ ...first, text: driverText }, ...rest] };
  await host.threadManager.upsertMessages(request.projectId, request.threadId, [sent]);
  return sent;
}
