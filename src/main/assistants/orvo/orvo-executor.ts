/*
 * Turns the raw input of Orvo's tool operations into typed calls on injected services, and their
 * results into what the model reads back. The returned function narrows the call context to
 * project and thread, then switches on the operation; hiring and answering a teammate pass through
 * helpers that check the input first. No text field is taken to be a string: a non-string becomes
 * an empty one, so missing and malformed values meet the same checks. Those two helpers throw on
 * bad input, while an empty chat line comes back as an error in the result.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import { ASSISTANT_SPACE_ID, type ThreadAddress } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { textsIn } from '../../../lib/wire-readers.ts';
import type { GatewayExecutors } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { GroupReplyOutcome } from './group-chat-reply.ts';
import type { RecruitBrief } from './recruited-knowledge.ts';
import type { RecruitedAssistant } from './recruitment.ts';
import type { TeammateAnswer, TeammateAnswerOutcome } from './teammate-questions.ts';

/**
 * Bound for one posted line: a text of 5,000 characters posts 4,000 and hands the other 1,000 back
 * as `notPosted`.
 */
const MAX_LINE_LENGTH = 4_000;
const REST_OF_LINE =
  'The chat takes so much at once. The user has read nothing of `notPosted` yet: post it in another call if they need it.';
const MAX_USER_NAME_LENGTH = 80;
const AFTER_HIRING =
  'The new assistant exists with the instructions you wrote, and its request is already with it. Anything it stops on reaches this conversation for you to answer, except a credential, which is the user’s. Dispatch the waiting work to it now with tdl_orchestrate_dispatch, then say one short line that names who was created and that the work is with them. Do not do the work yourself.';

export interface OrvoExecutorServices {
  replyInGroupChat(context: ThreadAddress, text: string): Promise<GroupReplyOutcome>;
  /** Empty when the user gave none. */
  readUserName(): Promise<string>;
  /** Answers the name as it was stored. */
  writeUserName(name: string): Promise<string>;
  createAssistant(brief: RecruitBrief, context: ThreadAddress): Promise<RecruitedAssistant>;
  answerTeammateQuestion(answer: TeammateAnswer, context: ThreadAddress): Promise<TeammateAnswerOutcome>;
}

/** Carries out Orvo's own tools. Work is handed on with the tools of every orchestrating agent. */
export function createOrvoExecutor(services: OrvoExecutorServices): GatewayExecutors['orvo'] {
  return async (operation, input, { projectId, threadId }) => {
    const context = { projectId, threadId };
    switch (operation) {
      case 'reply-in-chat': {
        const text = trimmed(input['text']);
        if (!text) return { posted: false, error: 'There is nothing to say' };
        const line = cutText(text, MAX_LINE_LENGTH);
        const outcome = await services.replyInGroupChat(context, line);
        // Measured from the line as it was cut, not from the limit, so the remainder starts where
        // the posted part ended. This relies on the line being a prefix of the text.
        const left = text.slice(line.length).trim();
        // A refused post returns its outcome unchanged: nothing was shown, so there is no
        // remainder to speak of.
        return outcome.posted && left ? { ...outcome, notPosted: left, note: REST_OF_LINE } : outcome;
      }
      case 'user-name': {
        // Runs of whitespace collapse before the cut so that they do not use up its length. The
        // last trim drops a space that the cut can leave at the end.
        const name = trimmed(input['name']).replaceAll(/\s+/g, ' ').slice(0, MAX_USER_NAME_LENGTH).trim();
        // No usable name means a read, so this tool cannot clear the stored name with an empty
        // one. An empty stored name is answered as null.
        if (!name) return { name: (await services.readUserName()) || null };
        return { name: await services.writeUserName(name), stored: true };
      }
      case 'create-assistant':
        return hire(services, input, context);
      case 'answer-teammate':
        return services.answerTeammateQuestion(teammateAnswer(input), context);
    }
  };
}

async function hire({ createAssistant }: OrvoExecutorServices, input: UnknownRecord, context: ThreadAddress) {
  const [name, purpose] = [trimmed(input['name']), trimmed(input['purpose'])];
  if (!name || !purpose) throw new Error('A new assistant needs a name and what it is for');
  const [request, instructions] = [trimmed(input['request']), trimmed(input['instructions'])];
  // Spreading an empty string adds no key, so a blank request or instruction is left out of the
  // brief instead of being passed on empty.
  const brief = { name, purpose, ...(request && { request }), ...(instructions && { instructions }) };
  const hired = await createAssistant(brief, context);
  return {
    status: 'created',
    assistant: { id: hired.assistantId, name: hired.name },
    threadId: hired.threadId,
    projectId: ASSISTANT_SPACE_ID,
    note: AFTER_HIRING,
  };
}

function teammateAnswer(input: UnknownRecord): TeammateAnswer {
  const [threadId, requestId] = [trimmed(input['threadId']), trimmed(input['requestId'])];
  if (!threadId || !requestId)
    throw new Error('Answering a teammate needs the thread and the question it is waiting on');
  const given: unknown[] = Array.isArray(input['answers']) ? input['answers'] : [];
  const answers = given.map(textsIn);
  // One entry without text refuses the whole set: [['a'], 'b'] throws, while [['a', 7]] goes on as
  // [['a']].
  if (answers.length === 0 || answers.some((entry) => entry.length === 0))
    throw new Error('Every question in the request needs an answer');
  const note = trimmed(input['note']);
  return { threadId, requestId, answers, ...(note && { note }) };
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
