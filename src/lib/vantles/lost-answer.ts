import { errorText } from '../error-text.ts';

export const CONNECTION_LOST = 'The connection to the Vantle was lost. Check the network, then try again.';
export const CONNECTION_TIMED_OUT = 'The Vantle did not respond before the connection timeout.';
export const ANSWER_LATE = 'The Vantle did not answer in time.';

/** Whether a Vantle may have done what it was asked all the same, or go on with it, and nobody heard. */
export const isAnswerLost = (failure: string): boolean =>
  [CONNECTION_LOST, CONNECTION_TIMED_OUT, ANSWER_LATE].includes(failure);

const MAY_BE_DONE =
  'The connection was lost before the Vantle answered, and it may have done this all the same. Look at what is there now before you try again.';

export const isInDoubt = (error: unknown): boolean => errorText(error) === MAY_BE_DONE;

/** Fails as something does that was to change a Vantle: whoever tries that again may change more than they meant. */
export function failWithDoubt(error: unknown): never {
  throw isAnswerLost(errorText(error)) ? new Error(MAY_BE_DONE, { cause: error }) : error;
}
