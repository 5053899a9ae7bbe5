/*
 * Shows what a thread used and what its provider has left, in two sections that load apart and
 * vanish when they have nothing to show. `Used` asks for the thread's usage and averages, and
 * hands each usage to `ModelLines`, which splits it by model. `ProviderQuota` reads the shared
 * store of quotas and asks that store to refresh, so its answer arrives through the store and not
 * from the call.
 */
import { useEffect } from 'react';
import { isReroruvCustomProviderId, nameInId } from '../../lib/providers/custom-provider-id.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { EfficiencyKpis, HarnessUsage } from '../../lib/types/providers/usage-report.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { findModel } from '../state/catalogs.ts';
import { quotaKey } from '../state/quotas.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { money, percent } from '../ui/amounts.ts';
import { clock } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { QuotaLines } from './quota-lines.tsx';
import { costText, threadCost, tokensText } from './sums.ts';

/** What the thread has used of each model, and what its provider has left. */
export function ThreadUsage({ thread }: { thread: Thread }) {
  return (
    <>
      <Used thread={thread} />
      <ProviderQuota thread={thread} />
    </>
  );
}

function Used({ thread: { projectId, id, status } }: { thread: Thread }) {
  const { api } = useWorkspace();
  // The id is the key, and the status goes along so that a change of it gives another value to ask
  // by.
  const used = useAnswer(id, () => api.invoke('thread:harnessUsage', projectId, id), status)?.value;
  const turns = useAnswer(id, () => api.invoke('thread:efficiencyKpis', projectId, id), status)?.value;
  if (!used?.length) return null;
  // A total of 0 is passed on as null below, and so reads as unknown rather than as 0.
  const total = used.reduce((sum, each) => sum + each.tokens.total, 0);
  return (
    <section aria-label="Used">
      <h2>
        Used<span className="fact">{tokensText(total || null)} tokens</span>
        <span className="push" />
        <span className="fact">{costText(threadCost(used))}</span>
      </h2>
      {used.map((usage) => (
        <ModelLines key={`${usage.harnessId} ${usage.providerId}`} usage={usage} />
      ))}
      {turns &&
        averagesOf(turns).map(([name, figure]) => (
          <div key={name} className="done-line">
            <span className="cut fact">{name}</span>
            <span className="fact cost">{figure}</span>
          </div>
        ))}
    </section>
  );
}

/**
 * The counts of priced and unpriced calls are those of the whole usage, not of one model. A model
 * with a cost above zero therefore gets its unavailable count set to 0, or it would read "or more"
 * for another model's sake. A model at zero keeps the count, and with 3 unavailable calls reads as
 * unknown.
 */
function ModelLines({ usage }: { usage: HarnessUsage }) {
  const { harnesses, catalogs } = useWorkspace();
  const { harnessId, providerId } = usage;
  const agent = useSelected(harnesses.rows, (rows) => agentName(rows, harnessId, nameInId(harnessId)));
  const offers = useStore(catalogs.list);
  // A usage without a list of models stands as its own single line, named after the agent if it
  // has no model id.
  return (usage.models?.length ? usage.models : [usage]).map(({ modelId, thinkingLevel, tokens, costUsd }) => (
    <div key={`${modelId} ${thinkingLevel}`} className="done-line">
      <span className="cut">
        {findModel(offers, { harnessId, providerId, modelId })?.name ?? (modelId || agent)}
        <span className="dir">{[agent, thinkingLevel].filter(Boolean).join(', ')}</span>
      </span>
      <span className="fact">{tokensText(tokens.total || null)}</span>
      <span className="fact cost">
        {costText(threadCost([{ ...usage, costUsd, ...(costUsd > 0 && { unavailableCostEvents: 0 }) }]))}
      </span>
    </div>
  ));
}

function ProviderQuota({ thread }: { thread: Thread }) {
  const { quotas, harnesses, catalogs } = useWorkspace();
  const { settings = {}, status } = thread;
  const { harnessId = '', providerId = '' } = settings;
  const accountId = useSelected(harnesses.accounts.list, () => harnesses.accounts.takenBy(settings, thread)?.id);
  const quota = useSelected(quotas.known, (known) => known.get(quotaKey({ harnessId, providerId, accountId })));
  const provider = useSelected(catalogs.list, (list) =>
    list.find((catalog) => catalog.harnessId === harnessId && catalog.id === providerId),
  );
  // Runs again when the status changes, as a thread at work uses up its quota. Without an agent
  // and a provider there is nobody to ask.
  useEffect(() => {
    // An added provider is asked by one request; for an account a program may have to start.
    if (harnessId && providerId)
      void quotas.refresh({ harnessId, providerId, accountId }, isReroruvCustomProviderId(providerId));
  }, [quotas, harnessId, providerId, accountId, status]);
  // The limits alone decide: a quota with only a plan or a balance gets no section here.
  if (!quota?.rateLimits.length) return null;
  return (
    <section aria-label="Quota">
      <h2>
        Quota<span className="fact">{provider?.name ?? nameInId(providerId)}</span>
      </h2>
      <QuotaLines quota={quota} className="done-line" />
    </section>
  );
}

/** The average of one turn would only repeat the sum. */
function averagesOf({
  turns,
  costPerTurnUsd,
  durationPerTurnMs,
  cachedInputShare,
}: EfficiencyKpis): [name: string, figure: string][] {
  // Unknown averages are left out, and so is a cached share of 0. The share needs no second turn,
  // since it repeats no sum.
  const lines: [string, string][] = [];
  if (turns > 1 && costPerTurnUsd !== null) lines.push(['A turn costs', money(costPerTurnUsd)]);
  if (turns > 1 && durationPerTurnMs !== null) lines.push(['A turn takes', clock(durationPerTurnMs)]);
  if (cachedInputShare) lines.push(['Input from caches', percent(cachedInputShare)]);
  return lines;
}
