/** Whoever presses something has decided on it some time before. */
export const DECIDED_MS = 700;

/** Whether words that were begun then can be meant for this question. Its reader needs some time, too. */
export const mayAnswer = ({ createdAt }: { createdAt: number }, begunAt: number): boolean =>
  begunAt - createdAt >= DECIDED_MS;
