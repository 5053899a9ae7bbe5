/*
 * Shows what agents used on this machine in the last days, and deletes those records on request.
 * One span drives the request, the chart and the deletion, so all three speak of the same days.
 * UsageSettings fetches the answer and Report splits it into figures, a chart of days and a table
 * each for models, agents and projects. Raising `version` asks again after a failure or a
 * deletion. Days begin at local midnight throughout, which the range and the chart must agree on.
 */
import { useState, type CSSProperties } from 'react';
import type { LocalUsage, UsageDay, UsageGroup, UsageRange } from '../../lib/types/usage-report.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { money, percent, tokens } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { clock } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useCatalogs } from './model-choice.tsx';
import { SectionHead } from './setting.tsx';

/**
 * The number is the count of days, today included. A year is 365 days, in a leap year as well.
 */
type Span = 7 | 30 | 90 | 365;
const SPANS: Choice<Span>[] = [
  { value: 7, label: '7 days' },
  { value: 30, label: '30 days' },
  { value: 90, label: '90 days' },
  { value: 365, label: 'A year' },
];

export function UsageSettings() {
  const { api, notices, asked } = useWorkspace();
  const [span, setSpan] = useState<Span>(30);
  const [version, setVersion] = useState(0);
  // Another span or a raised version changes the last argument, for example from "30 0" to "30 1",
  // and with it the answer is asked for anew.
  const answer = useAnswer(
    String(span),
    () => api.invoke('account:getLocalUsage', rangeOf(span)),
    `${span} ${version}`,
  );
  const usage = answer?.value;
  const forget = () =>
    asked.set({
      title: 'Delete these records?',
      text: `What agents used in ${span === 365 ? 'the last year' : `the last ${span} days`} is no longer counted. The conversations stay.`,
      confirm: 'Delete them',
      // The span is the one that the question named, but the range is worked out on confirming. If
      // midnight passes while the question is open, the days move on by one.
      run: () =>
        void notices
          .attempt(() => api.invoke('account:clearLocalUsage', { store: 'all', range: rangeOf(span) }))
          .then(() => setVersion((now) => now + 1)),
    });

  return (
    <div className="sheet-of-settings">
      <SectionHead title="Used on this machine">
        <Segments label="Time" choices={SPANS} value={span} onChange={setSpan} />
      </SectionHead>
      {!answer && <WorkingLine>Adding up</WorkingLine>}
      {answer?.failure !== undefined && (
        <StateLine
          mark="fail"
          action={
            <button type="button" className="plain" onClick={() => setVersion(version + 1)}>
              Try again
            </button>
          }
        >
          {answer.failure}
        </StateLine>
      )}
      {usage &&
        (usage.totals.events ? (
          <>
            <Report usage={usage} span={span} />
            <div className="answers">
              <button type="button" className="plain" onClick={forget}>
                Delete these records
              </button>
            </div>
          </>
        ) : (
          <StateLine mark="todo">No agent has worked in this time.</StateLine>
        ))}
    </div>
  );
}

function Report({
  usage: { totals, coverage, efficiency, days, models, harnesses, projects },
  span,
}: {
  usage: LocalUsage;
  span: Span;
}) {
  const rows = useStore(useWorkspace().harnesses.rows);
  const offers = useCatalogs();
  // Falls back to the id while the rows are not there, or when no row has it.
  const agentName = (id: string) => rows?.find((row) => row.id === id)?.name ?? id;
  // A model is looked up by agent and provider as well, since the same id may be offered by
  // several of them under different names.
  const modelName = (harnessId: string, providerId: string, id: string) =>
    offers
      .find((each) => each.harnessId === harnessId && each.id === providerId)
      ?.models.find((model) => model.id === id)?.name ?? id;
  // An empty string marks a figure that can't be told, and the list below leaves it out. The
  // checks are for null, so a real 0 is still written.
  const figures: [string, string][] = [
    ['Cost', money(totals.costUsd)],
    ['Tokens', tokens(totals.tokens)],
    ['Turns', efficiency.turns.toLocaleString('en')],
    ['A turn costs', efficiency.costPerTurnUsd === null ? '' : money(efficiency.costPerTurnUsd)],
    ['A turn takes', efficiency.durationPerTurnMs === null ? '' : clock(efficiency.durationPerTurnMs)],
    ['Input from caches', efficiency.cachedInputShare === null ? '' : percent(efficiency.cachedInputShare)],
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
      <Days days={days} span={span} />
      {coverage.unavailableEvents > 0 && (
        <p className="fact">
          {count(coverage.unavailableEvents, 'call')} of {coverage.totalEvents.toLocaleString('en')} named no price, and{' '}
          {coverage.unavailableEvents === 1 ? 'is' : 'are'} in no sum of money.
        </p>
      )}
      <Groups
        title="Models"
        groups={models.map((group) => ({
          ...group,
          key: `${group.harnessId} ${group.providerId} ${group.id}`,
          name: modelName(group.harnessId, group.providerId, group.id),
        }))}
      />
      <Groups
        title="Agents"
        groups={harnesses.map((group) => ({ ...group, key: group.id, name: agentName(group.id) }))}
      />
      <Groups title="Projects" groups={projects.map((group) => ({ ...group, key: group.id }))} />
    </>
  );
}

function Groups({
  title,
  groups,
}: {
  title: string;
  /**
   * The key has to be unique within its table. Models join agent, provider and id for it, so one
   * model used through two agents keeps two rows.
   */
  groups: (Omit<UsageGroup, 'id'> & { key: string; name: string })[];
}) {
  return (
    <table className="usage-table">
      <thead>
        <tr>
          <th scope="col">{title}</th>
          <th scope="col">Calls</th>
          <th scope="col">Tokens</th>
          <th scope="col">Cost</th>
        </tr>
      </thead>
      <tbody>
        {groups.map(({ key, name, events, tokens: used, costUsd }) => (
          <tr key={key}>
            <th scope="row" className="cut">
              {name || 'Not named'}
            </th>
            <td>{events.toLocaleString('en')}</td>
            <td>{tokens(used)}</td>
            <td>{money(costUsd)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

const dayName = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'short' });

/** Tokens on each day; a day without any keeps its place. */
function Days({ days, span }: { days: readonly UsageDay[]; span: Span }) {
  // Found again by the text that isoDay writes, so both must use the same form.
  const used = new Map(days.map((day) => [day.day, day]));
  // The tallest bar sets the scale: with 200 at most, a day of 50 is 25% high. The 1 prevents a
  // division by 0 when no day has tokens, and gives a maximum when there are no days at all.
  const most = Math.max(...days.map((day) => day.tokens), 1);
  // Oldest first: a span of 7 runs from 6 days ago to 0, which is today. Built from the span and
  // not from the records, so gaps stay visible.
  const all = Array.from({ length: span }, (_, index) => daysAgo(span - 1 - index));
  return (
    <figure className="days">
      <div role="img" aria-label={`Tokens on each of the last ${span} days, at most ${tokens(most)}`}>
        {all.map((date) => {
          const day = used.get(isoDay(date));
          const style: CSSProperties = { height: `${((day?.tokens ?? 0) / most) * 100}%` };
          return (
            <span
              key={date.getTime()}
              title={`${dayName.format(date)}: ${day ? `${tokens(day.tokens)} tokens, ${money(day.costUsd)}` : 'nothing'}`}
            >
              <i style={style} />
            </span>
          );
        })}
      </div>
      <figcaption className="fact">
        <span>{dayName.format(all[0])}</span>
        <span>Tokens a day</span>
        <span>Today</span>
      </figcaption>
    </figure>
  );
}

/**
 * From midnight of the first day to the coming midnight, so today counts in full. On 10 March a
 * span of 7 starts on 4 March and ends as 11 March begins.
 */
function rangeOf(span: Span): UsageRange {
  return { startAt: daysAgo(span - 1).getTime(), endAt: daysAgo(-1).getTime() };
}

/**
 * Gives local midnight; a negative number lies ahead. Date carries days across months: 5 days
 * before 3 March is day -2, which is 26 February in a year without a leap day. Counting calendar
 * days instead of 24 hours keeps to midnight when the clocks change.
 */
function daysAgo(days: number): Date {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
}

/**
 * Uses the local parts, as toISOString would convert to UTC: local midnight two hours ahead of UTC
 * is still the day before there. Months count from 0, hence the 1, and padding makes 5 March 2024
 * into 2024-03-05.
 */
function isoDay(date: Date): string {
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-');
}
