import { errorText } from '../../../lib/error-text.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { isReroruvCustomProviderId } from '../../../lib/providers/custom-provider-id.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { AccountUsageReading, AccountUsageTelemetry } from '../../../lib/types/providers/account-usage.ts';
import type { VantleRegistryState } from '../../../lib/types/vantle.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { Logger } from '../../base/logger.ts';
import { controlAnswer } from '../../drivers/claude-code/claude-control.ts';
import { mapAccountUsage } from '../../drivers/claude-code/claude-usage.ts';
import { isEmptyReading, mapCodexRateLimits } from '../../drivers/codex/codex-usage.ts';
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

interface Program {
  service: VantleService;
  vantleId: string;
  /** The account's folder there. */
  cwd: string;
  environment: Record<string, string>;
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
    if (kept && kept.until > Date.now()) return kept.reading;
    return this.#running.run(key, async () => {
      const reading = await this.#ask(vantleId, account);
      this.#kept.set(key, { reading, until: Date.now() + KEPT_MS });
      return reading;
    });
  }

  async #ask(vantleId: string, account: HarnessAccount): Promise<AccountUsageReading | undefined> {
    const { service, accounts } = this.#parts;
    const ask = ASKED[account.harnessId];
    const probe = ask && (await service.probe(vantleId));
    if (!probe || !isUsable(probe, account.harnessId)) return undefined;
    const environment = await accounts.sync(vantleId, account);
    const cwd = `${vantleDataRoot(probe.home)}/accounts/${account.id}`;
    return ask({ service, vantleId, cwd, environment });
  }
}

/** The one that answers; the quota of another machine than the thread's would describe work it never does. */
export function usageVantle(
  { vantles, defaultVantleId }: Pick<VantleRegistryState, 'vantles' | 'defaultVantleId'>,
  requested: string | undefined,
): string | undefined {
  if (requested === LOCAL_VANTLE_ID) return undefined;
  const wanted = requested || defaultVantleId;
  return isRemoteVantleId(wanted) && vantles.some(({ id }) => id === wanted) ? wanted : undefined;
}

function isUsable({ inventory }: Pick<VantleProbe, 'inventory'>, harnessId: string): boolean {
  const item = inventory.find((each) => each.harnessId === harnessId);
  return item !== undefined && item.health !== 'missing';
}

/** The harnesses that tell it without a turn. */
const ASKED: Readonly<Record<string, (program: Program) => Promise<AccountUsageReading | undefined>>> = {
  codex: ({ service, vantleId, cwd, environment }) =>
    RemoteConversation.hold(
      service,
      vantleId,
      { command: 'codex', args: ['app-server', '--listen', 'stdio://'], cwd, environment },
      async (conversation) => {
        const replyTo = (id: number) =>
          conversation.answer((line) => {
            const reply = parseJson(line);
            return isRecord(reply) && reply['id'] === id ? reply : undefined;
          });
        const clientInfo = { name: 'reroruv', title: 'Reroruv', version: '1' };
        const params = { clientInfo, capabilities: { experimentalApi: true } };
        await conversation.write({ id: 1, method: 'initialize', params });
        if (!(await replyTo(1))) return undefined;
        await conversation.write({ method: 'initialized' });
        await conversation.write({ id: 2, method: 'account/rateLimits/read' });
        const reading = mapCodexRateLimits((await replyTo(2))?.['result']);
        return isEmptyReading(reading) ? undefined : reading;
      },
    ),
  'claude-code': ({ service, vantleId, cwd, environment }) =>
    RemoteConversation.hold(
      service,
      vantleId,
      {
        command: 'claude',
        args: ['--print', '--output-format', 'stream-json', '--input-format', 'stream-json', '--verbose'],
        cwd,
        environment,
      },
      async (conversation) => {
        const request = { subtype: 'get_usage' };
        await conversation.write({ type: 'control_request', request_id: 'usage', request });
        const rateLimits = await conversation.answer(usageAnswer);
        if (rateLimits?.['rate_limits_available'] !== true) return undefined;
        return mapAccountUsage({ rateLimits, context: null }, null) ?? undefined;
      },
    ),
};

function usageAnswer(line: string): UnknownRecord | undefined {
  const found = controlAnswer(parseJson(line));
  return found?.requestId === 'usage' ? (found.answer ?? {}) : undefined;
}
