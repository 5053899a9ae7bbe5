import { errorText } from '../error-text.ts';

export const CONNECTION_LOST = 'The connection to the Vantle was lost. Check the network, then try again.';
export const ANSWER_LATE = 'The Vantle did not answer in time.';

const MAY_BE_DONE =
  'The connection was lost before the Vantle answered, and it may have done this all the same. Look at what is there now before you try again.';

/** Fails as something does that was to change a Vantle: whoever tries that again may change more than they meant. */
export function failWithDoubt(error: unknown): never {
  const isDoubtful = [CONNECTION_LOST, ANSWER_LATE].includes(errorText(error));
  throw isDoubtful ? new Error(MAY_BE_DONE, { cause: error }) : error;
}
