import { isClearance } from '../../../../lib/conversation/asks.ts';
import { answeredWords, attachedFiles } from '../../../../lib/conversation/history-recap.ts';
import { saidAt } from '../../../../lib/conversation/said-at.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { bareToolName, isQuestionToolName } from '../../../../lib/conversation/tool-names.ts';
import type {
  AgentMessage,
  AgentPart,
  MessageReference,
  ProjectReference,
} from '../../../../lib/types/agent-message.ts';
import {
  APP_CLOSED_QUESTION_MESSAGE,
  APP_CLOSED_TURN_MESSAGE,
  CRASHED_TURN_MESSAGE,
} from '../../../../lib/types/checkpoint.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { cutText } from '../../../../lib/text-bounds.ts';
import { isActivityOnly, isAgentsWork, visibleAnswer } from '../turns/turn-boundaries.ts';

export interface ContinuationRequest {
  text: string;
  attachments: PromptAttachment[];
  references?: MessageReference[];
  projectReferences?: ProjectReference[];
}

/** Short, so that the whole prompt stays within what a prompt may hold. */
const CONTINUATION_REQUEST_PREAMBLE = 'Continue this request, which was interrupted:';
const NUDGE = 'Continue';
const JOIN_SEPARATOR = '\n\n';
const CONTINUATION_JOIN_CHARACTERS = JOIN_SEPARATOR.length * 2;
const RELAY_CHARACTERS = 199_920;

/** How a turn ends that the app did not outlive. */
export const CUT_OFF: readonly unknown[] = [CRASHED_TURN_MESSAGE, APP_CLOSED_TURN_MESSAGE, APP_CLOSED_QUESTION_MESSAGE];

/** What has had no answer since the last one. `messages` come oldest first. */
export const unansweredRequests = (messages: readonly AgentMessage[]): AgentMessage[] =>
  messages.slice(lastAnswer(messages) + 1).filter(isRequest);

/** What stands below the last work of an agent: none gave a sign that it had read this. */
export const requestsAtTheEnd = (messages: readonly AgentMessage[]): AgentMessage[] =>
  messages.slice(messages.findLastIndex(isAgentsWork) + 1).filter(isRequest);

/** What the user said right before the app ended. Words for the next turn may stand below it by now. */
export const lostRequests = (messages: readonly AgentMessage[]): AgentMessage[] =>
  messages.findLast(({ unread }) => !unread)?.error === CRASHED_TURN_MESSAGE ? requestsAtTheEnd(messages) : [];

/** For an agent that is told something else now. */
export const lostRequestsNote = (messages: readonly AgentMessage[]): string =>
  saidNote('The app ended right after the user had said this, which you may not have read:', lostRequests(messages));

/** An agent takes a question that ended with the app for one that the user has turned down, and decides it alone. */
export function openQuestionNote(messages: readonly AgentMessage[]): string {
  // The news that reached it meanwhile, as from its workers, were no answer.
  const [asked, end] = messages.filter(({ unread, visibility }) => !unread && visibility !== 'hidden').slice(-2);
  const call = asked?.parts.findLast(({ type }) => type === 'tool');
  const isOpen =
    call?.type === 'tool' && call.state.status === 'aborted' && isQuestionToolName(bareToolName(call.tool));
  return isOpen && CUT_OFF.includes(end?.error)
    ? 'The app ended before the user could answer your last question. They have not turned it down: ask it again, unless it is answered by now.'
    : '';
}

export const droppedRequestsNote = (dropped: readonly AgentMessage[], { status }: Pick<Thread, 'status'>): string => {
  const end = status === 'failed' ? 'your turn failed' : 'they stopped you';
  return saidNote(`The user had said this when ${end}, before you read it:`, dropped);
};

/** An agent on another machine may not have got what was said while the line there was down. */
export const unreachedRequestsNote = (messages: readonly AgentMessage[]): string =>
  saidNote('The user had said this before, and it may never have reached you:', requestsAtTheEnd(messages));

/** Work that the thread was to begin with as soon as it may, for an agent that is told something else before. */
export function overtakenNote(messages: readonly AgentMessage[], text: string): string {
  const unread = messages.slice(messages.findLastIndex(isAgentsWork) + 1);
  return unread.some((message) => !text.includes(orderOf(message)))
    ? saidNote('You were asked this before, and have yet to begin with it:', unread)
    : '';
}

function saidNote(why: string, lost: readonly AgentMessage[]): string {
  const { text = '' } = requestToContinue(lost) ?? {};
  const files = attachedFiles(
    lost.flatMap(({ parts }) => parts),
    text,
  );
  const said = [text, files].filter(Boolean).join('\n\n');
  return said && `${why}\n${said}`;
}

/**
 * Everything the user asked since the last answer, and of the app's own orders those that no agent has begun with. What they have
 * stopped is among it only if the first thing since then is that it goes on.
 */
export function requestToContinue(messages: readonly AgentMessage[], stoppedAt = 0): ContinuationRequest | undefined {
  const unread = new Set(messages.slice(messages.findLastIndex(isAgentsWork) + 1));
  const since = messages.filter((message) => message.role === 'user' && saidAt(message) > stoppedAt);
  const goesOn = !since[0] || isOrderToGoOn(since[0]);
  const open = messages.slice(lastAnswer(messages) + 1).filter((message) => goesOn || since.includes(message));
  return joined(
    open.flatMap((message) => {
      const order = unread.has(message) ? orderOf(message) : '';
      if (order) return { ...requestOf(message), text: order };
      return isRequest(message) ? requestOf(message) : [];
    }),
  );
}

/** Everything the user asked since the last answer. */
export const pendingContinuationRequest = (messages: readonly AgentMessage[]): ContinuationRequest | undefined =>
  joined(unansweredRequests(messages).map(requestOf));

function joined(asked: readonly ReturnType<typeof requestOf>[]): ContinuationRequest | undefined {
  const requests = asked.filter(
    ({ text, attachments, references, projectReferences }) =>
      text || attachments.length > 0 || references.length > 0 || projectReferences.length > 0,
  );
  if (requests.length === 0) return undefined;
  const references = requests.flatMap((request) => request.references);
  const projectReferences = requests.flatMap((request) => request.projectReferences);
  return {
    text: requests
      .map(({ text }) => text)
      .filter(Boolean)
      .join('\n\n'),
    attachments: requests.flatMap(({ attachments }) => attachments),
    ...(references.length > 0 && { references }),
    ...(projectReferences.length > 0 && { projectReferences }),
  };
}

/** What an agent had begun to say when its turn was cut short answers nothing. What it was to forget needs no answer. */
function lastAnswer(messages: readonly AgentMessage[]): number {
  let isCut = false;
  return messages.findLastIndex((message) => {
    isCut = message.role === 'assistant' && (isCut || message.error !== undefined);
    return isClearance(message) || (visibleAnswer(message) !== '' && !(isCut && message.completedAt === undefined));
  });
}

export function continuationRequestPrompt(request: ContinuationRequest, nudge = NUDGE): string {
  const text = request.text.trim();
  if (!text && request.attachments.length === 0 && !request.references?.length && !request.projectReferences?.length)
    return nudge;
  const room = Math.max(1, RELAY_CHARACTERS - nudge.length - CONTINUATION_JOIN_CHARACTERS);
  const relayed = text.length > room ? `${cutText(text, room - 1).trimEnd()}…` : text;
  return [CONTINUATION_REQUEST_PREAMBLE, relayed, nudge].filter(Boolean).join(JOIN_SEPARATOR);
}

/** Each request once: without the app's orders to go on with them, and without those that the next message relays itself. */
export function withoutRelays(messages: readonly AgentMessage[], next: AgentMessage | undefined): AgentMessage[] {
  const relay = next && isOrderToGoOn(next) ? textOfParts(next.parts) : '';
  const isRelayed = (message: AgentMessage) =>
    [isRequest(message) && requestOf(message).text, orderOf(message)].some((text) => text && relay.includes(text));
  const told = new Set(relay ? messages.slice(lastAnswer(messages) + 1).filter(isRelayed) : []);
  return messages.filter((message) => !told.has(message) && !isOrderToGoOn(message));
}

function isOrderToGoOn({ origin, parts }: AgentMessage): boolean {
  if (origin !== 'orchestrator') return false;
  const text = textOfParts(parts);
  return text === NUDGE || text.startsWith(CONTINUATION_REQUEST_PREAMBLE);
}

/** What the app asks in the conversation, which shows less of it than an agent needs. */
const orderOf = ({ role, origin, transportOrigin, transportParts = [], unread }: AgentMessage): string =>
  role === 'user' && origin === 'user' && transportOrigin === 'orchestrator' && !unread
    ? textOfParts(transportParts)
    : '';

function isRequest(message: AgentMessage): boolean {
  return (
    message.role === 'user' &&
    message.origin !== 'orchestrator' &&
    !message.unread &&
    !isActivityOnly(message) &&
    !isActionChip(message.parts)
  );
}

/** Something the user pressed, such as "Continue". */
function isActionChip(parts: readonly AgentPart[]): boolean {
  return parts.some((part) => part.type === 'user-presentation' && !part.presentation.body);
}

function requestOf({ parts, references = [], projectReferences = [] }: AgentMessage) {
  const shown = parts.find((part) => part.type === 'user-presentation')?.presentation;
  // A report, say, would read like the user's own words without what it is.
  const words = (shown?.body ? `${shown.action}\n${shown.body}` : textOfParts(parts)).trim();
  const answered = parts.find((part) => part.type === 'reply');
  const text = [answered && answeredWords(answered), words].filter(Boolean).join('\n\n');
  const attachments = parts.flatMap((part) =>
    part.type === 'file' ? [{ mime: part.mime, url: part.url, filename: part.filename }] : [],
  );
  return { text, attachments, references, projectReferences };
}
