/*
 * Reads the account's quota, sign-in state and banked resets from a Codex app server, and passes
 * title requests on to the base host. Quota answers go through one private reader that maps the
 * wire format, whether they end in a session's usage event, in a returned reading or in the choice
 * of a credit to spend. A reset that got no answer stays in memory, so that the next activation
 * repeats it instead of starting another.
 */
import { randomUUID } from 'node:crypto';
import { JsonRpcError } from '../../../lib/formats/json-rpc-peer.ts';
import type { AccountUsageReading, BankedResets } from '../../../lib/types/providers/account-usage.ts';
import type { TitleRequest } from '../../../lib/types/driver.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { isEmptyReading, mapCodexRateLimits } from './codex-usage.ts';
import type { AppServerHost } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';

/** The account's quota and sign-in, and titles for its threads. */
export class CodexDriverUsage {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  /** Asked for without an answer. Asked for in the same words again, it is used up once. */
  #openReset: UnknownRecord | undefined;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  async generateTitle(projectPath: string, options: TitleRequest): Promise<string | null> {
    // A given list of candidates is taken as it is, even an empty one; the small models are looked
    // up when it is null or absent.
    return this.#base.generateTitleWithCandidates(
      projectPath,
      options,
      options.candidates ?? (await this.#driver.smallModels(projectPath, options.settings)),
    );
  }

  async refreshRateLimits(projectPath: string, session: CliSessionRecord, messageId: string): Promise<void> {
    const reading = await this.#read(await this.#driver.units.runtime.ensureAppServerHost(projectPath));
    // An empty reading leaves before anything is applied, so the figures that the session has stay
    // as they are.
    if (isEmptyReading(reading)) return;
    this.reportReading(session, messageId, reading);
    await this.#base.persistSession(session);
  }

  /** Shows the account's quota with a message. */
  reportReading(
    session: CliSessionRecord,
    messageId: string,
    { rateLimits, credits, bankedResets }: AccountUsageReading,
  ): void {
    const event = {
      type: 'usage.updated',
      sessionId: session.id,
      messageId,
      ...(rateLimits.length > 0 && { rateLimits }),
      ...(credits && { credits }),
      ...(bankedResets && { bankedResets }),
    } as const;
    this.#base.applyEventToSession(session, event);
    this.#base.emit(event);
  }

  async readAccountUsage(projectPath: string): Promise<AccountUsageReading | null> {
    const { runtime } = this.#driver.units;
    try {
      const reading = await runtime.withAppServerHost(projectPath, 'Codex account usage probe completed', (host) =>
        this.#read(host),
      );
      return isEmptyReading(reading) ? null : reading;
    } catch (error) {
      this.#base.log.dev('Codex on-demand account usage refresh unavailable:', error);
      const message = error instanceof Error ? error.message.toLowerCase() : '';
      // Both marks must be there: a bare 401 ends as null and does not ask for a new sign-in.
      const isExpired = message.includes('401 unauthorized') && message.includes('token_expired');
      return isExpired ? { rateLimits: [], reauthenticationRequired: true } : null;
    }
  }

  /** Cannot be undone: it opens the account's windows at once and uses up a credit. */
  async activateBankedReset(projectPath: string): Promise<AccountUsageReading | null> {
    const { runtime } = this.#driver.units;
    return runtime.withAppServerHost(projectPath, 'Codex banked reset activation completed', async (host) => {
      const { bankedResets } = await this.#read(host);
      const creditId = nextCreditToExpire(bankedResets, Date.now());
      // An unanswered request wins over the credit just chosen, key and credit id alike. A new key
      // here could spend a second credit.
      this.#openReset ??= { idempotencyKey: randomUUID(), ...(creditId !== undefined && { creditId }) };
      try {
        await runtime.appServerRequest(host, 'account/rateLimitResetCredit/consume', this.#openReset);
        this.#openReset = undefined;
      } catch (error) {
        // A JSON-RPC error is an answer, so the next attempt gets a new key. After a timeout
        // nobody knows whether the credit was spent, so the request is kept.
        if (error instanceof JsonRpcError) this.#openReset = undefined;
        throw error;
      }
      // Whoever heard of a failure now would use up another one.
      return this.#read(host).catch(() => null);
    });
  }

  async getAuthStatus(projectPath: string): Promise<HarnessAuthStatus> {
    const { runtime } = this.#driver.units;
    const answer = await runtime.withAppServerHost(projectPath, 'Codex sign-in check completed', (host) =>
      runtime.appServerRequest(host, 'account/read', { refreshToken: false }),
    );
    const account = recordOf(answer, 'account');
    // Without an account, only an explicit `false` below counts as signed in; a missing flag means
    // unauthenticated.
    if (!account) {
      // A provider of the user's own needs no account.
      return answer['requiresOpenaiAuth'] === false
        ? { state: 'authenticated', accounts: [] }
        : { state: 'unauthenticated', accounts: [] };
    }
    const label = textOf(account, 'email') ?? 'OpenAI';
    return {
      state: 'authenticated',
      accounts: [
        { id: 'openai', providerId: 'openai', label, method: textOf(account, 'type') ?? 'unknown', active: true },
      ],
    };
  }

  async #read(host: AppServerHost): Promise<AccountUsageReading> {
    return mapCodexRateLimits(await this.#driver.units.runtime.appServerRequest(host, 'account/rateLimits/read'));
  }
}

/** The credit that would be lost first; among equals the first listed. */
function nextCreditToExpire(resets: BankedResets | undefined, now: number): string | undefined {
  const usable = (resets?.credits ?? []).filter(({ expiresAt }) => typeof expiresAt !== 'number' || expiresAt > now);
  // A missing expiry counts as Infinity and sorts last. Two of them subtract to NaN, which `|| 0`
  // turns into a tie that keeps the listed order. At now = 100, expiries of 50, none and 200 lose
  // the 50 and yield the 200.
  const [first] = usable.toSorted((left, right) => (left.expiresAt ?? Infinity) - (right.expiresAt ?? Infinity) || 0);
  return first?.id;
}
