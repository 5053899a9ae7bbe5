/*
 * Lets the reader choose a span of days, fetches the local usage for it and shows the report, or a
 * line for loading, failure or no usage. The span picks the answer, and a version counter asks for
 * it again after a retry or a deletion. Asking, deleting and the report all get their range from
 * `rangeOf`, so they cover the same days.
 */
import './usage.css';
import { useState } from 'react';
import { localMidnight } from '../../lib/formats/local-day.ts';
import type { UsageRange } from '../../lib/types/providers/usage-report.ts';
import { SectionHead } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { UsageReport } from './usage-report.tsx';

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
  // Raising it changes the third argument of `useAnswer` while the span stays as the key.
  const [version, setVersion] = useState(0);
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
      // The range is worked out on confirming, not when the question opens. The version rises only
      // after the attempt, so that the new sums are read once the deletion is through.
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
        <FailedLine onRetry={() => setVersion(version + 1)}>{answer.failure}</FailedLine>
      )}
      {usage &&
        (usage.totals.events + usage.utilities.length > 0 ? (
          <>
            <UsageReport usage={usage} span={span} range={rangeOf(span)} />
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

/**
 * A span of 7 starts at the midnight six days back and ends at tomorrow's, so today is whole. One
 * `now` serves both ends, which keeps them in step around midnight.
 */
function rangeOf(span: Span): UsageRange {
  const now = new Date();
  return { startAt: localMidnight(now, 1 - span), endAt: localMidnight(now, 1) };
}
