/*
 * Turns the known account quotas into at most three gauges, for the agents that have used the
 * largest share of their tightest limit. The component reads agents, accounts, quotas and catalogs
 * from the workspace's stores, makes at most one line per agent, ranks the lines, and draws
 * nothing when none is left. Agents without a known quota or limit have no line.
 */
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import { quotaKey } from '../state/quotas.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { limitSentence, spanOf, tightest, usedShare } from '../ui/limits.tsx';
import { Scale } from '../ui/scale.tsx';
import { useNow } from '../ui/use-now.ts';

const MOST = 3;

/** How near the agents' accounts for new threads are to their limits, as far as somebody knows: those with the least left. */
export function AccountLimits() {
  const { quotas, harnesses, catalogs } = useWorkspace();
  const offers = useStore(catalogs.list);
  const known = useStore(quotas.known);
  const rows = useStore(harnesses.rows) ?? [];
  const accounts = useStore(harnesses.accounts.list);
  const now = useNow(60_000);
  const isDefault = (accountId: string | undefined) =>
    accounts.some((account) => account.id === accountId && harnesses.accounts.isForNewThreads(account));
  const lines = rows.flatMap(({ id, name: agent }) => {
    // Of several quotas for one agent, the one of the account used for new threads sorts first.
    // With no such account the stable sort keeps the store's order, and with no quota at all this
    // is undefined.
    const own = [...known.values()]
      .filter(({ harnessId }) => harnessId === id)
      .sort((a, b) => Number(isDefault(b.accountId)) - Number(isDefault(a.accountId)))[0];
    const limit = tightest(own, now);
    const added = own && isReroruvCustomProviderId(own.providerId) ? own.providerId : undefined;
    const name = offers.find((catalog) => catalog.harnessId === id && catalog.id === added)?.name ?? agent;
    // A share that can't be told counts as 0, so it ranks last.
    return own && limit ? [{ key: quotaKey(own), name, limit, used: usedShare(limit, now) ?? 0 }] : [];
  });
  if (!lines.length) return null;
  // Ranking only chooses the lines; the filter below keeps them in the agents' order. Shares of
  // 0.2, 0.9, 0.5 and 0.7 lose the 0.2 and are drawn as 0.9, 0.5, 0.7.
  const nearest = new Set(lines.toSorted((a, b) => b.used - a.used).slice(0, MOST));
  return (
    <dl className="limits" aria-label="Account limits">
      {lines
        .filter((line) => nearest.has(line))
        .map(({ key, name, limit, used }) => (
          <div key={key} title={limitSentence(limit, now)}>
            <dt className="cut">
              {name}, {spanOf(limit)}
            </dt>
            <dd>
              <Scale value={used} ticks={14} label={`${percent(used)} of the ${limit.label} used`} />
              <span>{percent(used)}</span>
            </dd>
          </div>
        ))}
    </dl>
  );
}
