/*
 * Lists the reports of the agents that work on a pull request, and opens either a report or the
 * thread behind it. The reports are asked for by the pull request's number, while the state of the
 * work comes from the known threads, joined by thread id. Together they give a mark and a few
 * words for each line, and the mark also decides what a click does. The button in the heading
 * hands over the whole pull request through onHandOver.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useState } from 'react';
import type { PrAgentReport } from '../../../lib/types/source-control/pull-request.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { useSelected, useStore } from '../../state/store.ts';
import { isAtWork } from '../../state/threads.ts';
import { Mark, type MarkName } from '../../ui/mark.tsx';
import { moment } from '../../ui/times.ts';
import { useAnswer } from '../../ui/use-answer.ts';
import { useNow } from '../../ui/use-now.ts';
import { RemoteText } from '../remote-text.tsx';
import type { HandingProps } from './pull-request-sheet.tsx';

const WORK = { triage: 'Reviews it', comment: 'Looks into the comment', check: 'Looks into the check' };

/**
 * The order of the checks matters: a thread that waits for approval or is at work comes before its
 * report, so content that is already there isn't called ready too early.
 */
function standingOf({ kind, content }: PrAgentReport, thread: Thread | undefined): [MarkName, string] {
  if (thread?.status === 'awaiting_approval') return ['question', 'Waits for you'];
  if (isAtWork(thread)) return ['run', WORK[kind]];
  // With the thread at rest the content decides, and empty content counts as no report.
  return content ? ['done', 'Its report is ready'] : ['stop', 'No report is written: see its thread'];
}

/** The agents that were handed something of the pull request. */
export function AgentReports({ repository, bundle, onHandOver }: HandingProps) {
  const { workspace, api, projectId, changes } = repository;
  const { number } = bundle.detail;
  const now = useNow(60_000);
  const threads = useStore(workspace.threads.known);
  // A report is written by the time its agent stops.
  const working = useSelected(workspace.threads.known, (all) => [...all.values()].filter(isAtWork).length);
  // Until there is an answer with a value the list is empty, and only the heading with its button
  // shows.
  const reports =
    useAnswer(String(number), () => api.invoke('pr:agentReports', projectId, number), `${working} ${useStore(changes)}`)
      ?.value ?? [];
  const [shownId, setShownId] = useState<string>();
  // Looked up by id at each render, so the open dialog follows the newest reading of the report,
  // and goes away if the report is no longer listed.
  const shown = reports.find(({ id }) => id === shownId);
  // A report without a thread leads nowhere, and the click then does nothing.
  const openThread = ({ threadId }: PrAgentReport) => threadId && void workspace.openFrom(projectId, threadId);
  return (
    <section aria-label="Agents">
      <div className="label">
        <h2>Agents</h2>
        <span className="push" />
        <button type="button" className="quiet small" onClick={() => onHandOver({ kind: 'triage' })}>
          Hand to an agent
        </button>
      </div>
      {reports.map((report) => {
        const [mark, words] = standingOf(report, threads.get(report.threadId ?? ''));
        // A report that hasn't been updated goes by the time it was made.
        const time = report.updatedAt ?? report.createdAt;
        return (
          <button
            key={report.id}
            type="button"
            className="item two"
            title={report.title}
            onClick={() => (mark === 'done' ? setShownId(report.id) : openThread(report))}
          >
            <Mark name={mark} />
            <span className="name">{report.title}</span>
            {time && <span className="fact">{moment(time, now)}</span>}
            <span className="under">{words}</span>
          </button>
        );
      })}
      {shown && (
        <Dialog.Root open onOpenChange={(open) => open || setShownId(undefined)}>
          <Dialog.Portal>
            <Dialog.Backdrop className="backdrop" />
            <Dialog.Popup className="dialog form-dialog agent-report">
              <Dialog.Title>{shown.title}</Dialog.Title>
              <RemoteText text={shown.content} pictures={false} />
              <div className="answers">
                <button type="button" className="plain" disabled={!shown.threadId} onClick={() => openThread(shown)}>
                  Open its thread
                </button>
                <Dialog.Close className="quiet">Close</Dialog.Close>
              </div>
            </Dialog.Popup>
          </Dialog.Portal>
        </Dialog.Root>
      )}
    </section>
  );
}
