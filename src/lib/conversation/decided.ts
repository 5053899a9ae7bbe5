/** Whoever presses something has decided on it some time before. */
export const DECIDED_MS = 700;

/** Whether words that were sent then can be meant for this question. Its reader needs some time, too. */
export const mayAnswer = ({ createdAt }: { createdAt: number }, saidAt: number): boolean =>
  saidAt - createdAt >= DECIDED_MS;
