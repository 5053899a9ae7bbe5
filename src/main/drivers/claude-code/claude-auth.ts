import { join } from 'node:path';
import { withTimeout } from '../../../lib/async/timing.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';
import { CLAUDE_CREDENTIAL_LOCK_NAME, CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import type { Log } from '../../base/logger.ts';
import { readJson } from '../../base/stored-files.ts';
import { HarnessCommandError, runHarnessCommand } from '../harness-runtime.ts';

/** Below the time after which the lock between processes counts as abandoned. */
const AUTH_CONFIRM_TIMEOUT_MS = 60_000;
const PRE_FLIGHT_AUTH_PROBE_TIMEOUT_MS = 10_000;
const AUTH_PROBE_CACHE_MS = 30_000;
const MAX_PROBE_BYTES = 1_048_576;
/** Longer than the program waits with the renewal of a token. */
const LASTING_MS = 15 * 60_000;
/** With any of these the program does not use the sign-in that it renews. */
const LASTING_ACCESS = /^(ANTHROPIC_(API_KEY|AUTH_TOKEN)|CLAUDE_CODE_(OAUTH_TOKEN|USE_(BEDROCK|VERTEX|FOUNDRY)))$/;

interface Readiness {
  promise: Promise<boolean>;
  resolve(authenticated: boolean): void;
}

export interface ClaudeSignInGateOptions {
  root: string;
  /** Where the program keeps its sign-in, unless the system does. */
  configFolder: string;
  environment(): Promise<Record<string, string>>;
  log: Log;
}

/**
 * Lets one Claude Code process at a time start up. Each may redeem the one-time refresh token of the shared sign-in while
 * it starts; of two that do, one wipes it and signs the user out. Where none can need to, they start side by side.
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
    if (await this.isSignInLasting()) return task();
    const release = await this.#acquireAuthSlot();
    try {
      return await task();
    } finally {
      await release();
    }
  }

  /** Whether no process that starts now will renew the sign-in. */
  async isSignInLasting(): Promise<boolean> {
    if (await this.#needsNoSignIn()) return true;
    if (process.platform === 'darwin') return false;
    const stored = await readJson(join(this.#options.configFolder, '.credentials.json')).catch(() => undefined);
    const expiresAt = isRecord(stored) ? numberOf(recordOf(stored, 'claudeAiOauth') ?? {}, 'expiresAt') : undefined;
    return expiresAt !== undefined && expiresAt - Date.now() > LASTING_MS;
  }

  async #needsNoSignIn(): Promise<boolean> {
    const environment = Object.entries(await this.#options.environment());
    return environment.some(([name, value]) => value && LASTING_ACCESS.test(name));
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

  /**
   * Whether the user is signed in, or needs not be. A check that fails counts as yes: the turn then shows the real error.
   * Nobody who asks within `forMs` has to wait for the next check.
   */
  async probeFirstPartyAuthentication(projectPath: string, forMs = 0): Promise<boolean> {
    if (await this.#needsNoSignIn()) return true;
    const known = this.#probes.get(projectPath);
    const startedAt = Date.now();
    if (known !== undefined && startedAt + forMs - known < AUTH_PROBE_CACHE_MS) return true;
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
