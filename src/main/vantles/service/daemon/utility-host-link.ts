/** What the service asks of the utility host, which runs as its child. */
export interface UtilityHostLink {
  /** Starts the host unless one answers. */
  ensureRunning(): Promise<{ port: number }>;
  /** `utility-secrets`, `utility-secrets-enabled` and `utility-secret-forget`. */
  administer(method: string, input: unknown): Promise<unknown>;
  stop(): void;
}
