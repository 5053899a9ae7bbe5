/*
 * Draws the last `span` local days as a row of bars, by cost or by tokens. The dates are counted
 * back from today's clock, not taken from the report, and each is looked up among the report's
 * days by its local day. The highest day scales the bars and is named in the caption.
 */
import { useState } from 'react';
import { localDay, localMidnight } from '../../lib/formats/local-day.ts';
import type { UsageDay } from '../../lib/types/providers/usage-report.ts';
import { money, tokens } from '../ui/amounts.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { costText, tokensText } from './sums.ts';

type Measure = 'costUsd' | 'tokens';
const MEASURES: Choice<Measure>[] = [
  { value: 'costUsd', label: 'Cost' },
  { value: 'tokens', label: 'Tokens' },
];
/** In no zone, as a formatter keeps the one that it was made in. */
const format = new Intl.DateTimeFormat('en-US', { day: 'numeric', month: 'short', timeZone: 'UTC' });
/**
 * Goes by way of the local day's text: a bare ISO date is parsed as UTC midnight, which suits the
 * UTC formatter.
 */
const dayName = (date: Date) => format.format(Date.parse(localDay(date)));

/** A bar for each day, whose estimated part is hatched. A day without usage keeps its place. */
export function DaysChart({ days, span }: { days: readonly UsageDay[]; span: number }) {
  const [chosen, choose] = useState<Measure>();
  // Until a measure is picked, cost is shown if some day has a cost other than null or zero, and
  // tokens otherwise.
  const measure = chosen ?? (days.some(({ costUsd }) => costUsd) ? 'costUsd' : 'tokens');
  const isCost = measure === 'costUsd';
  const used = new Map(days.map((day) => [day.day, day]));
  // The leading 0 keeps an empty list from giving -Infinity, and an unknown amount counts as 0.
  const most = Math.max(0, ...days.map((day) => day[measure] ?? 0));
  const peak = most === 0 ? 'unknown' : `highest: ${isCost ? money(most) : tokens(most)}`;
  const caption = `${isCost ? 'Cost' : 'Tokens'} a day, ${peak}`;
  // For a span of 7 the offsets run from -6 to 0, so the last bar is today.
  const dates = Array.from({ length: span }, (_, index) => new Date(localMidnight(new Date(), index + 1 - span)));
  // With a highest day of 0 this gives 0% instead of dividing by zero.
  const height = (amount: number) => ({ height: `${most && (amount / most) * 100}%` });
  return (
    <figure className="days-chart">
      <figcaption>
        <span className="fact">{caption}</span>
        {isCost && days.some(({ estimatedUsd }) => estimatedUsd > 0) && (
          <span className="fact">
            <i className="estimated" /> estimated
          </span>
        )}
        <span className="push" />
        <Segments label="Chart" choices={MEASURES} value={measure} onChange={choose} />
      </figcaption>
      <div className="bars" role="img" aria-label={caption}>
        {dates.map((date) => {
          const day = used.get(localDay(date));
          // Estimates are of money only. A cost of 4 with 1 estimated becomes a hatched bar of 1
          // and a plain one of 3.
          const estimated = isCost ? (day?.estimatedUsd ?? 0) : 0;
          const said = day ? `tokens ${tokensText(day.tokens)}, cost ${costText(day)}` : 'nothing';
          return (
            <span key={date.getTime()} title={`${dayName(date)}: ${said}`}>
              {estimated > 0 && <i className="estimated" style={height(estimated)} />}
              <i style={height((day?.[measure] ?? 0) - estimated)} />
            </span>
          );
        })}
      </div>
      <p className="fact ends">
        <span>{dates[0] && dayName(dates[0])}</span>
        <span>Today</span>
      </p>
    </figure>
  );
}
