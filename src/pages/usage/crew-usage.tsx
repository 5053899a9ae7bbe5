/*
 * Lists the tokens and cost of each worker of a thread under a heading with the sums for all of
 * them. Without workers nothing is shown.
 */
import type { HarnessUsage } from '../../lib/types/providers/usage-report.ts';
import { costText, threadCost, tokensText } from './sums.ts';
import type { UsedByWorker } from './used-by-crew.ts';

interface Props {
  crew: readonly UsedByWorker[];
}

/** What each of those who work for a thread has used. */
export function CrewUsage({ crew }: Props) {
  if (!crew.length) return null;
  // The reports of all workers are put in one flat list, so the heading uses the same functions as
  // each line.
  const all = crew.flatMap(({ usage }) => usage);
  return (
    <section aria-label="Used by its workers">
      <h2>
        Used by its workers<span className="fact">{tokensText(tokensOf(all))} tokens</span>
        <span className="push" />
        <span className="fact">{costText(threadCost(all))}</span>
      </h2>
      {crew.map(({ worker, usage }) => (
        <div key={worker.id} className="done-line">
          <span className="cut">{worker.title}</span>
          <span className="fact">{tokensText(tokensOf(usage))}</span>
          <span className="fact cost">{costText(threadCost(usage))}</span>
        </div>
      ))}
    </section>
  );
}

/**
 * A sum of 0 becomes null, so `tokensText` is given no zero: totals of 120 and 30 give 150, an
 * empty list gives null.
 */
const tokensOf = (used: readonly HarnessUsage[]): number | null =>
  used.reduce((sum, { tokens }) => sum + tokens.total, 0) || null;
