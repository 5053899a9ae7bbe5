/*
 * Delivers an answer to a question, a secret request or a permission request on which a dispatched
 * thread waits. `answerThread` checks the kind, the ids and that this conversation dispatched the
 * thread, then hands over to the function for that kind. Each of these validates its own part of
 * the input, passes the answer to the chat engine and returns fields for the tool result. Refusals
 * are thrown as errors whose text tells the calling agent what to do instead.
 */
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import { PERMISSION_REPLIES } from '../../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { ToolContext } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { needsTheUser, refusedInstallAnswer } from '../orvo/teammate-question-texts.ts';
import { givenText, type OrchestrationServices, requiredText } from './orchestration-services.ts';

/**
 * Identifies the request being answered. The ids come from the tool input, so they count for
 * nothing until the ledger has confirmed the thread.
 */
interface Card {
  requestId: string;
  threadId: string;
  projectId: string;
}

/** Passes on what the user decided, to a thread that this conversation set to work. */
export async function answerThread(
  services: OrchestrationServices,
  input: UnknownRecord,
  context: ToolContext,
): Promise<UnknownRecord> {
  const { kind } = input;
  if (kind !== 'question' && kind !== 'secret' && kind !== 'permission')
    throw new Error('kind must be "question", "secret" or "permission".');
  const card: Card = {
    requestId: requiredText(input, 'requestId'),
    threadId: requiredText(input, 'threadId'),
    projectId: requiredText(input, 'projectId'),
  };
  const { projectId, threadId } = card;
  // The ledger is asked with the ids of the calling conversation, not those from the input. A
  // thread that someone else dispatched gets the same error as one that does not exist.
  const dispatched = await services.ledger.listByInitiator(context.projectId, context.threadId);
  if (!dispatched.some((thread) => thread.id === threadId && thread.projectId === projectId))
    throw new Error(`No thread "${threadId}" in project "${projectId}".`);
  // All three share one signature, so the checked `kind` is enough to pick one. A new kind needs
  // an entry here and in the check above.
  const settle = { question: answerQuestion, secret: answerSecret, permission: answerPermission }[kind];
  return {
    status: 'answered',
    kind,
    threadId,
    projectId,
    requestId: card.requestId,
    ...(await settle(services, card, input, context)),
  };
}

async function answerQuestion(
  { chatEngine }: OrchestrationServices,
  { projectId, threadId, requestId }: Card,
  { answers: given }: UnknownRecord,
): Promise<UnknownRecord> {
  // Brings both accepted shapes into one list of texts per question, and drops what is not text.
  // For example, `["yes", ["a", 3], 5]` becomes `[["yes"], ["a"]]`: the 3 is filtered out, and the
  // 5 leaves an empty entry that goes too.
  const answers = (Array.isArray(given) ? given : [])
    .map((entry: unknown) => (Array.isArray(entry) ? entry : [entry]).filter((text) => typeof text === 'string'))
    .filter((entry) => entry.length > 0);
  if (answers.length === 0)
    throw new Error('An answer needs `answers`, one entry per question, as the user gave them.');
  // The pending request is needed for the two refusals below, which depend on what was asked. Both
  // come before the answer is sent, as the thread continues once it has it.
  const request = chatEngine.pendingQuestions.get(requestId)?.request;
  if (request && needsTheUser(request))
    throw new Error('Only the user can sign in. The card for it stands in this conversation.');
  const refusal = request && refusedInstallAnswer(request.questions, answers);
  if (refusal) throw new Error(refusal);
  await chatEngine.units['questions-ask'].answerQuestion(projectId, threadId, requestId, answers);
  return {
    note: 'The thread accepted the answer and continues on its own. Its outcome is reported here when it settles.',
  };
}

async function answerPermission(
  { chatEngine }: OrchestrationServices,
  { projectId, threadId, requestId }: Card,
  { permission: given }: UnknownRecord,
  { permissionLevel }: ToolContext,
): Promise<UnknownRecord> {
  // Searching the known replies also narrows the unknown input to their type, so the value needs
  // no cast.
  const permission = PERMISSION_REPLIES.find((reply) => reply === given);
  if (!permission) throw new Error('A permission answer needs `permission`: "once", "always" or "reject".');
  // Looked up for this very thread, because the reply below carries the project and the request
  // but no thread id.
  const pending = await chatEngine.units.permissions.listPermissions(projectId, threadId);
  if (!pending.some(({ id }) => id === requestId))
    throw new Error(`Thread "${threadId}" waits on no permission request "${requestId}".`);
  // Or it would have another thread do what it may not do itself.
  if (permission !== 'reject' && !isUnrestrictedLevel(permissionLevel))
    throw new Error(
      'At the permission level of this turn only the user can allow that. The card for it stands in this conversation.',
    );
  // The last argument names the agent as the one who replied.
  await chatEngine.replyPermission(projectId, requestId, permission, undefined, 'agent');
  return { permission, note: 'The thread accepted the decision and continues on its own.' };
}

/** The agents only name what the user collected. The values go from the vault to the card. */
async function answerSecret(
  { chatEngine, secrets }: OrchestrationServices,
  { projectId, threadId, requestId }: Card,
  { secrets: named }: UnknownRecord,
  context: ToolContext,
): Promise<UnknownRecord> {
  // Refused before anything is looked up, with the expected shape in the message so that the agent
  // can correct its call.
  if (!Array.isArray(named) || named.length === 0)
    throw new Error(
      'A secret answer needs `secrets`: one entry per requested secret, carrying its secretId and the environmentVariable it was collected under.',
    );
  const submissions: { secretId: string; value: string }[] = [];
  const unresolved: string[] = [];
  // Entries that are no records, or lack one of the two names, are skipped without mention in the
  // result. If nothing else remains, the error further down says "that name" for want of a
  // variable.
  for (const entry of named.filter(isRecord)) {
    const [secretId, variable] = [givenText(entry, 'secretId'), givenText(entry, 'environmentVariable')];
    if (!secretId || !variable) continue;
    // Looked up under the thread of the calling conversation, where the user entered the value,
    // and not under the thread that receives it.
    const value = await secrets.resolveThreadSecret(context.threadId, variable);
    if (value) submissions.push({ secretId, value });
    else unresolved.push(variable);
  }
  // A partial delivery is allowed, and only a wholly empty one fails. With two variables of which
  // one has a value, that one is submitted and the other is returned under `unresolved`.
  if (submissions.length === 0)
    throw new Error(
      `No value is stored under ${unresolved.join(', ') || 'that name'} in this conversation. Collect it with tdl_ask_secret first, then answer with the variable it was stored under.`,
    );
  await chatEngine.units.secrets.answerSecret(projectId, threadId, requestId, submissions);
  // The result goes back to the agent, so it lists the ids and variable names but none of the
  // values.
  return {
    delivered: submissions.map(({ secretId }) => secretId),
    ...(unresolved.length > 0 && { unresolved }),
    note: 'The thread received the values directly from the vault and continues on its own. The values were never shown to either conversation.',
  };
}
