/*
 * Lays out one usage report: the main figures, the chart of days, the caveats, a table for each
 * grouping and the scores of designs. The sums arrive ready in `usage`, and the work here is
 * mostly to find names for ids, with the id as the last resort. `Groups` draws the tables of sums
 * from a list and a function that names its rows. The added providers and the design scores are
 * asked for separately, so names and scores may appear after the sums.
 */
import { nameInId } from '../../lib/providers/custom-provider-id.ts';
import type { DesignRanking } from '../../lib/types/design.ts';
import type { LocalUsage, UsageRange, UsageSum } from '../../lib/types/providers/usage-report.ts';
import type { UsageEventFeature } from '../../lib/types/usage.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { useCatalogs } from '../settings/model-choice.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { money, percent } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { clock } from '../ui/times.ts';
import { formatDay } from '../../lib/formats/date-format.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { DaysChart } from './days-chart.tsx';
import { costText, tokensText } from './sums.ts';

/**
 * The record must have an entry for each member of the union, so a new feature does not compile
 * until it is named here.
 */
const PURPOSES: Readonly<Record<UsageEventFeature, string>> = {
  main: 'Conversations',
  assignment: 'Assignments',
  audit: 'Audits',
  subagent: 'Sub-agents',
  ephemeral: 'Drafts and side jobs',
  title: 'Titles',
  memory: 'Memory',
  search_nudge: 'Search hints',
  web: 'Web',
  computer_use: 'Computer use',
  image_descriptor: 'Describing pictures',
};

export function UsageReport({ usage, span, range }: { usage: LocalUsage; span: number; range: UsageRange }) {
  const { totals, efficiency, days, models, harnesses, providers, projects, features, utilities } = usage;
  const rows = useStore(useWorkspace().harnesses.rows);
  const { api } = useWorkspace();
  // The agents are slow to tell what they offer, and say nothing of a provider that is switched off.
  const added = useAnswer('added', () => api.invoke('baseUrlProviders:list'))?.value ?? [];
  // `find` takes the first match, so what the catalogs say goes before an added provider with the
  // same ids.
  const offers = [...useCatalogs(), ...added];
  // The key is the span, because the range is a new object at each render of the page that passes
  // it.
  const designs = useAnswer(String(span), () => api.invoke('design:rankings', range.startAt, range.endAt));
  // Needs agent and provider to match as well as the model, since the same model id may stand in
  // several catalogs. The id itself is shown if any of them is not found.
  const modelName = ({ harnessId, providerId, id }: { harnessId: string; providerId: string; id: string }) =>
    offers
      .find((each) => each.harnessId === harnessId && each.id === providerId)
      ?.models.find((model) => model.id === id)?.name ?? id;
  const nameOfAgent = (id: string) => agentName(rows, id, nameInId(id));
  // Goes by the provider's id alone, so if several agents offer it, the first one's name for it is
  // used.
  const providerName = (id: string) => offers.find((each) => each.id === id)?.name ?? nameInId(id);
  /** A model has a row for each way in which it was reached. */
  const modelRowName = (model: LocalUsage['models'][number]) => {
    // The list includes the model itself, which never differs from itself and so adds nothing. If
    // one name was reached through two agents but a single provider, both rows get their agent
    // added and neither gets the provider. A name that occurs once stays bare.
    const others = models.filter((other) => modelName(other) === modelName(model));
    return [
      modelName(model),
      others.some(({ harnessId }) => harnessId !== model.harnessId) && nameOfAgent(model.harnessId),
      others.some(({ providerId }) => providerId !== model.providerId) && providerName(model.providerId),
    ]
      .filter(Boolean)
      .join(', ');
  };
  const { costPerTurnUsd, durationPerTurnMs, cachedInputShare, successShare } = efficiency;
  // A figure that is null becomes false and is filtered out below, while an unknown cost or token
  // count stays and says so. The cost of a turn takes over the other fields of the totals, so it
  // is marked with ≈ whenever the totals hold an estimate.
  const figures: [string, string | false][] = [
    ['Cost', costText(totals)],
    ['Tokens', tokensText(totals.tokens)],
    ['Turns', efficiency.turns.toLocaleString('en')],
    ['Ended well', successShare !== null && percent(successShare)],
    ['A turn costs', costPerTurnUsd !== null && costText({ ...totals, costUsd: costPerTurnUsd })],
    ['A turn takes', durationPerTurnMs !== null && clock(durationPerTurnMs)],
    ['Input from caches', cachedInputShare !== null && percent(cachedInputShare)],
  ];
  return (
    <>
      <dl className="figures">
        {figures
          .filter(([, value]) => value)
          .map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
      </dl>
      <DaysChart days={days} span={span} />
      {caveatsOf(usage).map((caveat) => (
        <p key={caveat} className="fact caveat">
          {caveat}
        </p>
      ))}
      <Groups title="Models" groups={models} nameOf={modelRowName} />
      <Groups title="Providers" groups={providers} nameOf={({ id }) => providerName(id)} />
      <Groups title="Agents" groups={harnesses} nameOf={({ id }) => nameOfAgent(id)} />
      <Groups title="Projects" groups={projects} nameOf={({ name }) => name} />
      <Groups title="Purposes" groups={features} nameOf={({ id }) => PURPOSES[id]} />
      <Groups title="Utilities" groups={utilities} nameOf={({ id }) => id} />
      {designs?.failure && <p className="fact caveat">{designs.failure}</p>}
      <DesignScores
        scores={designs?.value ?? []}
        nameOf={({ harness: harnessId, provider: providerId, model: id }) =>
          [modelName({ harnessId, providerId, id }), nameOfAgent(harnessId)].filter(Boolean).join(', ')
        }
      />
    </>
  );
}

/** What the sums hold that nobody reported, and what they lack. */
function caveatsOf({
  coverage: { estimatedUsd, unavailableEvents },
  totals: { uncounted, events },
  pricesOf,
}: LocalUsage): string[] {
  // Both shares are set against all calls of the report, so a reader can judge how much is
  // lacking.
  const share = (calls: number) => `${count(calls, 'call')} of ${events.toLocaleString('en')}`;
  // Each entry is false unless its number is above zero. The filter then leaves only the
  // sentences, and a report with nothing to explain gives an empty list.
  return [
    estimatedUsd > 0 &&
      `≈ marks an estimate: ${money(estimatedUsd)} is reckoned from list prices${pricesOf ? `, the latest of ${formatDay(pricesOf)}` : ''}.`,
    unavailableEvents > 0 && `The price of ${share(unavailableEvents)} is unknown, and in no sum of money.`,
    uncounted > 0 && `For ${share(uncounted)} nobody reported tokens.`,
  ].filter((caveat) => caveat !== false);
}

/** How the screens of each model were judged. */
function DesignScores({
  scores,
  nameOf,
}: {
  scores: readonly DesignRanking[];
  /**
   * The caller names a row, as a ranking carries only ids.
   */
  nameOf: (score: DesignRanking) => string;
}) {
  // The list is also empty while the rankings are loading or after they failed; the failure is
  // shown by the caller.
  if (!scores.length) return null;
  return (
    <table className="usage-table" aria-label="Designs">
      <thead>
        <tr>
          <th scope="col">Designs</th>
          <th scope="col">Reviews</th>
          <th scope="col">Score of 10</th>
        </tr>
      </thead>
      <tbody>
        {scores.map((each) => (
          <tr key={[each.harness, each.provider, each.model].join(' ')}>
            <th scope="row" className="cut">
              {nameOf(each)}
            </th>
            <td>{each.samples.toLocaleString('en')}</td>
            <td>{each.score.toFixed(1)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * One table serves all groupings, as it needs only the fields of a sum and a function for the
 * name. Rows are keyed by their place, since the type asks for no id. An empty name reads "Not
 * named", and an empty list draws no table at all.
 */
function Groups<Group extends UsageSum>({
  title,
  groups,
  nameOf,
}: {
  title: string;
  groups: readonly Group[];
  nameOf: (group: Group) => string;
}) {
  if (!groups.length) return null;
  return (
    <table className="usage-table" aria-label={title}>
      <thead>
        <tr>
          <th scope="col">{title}</th>
          <th scope="col">Calls</th>
          <th scope="col">Tokens</th>
          <th scope="col">Cost</th>
        </tr>
      </thead>
      <tbody>
        {groups.map((group, index) => (
          <tr key={index}>
            <th scope="row" className="cut">
              {nameOf(group) || 'Not named'}
            </th>
            <td>{group.events.toLocaleString('en')}</td>
            <td>{tokensText(group.tokens)}</td>
            <td>{costText(group)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
