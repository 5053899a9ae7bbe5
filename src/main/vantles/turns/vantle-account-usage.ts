/*
 * Finds out how much of an account's quota is used by putting the question to a harness on a
 * remote Vantle. A query first settles which Vantle answers, then resolves the account, then looks
 * for a reading of the last minute under a key of Vantle, harness, provider and account. Without
 * one, the Vantle is probed, the account is synced to it, and a short conversation run in the
 * account's folder yields the reading. Failures on this path end as a logged message and
 * undefined, so callers see no difference between a failed question and one without an answer.
 */
import { findAgent } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { isReroruvCustomProviderId } from '../../../lib/providers/custom-provider-id.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { AccountUsageReading, AccountUsageTelemetry } from '../../../lib/types/providers/account-usage.ts';
import type { VantleRegistryState } from '../../../lib/types/vantle.ts';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { Logger } from '../../base/logger.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import type { VantleAccounts } from '../client/vantle-accounts.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { RemoteConversation } from './remote-conversation.ts';

/** Several surfaces ask at once. */
const KEPT_MS = 60_000;

interface UsageQuery {
  vantleId?: string;
  harnessId: string;
  providerId: string;
  accountId: string;
}

export interface VantleAccountUsageParts {
  service: VantleService;
  registry: { state(): Promise<Pick<VantleRegistryState, 'vantles' | 'defaultVantleId'>> };
  accounts: Pick<VantleAccounts, 'sync'>;
  resolveAccount(harnessId: string, providerId: string, accountId: string): Promise<HarnessAccount>;
}

/** The quota of an account, asked of a harness on a Vantle: for harnesses that this computer does not have. */
export class VantleAccountUsage {
  readonly #parts: VantleAccountUsageParts;
  /**
   * An undefined reading is kept as well, so a Vantle that lacks the harness is not probed again
   * by each surface within the minute.
   */
  readonly #kept = new Map<string, { reading: AccountUsageReading | undefined; until: number }>();
  readonly #running = new SingleFlight<AccountUsageReading | undefined>();

  constructor(parts: VantleAccountUsageParts) {
    this.#parts = parts;
  }

  /** Never rejects. */
  async read(query: UsageQuery): Promise<AccountUsageTelemetry | undefined> {
    const { harnessId, providerId } = query;
    try {
      const vantleId = usageVantle(await this.#parts.registry.state(), query.vantleId);
      if (vantleId === undefined) return undefined;
      const account = await this.#parts.resolveAccount(harnessId, providerId, query.accountId);
      // For a custom provider its own id stands in for the account's, both in the key and in the
      // result. The folder and the sync in #ask still go by account.id.
      const accountId = isReroruvCustomProviderId(providerId) ? providerId : account.id;
      const reading = await this.#readOnce(vantleId, account, [vantleId, harnessId, providerId, accountId].join('\n'));
      return reading && { harnessId, providerId, accountId, ...reading };
    } catch (error) {
      Logger.dev('A Vantle could not tell the usage of an account', { harnessId, error: errorText(error) });
      return undefined;
    }
  }

  /** A question that failed is asked again at the next occasion. */
  async #readOnce(vantleId: string, account: HarnessAccount, key: string): Promise<AccountUsageReading | undefined> {
    const kept = this.#kept.get(key);
    // A reading stored at 10,000 ms serves until just before 70,000 ms; at 70,000 it is asked for
    // anew.
    if (kept && kept.until > Date.now()) return kept.reading;
    return this.#running.run(key, async () => {
      const reading = await this.#ask(vantleId, account);
      // Reached only if #ask did not throw. The minute counts from the answer, so a slow Vantle
      // does not shorten it.
      this.#kept.set(key, { reading, until: Date.now() + KEPT_MS });
      return reading;
    });
  }

  async #ask(vantleId: string, account: HarnessAccount): Promise<AccountUsageReading | undefined> {
    const { service, accounts } = this.#parts;
    const command = findAgent(account.harnessId)?.command;
    const usage = elsewhereOf(account.harnessId)?.usage;
    // The probe comes last because it needs the Vantle; a harness without a command or a usage
    // reader ends here without that call.
    const probe = command && usage && (await service.probe(vantleId));
    if (!probe || !isUsable(probe, account.harnessId)) return undefined;
    // Must come before the conversation, which runs with the environment that this returns.
    const environment = await accounts.sync(vantleId, account);
    // The account's folder there.
    const cwd = `${vantleDataRoot(probe.home)}/accounts/${account.id}`;
    return RemoteConversation.hold(service, vantleId, { command, args: usage.args, cwd, environment }, usage.read);
  }
}

/** The one that answers; the quota of another machine than the thread's would describe work it never does. */
export function usageVantle(
  { vantles, defaultVantleId }: Pick<VantleRegistryState, 'vantles' | 'defaultVantleId'>,
  requested: string | undefined,
): string | undefined {
  // An explicit request for this computer does not fall back to the default Vantle.
  if (requested === LOCAL_VANTLE_ID) return undefined;
  // An empty id counts as no request and takes the default.
  const wanted = requested || defaultVantleId;
  // The id must also be in the registry, so one that is no longer listed there gives undefined.
  return isRemoteVantleId(wanted) && vantles.some(({ id }) => id === wanted) ? wanted : undefined;
}

/**
 * Any health other than 'missing' will do; a harness that the inventory does not list will not.
 */
function isUsable({ inventory }: Pick<VantleProbe, 'inventory'>, harnessId: string): boolean {
  const item = inventory.find((each) => each.harnessId === harnessId);
  return item !== undefined && item.health !== 'missing';
}
