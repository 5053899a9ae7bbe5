/*
 * Draws the record of a thread: its commands, commits and files, the same for each other checkout
 * its workers used, then pictures and usage. `RunReceiptView` asks for the thread's own receipt
 * and for the crew's record separately, so the first can be shown while the second is still being
 * read. `Receipt` lays out one checkout, and `Group` puts a heading over each list of rows in it.
 */
import type { ReactNode } from 'react';
import type {
  ReceiptCheck,
  ReceiptCommit,
  ReceiptFile,
  ReceiptFileStatus,
  ReceiptTotals,
  RunReceipt,
} from '../../lib/types/run-receipt.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { StepRow } from '../conversation/steps/step-row.tsx';
import { crewStatuses } from '../state/crew.ts';
import { placeOfThread, reach, type FilePlace } from '../state/file-place.ts';
import { useSelected } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Delta } from '../ui/delta.tsx';
import { KindLetter } from '../ui/kind-letter.tsx';
import type { MarkName } from '../ui/mark.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { folderOf, nameOf } from '../files/path-names.ts';
import { KIND_LETTERS } from './change-names.ts';
import { readCrewRecord } from './crew-record.ts';
import { ThreadPictures } from './thread-pictures.tsx';
import { CrewUsage } from '../usage/crew-usage.tsx';
import { ThreadUsage } from '../usage/thread-usage.tsx';

/**
 * Several states share a letter: a copied file appears as created, and one with a changed type or
 * an unknown state as modified. The Record type makes the compiler ask for an entry when a status
 * is added.
 */
const LETTERS: Record<ReceiptFileStatus, { letter: string; label: string }> = {
  added: KIND_LETTERS.created,
  copied: KIND_LETTERS.created,
  deleted: KIND_LETTERS.deleted,
  modified: KIND_LETTERS.modified,
  renamed: { letter: 'R', label: 'Renamed' },
  'type-changed': KIND_LETTERS.modified,
  conflicted: { letter: '!', label: 'Conflicted' },
  unknown: KIND_LETTERS.modified,
};
/**
 * An aborted command has a mark of its own and is not shown as failed, in line with the separate
 * 'stopped' count in the heading.
 */
const OUTCOMES: Record<ReceiptCheck['outcome'], MarkName> = { passed: 'done', failed: 'fail', aborted: 'stop' };

/** What a thread has done since it began: its commits, the files in them and beside them, and how its commands ended. */
export function RunReceiptView({ thread }: { thread: Thread }) {
  const { api } = useWorkspace();
  const place = placeOfThread(thread);
  // `isWhole` is settled when the reading starts and travels with its receipt. Worked out while
  // drawing, it could call a receipt complete that was read when the agent was still at work.
  const answer = useAnswer(
    thread.id,
    async () => ({
      // The commands and files of a turn are known at its end.
      isWhole: !isAtWork(thread),
      receipt: await api.invoke('receipt:read', thread.projectId, thread.id, undefined, true),
    }),
    thread.status,
  );
  // Nothing below waits for this: the other checkouts and the crew's usage are added once they are
  // there, and a failure takes one line without hiding the thread's own receipt.
  const crew = useCrewRecord(thread);
  if (!answer)
    return (
      <div className="dock-state">
        <WorkingLine>Reading what was done</WorkingLine>
      </div>
    );
  if (!answer.value)
    return (
      <div className="dock-state">
        <FailedAnswer of={answer} />
      </div>
    );
  const { isWhole, receipt } = answer.value;
  return (
    <div className="scroll receipt">
      {!isWhole && <StateLine mark="run">What this turn does is listed here once it has ended.</StateLine>}
      <Receipt receipt={receipt} place={place} isWhole={isWhole} />
      {crew?.value?.elsewhere.map(({ worker, receipt: there }) => (
        <Receipt key={worker.id} receipt={there} place={placeOfThread(worker)} scope={there.scope.name} />
      ))}
      {crew?.failure && <FailedAnswer of={crew} />}
      <ThreadPictures thread={thread} />
      <ThreadUsage thread={thread} />
      {crew?.value && <CrewUsage crew={crew.value.used} />}
    </div>
  );
}

function useCrewRecord(thread: Thread) {
  const { api, threads } = useWorkspace();
  // The workers' statuses join the lead's own in the third argument below. The value thus changes
  // when a worker starts or ends, even if the lead's status stays the same.
  const statuses = useSelected(threads.all, (all) => crewStatuses(all, thread.id));
  return useAnswer(thread.id, () => readCrewRecord(api, threads, thread), `${thread.status} ${statuses}`);
}

/** `scope` names a checkout that is not the thread's own. Only a whole one proves that nothing was done. */
function Receipt({
  receipt,
  place,
  scope,
  isWhole = false,
}: {
  receipt: RunReceipt;
  place: FilePlace;
  scope?: string;
  /**
   * The checkouts of the crew leave this out, so an empty one of theirs draws nothing and does not
   * claim that nothing was done.
   */
  isWhole?: boolean;
}) {
  const { commits, files, uncommitted, checks, totals, uncommittedTotals, checkCounts, truncated, state, reason } =
    receipt;
  // A count of 0 is falsy and drops out: 3 passed, 0 failed and 1 aborted become '3 passed, 1
  // stopped'.
  const ended = [
    checkCounts.passed && `${checkCounts.passed} passed`,
    checkCounts.failed && `${checkCounts.failed} failed`,
    checkCounts.aborted && `${checkCounts.aborted} stopped`,
    truncated.checks && 'and more before',
  ]
    .filter(Boolean)
    .join(', ');
  // 'Commits' stays as it is for the thread's own checkout and becomes 'Commits in board' for one
  // named board.
  const title = (what: string) => (scope === undefined ? what : `${what} in ${scope}`);
  // That no tracked file changed is said only in the state 'ready'; otherwise the sentence speaks
  // of commands alone. Commands are drawn last first, with keys counted from the end: three have
  // the keys 3, 2, 1. When a fourth is appended it gets 4, and the older rows keep their keys and
  // with them their state.
  return (
    <>
      {reason && (
        <StateLine mark={state === 'unavailable' ? 'fail' : 'todo'}>
          {scope === undefined ? reason : `${scope}: ${reason}`}
        </StateLine>
      )}
      {isWhole && !reason && !commits.length && !uncommitted.length && !checks.length && (
        <StateLine mark="todo">
          {state === 'ready'
            ? 'This thread has run no command yet, and changed no tracked file.'
            : 'This thread has run no command yet.'}
        </StateLine>
      )}
      {checks.length > 0 && (
        <Group title={title('Commands')} fact={ended}>
          {checks.toReversed().map((check, index) => (
            <Check key={checks.length - index} check={check} />
          ))}
        </Group>
      )}
      {commits.length > 0 && (
        <Group title={title('Commits')} fact={`${commits.length}${truncated.commits ? ' and more' : ''}`}>
          {commits.map((commit) => (
            <Commit key={commit.hash} commit={commit} now={receipt.readAt} />
          ))}
        </Group>
      )}
      <Files title={title('Committed')} place={place} files={files} totals={totals} more={truncated.files} />
      <Files
        title={title('Tracked files not committed yet')}
        place={place}
        files={uncommitted}
        totals={uncommittedTotals}
        more={truncated.uncommitted}
      />
    </>
  );
}

/**
 * The title also names the section for assistive technology, so the lists of two checkouts are
 * told apart there by the scope in it.
 */
function Group({
  title,
  fact,
  figure,
  children,
}: {
  title: string;
  fact: string;
  figure?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section aria-label={title}>
      <h2>
        {title}
        <span className="fact">{fact}</span>
        <span className="push" />
        {figure}
      </h2>
      {children}
    </section>
  );
}

function Check({ check: { command, outcome, exitCode, tail } }: { check: ReceiptCheck }) {
  // An exit code of 0 or none leaves the figure empty, while 2 gives 'code 2'. The output is
  // passed as a function, which leaves it to `StepRow` when to build it.
  return (
    <StepRow mark={OUTCOMES[outcome]} verb="Ran" code={command} isCommand figure={exitCode ? `code ${exitCode}` : ''}>
      {() => <pre>{tail ?? 'It printed nothing.'}</pre>}
    </StepRow>
  );
}

/**
 * `now` is the time the receipt was read, so drawing the row again does not shift the time it
 * tells.
 */
function Commit({ commit: { shortHash, subject, author, at }, now }: { commit: ReceiptCommit; now: number }) {
  return (
    <div className="done-line" title={`${subject}\n${author}`}>
      <code>{shortHash}</code>
      <span className="cut">{subject}</span>
      <span className="fact">{moment(at, now)}</span>
    </div>
  );
}

/**
 * The heading takes its figures from `totals` and does not add up the rows, because the list may
 * be cut short, which `more` tells.
 */
function Files({
  title,
  place,
  files,
  totals,
  more,
}: {
  title: string;
  place: FilePlace;
  files: readonly ReceiptFile[];
  totals: ReceiptTotals;
  more: boolean;
}) {
  const workspace = useWorkspace();
  // Resolves the place into the api, project and further arguments for the call below, so that a
  // worker's file is opened by way of the worker's place and not the lead's.
  const { api, projectId, rest } = reach(workspace.api, place);
  const open = (path: string) =>
    workspace.notices.attempt(() => api.invoke('projectFiles:openInEditor', projectId, path, ...rest));
  // An empty list draws nothing, heading included. A deleted file has nothing left to open, so its
  // button is disabled; a renamed one names both paths in its title but opens the new one.
  return (
    files.length > 0 && (
      <Group
        title={title}
        fact={`${count(totals.files, 'file')}${more ? ' and more' : ''}`}
        figure={<Delta added={totals.additions} removed={totals.deletions} />}
      >
        {files.map(({ path, oldPath, status, additions, deletions }) => (
          <button
            key={path}
            type="button"
            className="done-line"
            title={oldPath ? `${oldPath} → ${path}` : path}
            disabled={status === 'deleted'}
            onClick={() => void open(path)}
          >
            <KindLetter {...LETTERS[status]} />
            <span className="cut">
              {nameOf(path)}
              <span className="dir">{folderOf(path)}</span>
            </span>
            <Delta added={additions} removed={deletions} />
          </button>
        ))}
      </Group>
    )
  );
}
