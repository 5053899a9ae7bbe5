/*
 * Lets an agent schedule, list and cancel follow-ups through the utility gateway. `invoke` picks
 * the operation and passes on the request, from which the project and thread are taken, so the
 * agent's own input has no say in whose thread is meant. Input is checked before the service is
 * asked to store or change anything, and failures are thrown with a message that tells what was
 * expected. Results go back in a short form of the follow-up.
 */
import {
  FOLLOW_UP_MAX_HORIZON_MS,
  FOLLOW_UP_NOTE_LIMIT,
  FOLLOW_UP_OPERATIONS,
  FOLLOW_UP_PROMPT_LIMIT,
} from '../../lib/capability-docs/follow-up.ts';
import { formatDateTimeWithWeekday } from '../../lib/formats/date-format.ts';
import type { FollowUp } from '../../lib/types/follow-up.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import type { UtilityExecutor } from '../utilities/utility-orchestration-service/gateway-executors.ts';
import type { FollowUpService } from './follow-up-service.ts';

const ID_LIMIT = 200;

/**
 * The part of the gateway's request that says who is asking.
 */
interface Caller {
  projectId: string;
  threadId: string;
}

/** What an agent may do about the wakes of its own thread, and of no other. */
export function createFollowUpExecutor(service: FollowUpService): UtilityExecutor {
  return {
    capability: () => ({ tools: FOLLOW_UP_OPERATIONS }),
    invoke: async ({ request }, _utility, operation, input) => {
      if (operation === 'schedule_followup') return schedule(service, input, request);
      if (operation === 'list_followups') {
        // The list is read only after the refresh has finished; if that fails, so does the call.
        await service.refresh();
        return { followUps: service.listForThread(request.threadId).map(shortSummary) };
      }
      if (operation === 'cancel_followup') return cancel(service, input, request);
      throw new Error('The follow-up capability exposes schedule_followup, list_followups and cancel_followup');
    },
  };
}

async function schedule(service: FollowUpService, input: UnknownRecord, { projectId, threadId }: Caller) {
  // The time is resolved first, so its error comes before any about the note or prompt. All three
  // must pass before the service is called.
  const dueAt = resolveDueAt(input, Date.now());
  const note = boundedString(input['note'], 'note', FOLLOW_UP_NOTE_LIMIT);
  const prompt = boundedString(input['prompt'], 'prompt', FOLLOW_UP_PROMPT_LIMIT);
  const scheduled = await service.schedule({ projectId, threadId, dueAt, note, prompt });
  return {
    scheduled: shortSummary(scheduled),
    message: `This thread will be woken ${formatDateTimeWithWeekday(scheduled.dueAt)}. Say when that is in the user's own words and tell them they do not have to watch anything.`,
  };
}

/**
 * An id from another thread gets the same error as one that does not exist, so the answer does not
 * reveal that it is in use elsewhere.
 */
async function cancel(service: FollowUpService, input: UnknownRecord, { threadId }: Caller) {
  const id = boundedString(input['id'], 'id', ID_LIMIT);
  await service.refresh();
  const isOwn = service.listForThread(threadId).some((followUp) => followUp.id === id);
  // The order matters: ownership is settled first, and `update` does not run for an id that is not
  // on this thread. A false result from `update` also ends in the error.
  if (!isOwn || !(await service.update(id, 'cancel')))
    throw new Error('No follow-up with that id is armed on this thread');
  return { cancelled: id };
}

/**
 * Gives epoch milliseconds from either a delay or a moment. Only numbers count as given, so '5' as
 * text is treated as missing.
 */
function resolveDueAt({ minutesFromNow, at }: UnknownRecord, now: number): number {
  if (typeof minutesFromNow === 'number') {
    if (typeof at === 'number') throw new Error('Pass either minutesFromNow or at, and not both');
    if (!Number.isFinite(minutesFromNow) || minutesFromNow <= 0)
      throw new Error('minutesFromNow must be a positive number of minutes');
    // Fractions of a minute are allowed: 1.5 adds 90,000 ms. Rounding leaves a whole number of
    // milliseconds.
    return Math.round(now + minutesFromNow * 60_000);
  }
  if (typeof at !== 'number') throw new Error('Pass either minutesFromNow or at');
  // NaN and Infinity pass the `typeof` test above and are stopped here.
  if (!Number.isFinite(at)) throw new Error('at must be epoch milliseconds');
  if (at - now > FOLLOW_UP_MAX_HORIZON_MS) throw new Error('A follow-up cannot be scheduled more than 30 days ahead');
  return Math.round(at);
}

/**
 * Trims before measuring, so blanks around the text do not count towards the limit, and text of
 * blanks alone is empty. The trimmed text is what the caller gets.
 */
function boundedString(value: unknown, name: string, limit: number): string {
  if (typeof value !== 'string') throw new Error(`${name} must be a string`);
  const text = value.trim();
  if (text === '') throw new Error(`${name} cannot be empty`);
  if (text.length > limit) throw new Error(`${name} must be at most ${limit} characters (it is ${text.length})`);
  return text;
}

/** One that is left to the user wakes nobody. */
const shortSummary = ({ id, dueAt, note, pausedAt, heldFor }: FollowUp) => ({
  id,
  dueAt,
  note,
  ...(pausedAt !== undefined && { paused: heldFor ?? 'by the user' }),
});
