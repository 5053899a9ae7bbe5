/*
 * Lists the tokens and money a thread has used, one row for each usage entry, with the sums in the
 * heading and averages over its turns below. Usage and averages are asked for separately: without
 * usage nothing is drawn, while missing averages only leave out their own lines.
 */
import type { Thread } from '../../lib/types/thread.ts';
import type { EfficiencyKpis } from '../../lib/types/usage-report.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { money, percent, tokens } from '../ui/amounts.ts';
import { clock } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** What the thread has used of each agent. */
export function ThreadUsage({ thread }: { thread: Thread }) {
  const { api, harnesses } = useWorkspace();
  // While the rows are not there, or if a harness is not among them, its id stands in for the
  // name.
  const rows = useStore(harnesses.rows) ?? [];
  const used = useAnswer(
    thread.id,
    () => api.invoke('thread:harnessUsage', thread.projectId, thread.id),
    thread.status,
  )?.value;
  const turns = useAnswer(
    thread.id,
    () => api.invoke('thread:efficiencyKpis', thread.projectId, thread.id),
    thread.status,
  )?.value;
  // Stands below both `useAnswer` calls, because React needs the same hooks in the same order at
  // each drawing.
  if (!used?.length) return null;
  return (
    <section aria-label="Used">
      <h2>
        Used<span className="fact">{tokens(used.reduce((sum, each) => sum + each.tokens.total, 0))} tokens</span>
        <span className="push" />
        <span className="fact">{money(used.reduce((sum, { costUsd }) => sum + costUsd, 0))}</span>
      </h2>
      {used.map(({ harnessId, providerId, modelId, tokens: { total }, costUsd }) => (
        <div key={`${harnessId} ${providerId}`} className="done-line">
          <span className="cut">
            {rows.find(({ id }) => id === harnessId)?.name ?? harnessId}
            <span className="dir">{modelId}</span>
          </span>
          <span className="fact">{tokens(total)}</span>
          <span className="fact cost">{money(costUsd)}</span>
        </div>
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

/** The average of one turn would only repeat the sum. */
function averagesOf({
  turns,
  costPerTurnUsd,
  durationPerTurnMs,
  cachedInputShare,
}: EfficiencyKpis): [name: string, figure: string][] {
  const lines: [string, string][] = [];
  // Compared with null, so a cost of 0 is still listed. With one turn the line is left out.
  if (turns > 1 && costPerTurnUsd !== null) lines.push(['A turn costs', money(costPerTurnUsd)]);
  if (turns > 1 && durationPerTurnMs !== null) lines.push(['A turn takes', clock(durationPerTurnMs)]);
  // Needs no second turn, since a share does not repeat a sum. Null and 0 are both left out.
  if (cachedInputShare) lines.push(['Input from caches', percent(cachedInputShare)]);
  return lines;
}
