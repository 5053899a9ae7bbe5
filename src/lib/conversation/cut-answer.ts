/** What an answer ends with that is longer than its model may write at once. It can be gone on with. */
export const CUT_ANSWER = 'The agent reached its token limit before finishing';
