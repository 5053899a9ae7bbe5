/*
 * Sets other threads to work for a calling conversation: one path creates a thread, the other goes
 * on with an existing one. Both check what the input names, and what the caller's turn may grant,
 * before they create or change a thread. A dispatch then runs in a fixed order: create the thread,
 * record it in the ledger, announce the new count, send the prompt. Both paths send prompts
 * through the same helper, which books an owed report for the caller first, so the outcome finds
 * its way back. Refusals are thrown as errors.
 */
import { isOrvoConversation } from '../../../lib/assistants/orvo.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isHigherLevel, isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadSettings } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { isOrchestrationChildThread } from '../../../lib/workspace/thread-roles.ts';
import type { ToolContext } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { assistantCanDelegate, delegationAuthor } from '../delegations/orvo-delegations.ts';
import { teammateAuthor } from '../orvo/teammate-lines.ts';
import { givenText, type OrchestrationServices, requiredText, vantleNamed } from './orchestration-services.ts';
import { requireNamedThread } from './orchestration-status.ts';
import { changedModel, grantedLevel, namedVantle, newThreadModel } from './thread-choice.ts';
import { approveAppTool } from '../../chat/chat-engine/cards/app-tool-approval.ts';
import { createOrchestrationThread } from '../../chat/chat-engine/threads/chat-engine-threads-create.ts';

/**
 * Bounds both a new thread's title and the "Task from" line shown above a prompt.
 */
const MAX_TITLE_LENGTH = 120;
/**
 * Bounds the text shown with the task, while the agent itself gets the whole prompt.
 */
const MAX_SHOWN_PROMPT_LENGTH = 20_000;
/**
 * The cut applies to the folder and machine name before the closing words are added, so a very
 * long path cannot push "is given to a thread." out of the question.
 */
const MAX_SHOWN_PLACE_LENGTH = 300;
const REPORTED = 'It works on its own, and its outcome is reported in this conversation. Do not wait or poll for it.';

/** Opens a thread for work and starts it there. */
export async function dispatchThread(
  services: OrchestrationServices,
  input: UnknownRecord,
  context: ToolContext,
): Promise<UnknownRecord> {
  const { chatEngine, ledger, announceDispatched } = services;
  const prompt = requiredText(input, 'prompt');
  const assistant = namedAssistant(services, givenText(input, 'assistantId'));
  // With an assistant this is the assistants' own space, whatever else was left out, so the
  // assistant has to be known first.
  const projectId = await targetProject(services, givenText(input, 'projectId'), assistant);
  // The caller's settings are the basis for the model and for judging the folder, and its ids go
  // into both the thread's origin and the ledger.
  const caller = await chatEngine.threadManager.getThread(context.projectId, context.threadId);
  if (!caller) throw new Error('This conversation no longer exists.');
  const model = await newThreadModel(services, input, caller.settings, projectId);
  // The assistant's own execution settings count only when the input yields no place. With
  // neither, the empty object adds nothing to the settings below.
  const place = (await allowedPlace(services, input, context, caller.settings)) ?? assistant?.execution ?? {};
  // Settled after the place, because whether a level can be granted also depends on the machine
  // that the thread will run on.
  const permissionLevel = grantedLevel(input, context.permissionLevel, place.vantleId);
  // Without a title the first line of the prompt serves: "Add up\nevery total" becomes "Add up".
  // The prompt is trimmed already, so that line is not blank. Splitting yields at least one
  // element, so the last fallback is there for the type checker.
  const title = cutText(givenText(input, 'title') ?? prompt.split('\n', 1)[0] ?? prompt, MAX_TITLE_LENGTH);

  // In the settings later entries win: the place overrides what the model brought along, and the
  // granted level overrides both. Everything that can be refused above has been checked by now, so
  // a refusal there leaves no thread behind.
  const thread = await createOrchestrationThread(chatEngine, {
    projectId,
    settings: { ...model, ...place, permissionLevel },
    title,
    dispatchOrigin: {
      initiatorProjectId: caller.projectId,
      initiatorThreadId: caller.id,
      at: Date.now(),
      ...(assistant && {
        assistantId: assistant.id,
        assistantName: assistant.name,
        author: delegationAuthor(assistant),
      }),
    },
    ...(assistant && { assistantId: assistant.id }),
  });
  // The project may lie on another machine.
  const vantle = await vantleNamed(services.listVantles, thread.settings?.vantleId);
  const { harnessId, providerId, modelId, thinkingLevel } = model;
  // Recorded before the prompt goes out, so a thread whose start fails is still listed by a status
  // call and can be continued from there.
  await ledger.record({
    childProjectId: projectId,
    childThreadId: thread.id,
    initiatorProjectId: caller.projectId,
    initiatorThreadId: caller.id,
    title,
    vantleId: vantle.id,
    vantleName: vantle.name,
    harnessId,
    providerId,
    modelId,
    ...(thinkingLevel && { thinkingLevel }),
  });
  // Counted after the record is written, so the new thread is included: the first dispatch of a
  // conversation announces 1.
  announceDispatched({ threadId: caller.id, count: await ledger.countForInitiator(caller.id) });
  try {
    await instruct(services, thread, prompt, caller);
  } catch (error) {
    // The thread and its ledger entry exist by now. Naming the id lets the caller go on with that
    // thread instead of dispatching the same work again.
    throw new Error(`"${title}" could not be started: ${errorText(error)} Its thread is ${thread.id}.`, {
      cause: error,
    });
  }
  return {
    status: 'dispatched',
    threadId: thread.id,
    projectId,
    title,
    vantle,
    model,
    permissionLevel,
    note: REPORTED,
  };
}

/** Says one thing more to a thread, or changes how it runs. */
export async function continueThread(
  services: OrchestrationServices,
  input: UnknownRecord,
  context: ToolContext,
): Promise<UnknownRecord> {
  const { threadManager } = services.chatEngine;
  const thread = await requireNamedThread(services, input);
  const caller = await threadManager.getThread(context.projectId, context.threadId);
  if (!caller) throw new Error('This conversation no longer exists.');
  // Optional here, unlike in a dispatch: without a prompt the call only changes settings, and its
  // status reads "changed" instead of "continued".
  const prompt = givenText(input, 'prompt');
  const { settings: current = {} } = thread;
  // A thread that has no level of its own is judged as one at Auto Review.
  const level = current.permissionLevel ?? 'auto_review';
  // Has to come before the update below, or a refused call would already have changed the thread.
  assertMayInstruct(thread, level, context, prompt !== undefined, input['permissionLevel']);

  // The thread's current settings are passed as well, so naming the folder that it already works
  // in asks nobody.
  const place = await allowedPlace(services, input, context, caller.settings, current);
  // The old machine and folder are dropped together. If the input named only a machine, merging
  // over the current settings would keep the old folder and pair it with a machine that it does
  // not belong to.
  const { vantleId: _vantle, vantlePath: _path, ...anywhere } = current;
  // A named place replaces the old one before the model is worked out. The permission level is
  // worked out again only when the input names one, and then against the machine that the thread
  // ends up on.
  const settings = {
    ...(await changedModel(services, input, place ? { ...anywhere, ...place } : current, thread.projectId)),
    ...(input['permissionLevel'] !== undefined && {
      permissionLevel: grantedLevel(input, context.permissionLevel, (place ?? current).vantleId),
    }),
  };
  // The returned thread is the one to instruct, since the prompt is sent with the settings of the
  // thread passed along. With the earlier object, a new thinking level would not yet apply to this
  // prompt.
  const changed = await threadManager.updateSettings(thread.projectId, thread.id, settings);
  if (prompt) await instruct(services, changed, prompt, caller);
  const { id: threadId, projectId, title } = thread;
  return { status: prompt ? 'continued' : 'changed', threadId, projectId, title, ...(prompt && { note: REPORTED }) };
}

/**
 * What is named. Agents may write without asking in the folder that a thread has elsewhere, so at Auto Review the person is asked
 * for one that is neither a project's nor that of one of these threads.
 */
async function allowedPlace(
  services: OrchestrationServices,
  input: UnknownRecord,
  context: ToolContext,
  ...threads: readonly (ThreadSettings | undefined)[]
): Promise<Pick<ThreadSettings, 'vantleId' | 'vantlePath'> | undefined> {
  const place = await namedVantle(services, input);
  const { vantleId, vantlePath } = place ?? {};
  // A project's path is renamed so that projects and thread settings can be compared by the same
  // two fields.
  const projects = services.projectManager
    .listProjects()
    .map(({ path, ...project }) => ({ ...project, vantlePath: path }));
  // Machine and folder must both match exactly. A project at /srv on one machine opens neither
  // /srv/app there nor /srv on another machine.
  const isOpen = [...projects, ...threads].some(
    (each) => each?.vantleId === vantleId && each?.vantlePath === vantlePath,
  );
  // Nobody is asked when no folder is named, when the folder is open already, or when the turn's
  // level is unrestricted.
  if (!vantlePath || isOpen || isUnrestrictedLevel(context.permissionLevel)) return place;
  const { name } = await vantleNamed(services.listVantles, vantleId);
  const description = `${cutText(`The folder ${vantlePath} on ${name}`, MAX_SHOWN_PLACE_LENGTH, '…')} is given to a thread.`;
  // Waits for the person's answer. A rejection throws, and as both callers ask before they create
  // or update a thread, nothing has happened by then.
  await approveAppTool(
    services.chatEngine,
    context,
    { permission: 'orchestration', patterns: [], metadata: { tool: 'work in another folder', description } },
    { approved: false, risk: 'critical', reason: 'Agents may then read and write there without asking.' },
  );
  return place;
}

function assertMayInstruct(
  thread: Thread,
  level: NonNullable<NonNullable<Thread['settings']>['permissionLevel']>,
  { threadId, permissionLevel }: ToolContext,
  isPrompted: boolean,
  newLevel: unknown,
): void {
  // A conversation may change its own model or place, but can neither prompt itself nor move its
  // own permission level, up or down. Naming the level that it already has passes.
  if (thread.id === threadId) {
    if (isPrompted) throw new Error('That is this conversation itself. Go on with the work here.');
    if (newLevel !== undefined && newLevel !== level)
      throw new Error('An agent cannot change the permission level of its own thread.');
    // Returns before the checks below, so a thread that works for another one can still change its
    // own settings.
    return;
  }
  // Checked before the levels, so even a turn with full access cannot instruct another thread's
  // worker.
  if (thread.userInputLocked || isOrchestrationChildThread(thread))
    throw new Error('That thread works for another one, which alone instructs it.');
  // An equal level passes. A thread at full access is refused to a turn at Auto Review, which
  // could otherwise have work done there that it may not do itself.
  if (isHigherLevel(level, permissionLevel))
    throw new Error('That thread has a higher permission level than this turn, so only the user can instruct it.');
}

/** The outcome comes back to the caller. */
async function instruct(
  services: OrchestrationServices,
  thread: Thread,
  prompt: string,
  caller: Thread,
): Promise<void> {
  const { chatEngine, owedReports, listVantles } = services;
  const { id: runThreadId, projectId, title, settings = {} } = thread;
  // Set only when the caller is an Orvo conversation; otherwise the report carries no teammate.
  const teammate = isOrvoConversation(caller) ? teammateAuthor(thread) : undefined;
  // Booked before the prompt is sent, so that a run which ends at once already has somebody to
  // report to. The callback that comes back travels with the prompt.
  const takeBack = await owedReports.add({
    runThreadId,
    at: Date.now(),
    requestingProjectId: caller.projectId,
    requestingThreadId: caller.id,
    title,
    vantleName: (await vantleNamed(listVantles, settings.vantleId)).name,
    ...(teammate && { teammate }),
  });
  // As a task, and not as the user's own words: what the user's words unlock, an agent's do not.
  await chatEngine.sendInternalPrompt(projectId, runThreadId, settings, prompt, {
    presentation: {
      action: cutText(`Task from ${caller.title}`, MAX_TITLE_LENGTH),
      body: cutText(prompt, MAX_SHOWN_PROMPT_LENGTH),
    },
    takeBack,
  });
}

/**
 * No id means no assistant, which is fine. An id that is unknown, or whose assistant cannot take
 * delegated work, throws with the reason.
 */
function namedAssistant({ assistants }: OrchestrationServices, id: string | undefined): Assistant | undefined {
  if (!id) return undefined;
  const assistant = assistants.getAssistant(id);
  if (!assistant) throw new Error(`Unknown assistant "${id}". Read tdl_orchestrate_targets for the exact ids.`);
  const ability = assistantCanDelegate(assistant);
  if (!ability.ok) throw new Error(ability.reason);
  return assistant;
}

/**
 * An assistant and its space belong together. With an assistant, the project may be left out or
 * name that space, and any other id throws. Without one, a project is required, must exist and
 * must not be the assistants' space.
 */
async function targetProject(
  { projectManager }: OrchestrationServices,
  id: string | undefined,
  assistant: Assistant | undefined,
): Promise<string> {
  if (assistant) {
    if (id && id !== ASSISTANT_SPACE_ID)
      throw new Error(`${assistant.name} works in its own space. Pass the projectId "${ASSISTANT_SPACE_ID}" with it.`);
    return ASSISTANT_SPACE_ID;
  }
  if (!id) throw new Error('`projectId` is required.');
  if (id === ASSISTANT_SPACE_ID) throw new Error('Work in the space of the assistants needs an `assistantId`.');
  if (!(await projectManager.getProject(id)))
    throw new Error(`Unknown project "${id}". Read tdl_orchestrate_targets for the exact ids.`);
  return id;
}
