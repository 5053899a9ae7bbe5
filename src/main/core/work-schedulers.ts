/** What starts work by itself, as far as the app's life in the background depends on it. */
export interface WorkSchedulers {
  retryScheduler: { hasPendingRetryBefore(deadline: number): boolean } | null;
  assistantScheduler: {
    listMissedRuns(): unknown[];
    nextDueAt(now: number): number | null;
    hasTaskOnTheClock(): boolean;
    /** Something that decides what is listed or planned has changed. */
    refreshSchedule(): void;
    /** After an absence: runs what is due, and what was missed if the user allows that. */
    catchUp(): Promise<void>;
  } | null;
  heartbeatScheduler: { hasHeartbeatOnTheClock(): boolean } | null;
  followUpService: {
    nextDueAt(): number | null;
    listForThread(threadId: string): unknown[];
    cancelThread(threadId: string): Promise<void>;
  } | null;
  handoffBus: { hasPendingHandoff(): boolean } | null;
}
