import { withTimeout } from '../../../lib/async/timing.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { CLAUDE_CREDENTIAL_LOCK_NAME, CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import type { Log } from '../../base/logger.ts';
import { HarnessCommandError, runHarnessCommand } from '../harness-runtime.ts';

/** Below the time after which the lock between processes counts as abandoned. */
const AUTH_CONFIRM_TIMEOUT_MS = 60_000;
const PRE_FLIGHT_AUTH_PROBE_TIMEOUT_MS = 10_000;
const AUTH_PROBE_CACHE_MS = 30_000;
const MAX_PROBE_BYTES = 1_048_576;

interface Readiness {
  promise: Promise<boolean>;
  resolve(authenticated: boolean): void;
}

export interface ClaudeSignInGateOptions {
  root: string;
  environment(): Promise<Record<string, string>>;
  log: Log;
}

/**
 * Lets one Claude Code process at a time start up. Each may redeem the one-time refresh token of the shared sign-in while
 * it starts; of two that do, one wipes it and signs the user out.
 */
export class ClaudeSignInGate {
  readonly #options: ClaudeSignInGateOptions;
  readonly #lock: CrossProcessMutex;
  #slot: Promise<void> | undefined;
  /** By project folder: when a probe that found the user signed in began. */
  readonly #probes = new Map<string, number>();
  /** Turns whose process has not shown yet that it is signed in. */
  readonly #confirmations = new Map<string, PromiseWithResolvers<void>>();
  readonly #readiness = new Map<string, Readiness>();

  constructor(options: ClaudeSignInGateOptions) {
    this.#options = options;
    this.#lock = new CrossProcessMutex(CLAUDE_CREDENTIAL_LOCK_NAME, options.root, options.log);
  }

  /** Waits for the right to start a process; answers how to give it back. */
  async #acquireAuthSlot(): Promise<() => Promise<void>> {
    while (this.#slot) await this.#slot;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#slot = promise;
    const release = await this.#lock.acquire();
    return async () => {
      await release();
      this.#slot = undefined;
      resolve();
    };
  }

  async runAuthSerialized<T>(task: () => Promise<T>): Promise<T> {
    const release = await this.#acquireAuthSlot();
    try {
      return await task();
    } finally {
      await release();
    }
  }

  /** To be called before the turn's process starts: its first record may settle it. */
  expectConfirmation(sessionId: string): void {
    this.#confirmations.set(sessionId, Promise.withResolvers());
  }

  /** The turn's process is signed in, or over. */
  confirm(sessionId: string): void {
    this.#confirmations.get(sessionId)?.resolve();
  }

  async waitForAuthConfirmation(sessionId: string): Promise<void> {
    const confirmation = this.#confirmations.get(sessionId);
    if (!confirmation) return;
    await withTimeout(confirmation.promise, AUTH_CONFIRM_TIMEOUT_MS, 'The sign-in was not confirmed in time').catch(
      () => undefined,
    );
    if (this.#confirmations.get(sessionId) === confirmation) this.#confirmations.delete(sessionId);
  }

  /** Whether the user is signed in. A check that fails counts as yes: the turn then shows the real error. */
  async probeFirstPartyAuthentication(projectPath: string): Promise<boolean> {
    const known = this.#probes.get(projectPath);
    const startedAt = Date.now();
    if (known !== undefined && startedAt - known < AUTH_PROBE_CACHE_MS) return true;
    const authenticated = readLoggedIn(await this.#askStatus(projectPath)) ?? true;
    if (authenticated) this.#probes.set(projectPath, startedAt);
    else this.#probes.delete(projectPath);
    return authenticated;
  }

  // What small jobs on behalf of a session wait for

  beginAuthenticationReadiness(sessionId: string): void {
    this.settleAuthenticationReadiness(sessionId, false);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    this.#readiness.set(sessionId, { promise, resolve });
  }

  settleAuthenticationReadiness(sessionId: string, authenticated: boolean): void {
    this.#readiness.get(sessionId)?.resolve(authenticated);
  }

  /** Only the first to ask learns it. */
  async waitForParentAuthentication(sessionId: string): Promise<boolean> {
    const readiness = this.#readiness.get(sessionId);
    if (!readiness) return false;
    const authenticated = await readiness.promise;
    if (this.#readiness.get(sessionId) === readiness) this.#readiness.delete(sessionId);
    return authenticated;
  }

  dispose(): void {
    this.#probes.clear();
    for (const { resolve } of this.#confirmations.values()) resolve();
    this.#confirmations.clear();
    for (const { resolve } of this.#readiness.values()) resolve(false);
    this.#readiness.clear();
  }

  async #askStatus(projectPath: string): Promise<string> {
    try {
      const { stdout } = await runHarnessCommand('claude', ['auth', 'status', '--json'], {
        cwd: projectPath,
        env: await this.#options.environment(),
        timeoutMs: PRE_FLIGHT_AUTH_PROBE_TIMEOUT_MS,
        maxOutputBytes: MAX_PROBE_BYTES,
      });
      return stdout;
    } catch (error) {
      // Signed out, the program answers all the same and exits with 1.
      return error instanceof HarnessCommandError ? error.stdout : '';
    }
  }
}

/** What one record of a turn proves about its sign-in; most prove nothing. */
export function claudeAuthenticationResult(record: unknown): boolean | undefined {
  if (!isRecord(record)) return undefined;
  if (record['type'] === 'assistant')
    return record['error'] !== 'authentication_failed' && record['error'] !== 'oauth_org_not_allowed';
  const event = record['type'] === 'stream_event' ? record['event'] : undefined;
  return isRecord(event) && event['type'] === 'message_start' ? true : undefined;
}

function readLoggedIn(output: string): boolean | undefined {
  const status = parseRecord(output);
  return status && status['loggedIn'] === true;
}
