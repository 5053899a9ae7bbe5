/*
 * Draws the column beside an open pull request: its checks, the agents' reports, its stack and its
 * facts. Checks, Stack and Facts work from one bundle and keep no state of their own, so a fresh
 * reading redraws them together. Choices leave through onHandOver or the openers of other places,
 * while reruns and edits go to the main process through the repository's api. Checks and Stack
 * vanish when they have nothing to tell; Facts is drawn regardless.
 */
import type { PullRequestCheck } from '../../../lib/types/source-control/pull-request.ts';
import { Delta } from '../../ui/delta.tsx';
import { Mark } from '../../ui/mark.tsx';
import { Menu, type MenuEntry } from '../../ui/menu.tsx';
import { clock } from '../../ui/times.ts';
import { openDeployments, openPullRequest } from '../github-places.ts';
import { ItemFacts } from '../item-facts.tsx';
import { useNameOf } from '../people.tsx';
import { isWebAddress } from '../reading-lines.tsx';
import { AgentReports } from './agent-reports.tsx';
import type { HandingProps } from './pull-request-sheet.tsx';
import { CHECK_MARKS, type PullProps, REVIEW_DEEDS, verdictsOf } from './pull-request-words.ts';

/**
 * The position is the rank in the sorted list, so failures lead and skipped checks come last. A
 * state that is missing here would get -1 from indexOf and land before the failures, so a new
 * state needs its place in this array too.
 */
const CHECK_ORDER: PullRequestCheck['state'][] = ['failure', 'pending', 'success', 'skipped'];

export function PullRequestSide(props: HandingProps) {
  return (
    <>
      <Checks {...props} />
      <AgentReports {...props} />
      <Stack {...props} />
      <Facts {...props} />
    </>
  );
}

function Checks({ repository, bundle, onHandOver }: HandingProps) {
  const { workspace, api, args, projectId } = repository;
  // toSorted copies, which leaves the bundle's own array in its order for the other parts that
  // read it. Checks of equal state keep the order they came in.
  const checks = bundle.checks.checks.toSorted((a, b) => CHECK_ORDER.indexOf(a.state) - CHECK_ORDER.indexOf(b.state));
  if (checks.length === 0) return null;
  // Skipped checks stay in the list but not in the count: 3 passed, 1 failed and 2 skipped read as
  // "3 of 4 passed".
  const counted = checks.filter(({ state }) => state !== 'skipped');
  // Several checks can belong to one run, and a run must be asked for once. Failed checks with the
  // run ids 7, 7 and none give a set of just 7. If no failed check has a run id, the set is empty
  // and the button is not drawn.
  const failedRuns = new Set(checks.flatMap(({ state, runId }) => (state === 'failure' && runId ? [runId] : [])));
  const runAgain = async () => {
    // One after the other, and the first write that does not succeed ends the loop, so the runs
    // behind it are not asked for.
    for (const runId of failedRuns)
      if (!(await repository.write(() => api.invoke('deployment:rerunRun', ...args, runId, 'failed')))) return;
  };
  // Handing over is offered for each check, the log only where there is a run. The address must be
  // http or https to get an entry, so one with another scheme, such as javascript:, never reaches
  // window.open.
  const entriesOf = (check: PullRequestCheck): MenuEntry[] => {
    const { runId, url } = check;
    return [
      { label: 'Hand to an agent…', run: () => onHandOver({ kind: 'check', check }) },
      ...(runId
        ? [{ label: 'Show its run and log', run: () => openDeployments(workspace, projectId, 'runs', runId) }]
        : []),
      ...(isWebAddress(url)
        ? [{ label: 'Open its page', run: () => void window.open(url, '_blank', 'noreferrer') }]
        : []),
    ];
  };
  return (
    <section aria-label="Checks">
      <div className="label">
        <h2>Checks</h2>
        <span className="fact">
          {counted.filter(({ state }) => state === 'success').length} of {counted.length} passed
        </span>
        <span className="push" />
        {failedRuns.size > 0 && (
          <button type="button" className="quiet small" onClick={() => void runAgain()}>
            Run again
          </button>
        )}
      </div>
      {checks.map((check, index) => (
        <Menu
          key={index}
          entries={entriesOf(check)}
          trigger={
            <button
              type="button"
              className={check.state === 'failure' ? 'item ended' : 'item'}
              title={check.description || check.name}
            >
              <Mark {...CHECK_MARKS[check.state]} />
              <span className="name">{check.name}</span>
              {check.startedAt && check.completedAt && (
                <span className="fact">{clock(Date.parse(check.completedAt) - Date.parse(check.startedAt))}</span>
              )}
            </button>
          }
        />
      ))}
    </section>
  );
}

function Stack({ repository: { workspace, projectId }, bundle: { stack, stackError, detail } }: PullProps) {
  // An error is reason enough to draw the section without any rows. Both can also show together,
  // the error above the rows.
  if (stack.length === 0 && !stackError) return null;
  // The heading takes the base of the first entry, so the stack has to arrive with its lowest pull
  // request first. In the rows, "|| undefined" leaves the aria-current attribute out instead of
  // writing "false" on each of the others.
  return (
    <section aria-label="Stack">
      <div className="label">
        <h2>Stack</h2>
        {stack[0] && <span className="fact cut">upon {stack[0].baseRef}</span>}
      </div>
      {stackError && <p>{stackError}</p>}
      {stack.map(({ number, title }) => (
        <button
          key={number}
          type="button"
          className="item bare"
          title={title}
          aria-current={number === detail.number || undefined}
          onClick={() => openPullRequest(workspace, projectId, number)}
        >
          <span className="name">{title}</span>
          <span className="fact">#{number}</span>
        </button>
      ))}
    </section>
  );
}

function Facts({ repository, bundle }: PullProps) {
  const { api, args } = repository;
  const { detail } = bundle;
  const nameOf = useNameOf();
  // One pair per reviewer, which is why the login can serve as the key below. A state that
  // REVIEW_DEEDS does not list would show the name with no words after it.
  const verdicts = [...verdictsOf(bundle)];
  return (
    <section>
      <dl className="facts">
        <dt>Reviews</dt>
        <dd>
          {verdicts.length === 0 && <span className="dim">None</span>}
          {verdicts.map(([login, state]) => (
            <div key={login}>
              {nameOf(login)} {REVIEW_DEEDS[state]}
            </div>
          ))}
        </dd>
        <ItemFacts
          repository={repository}
          item={detail}
          readItem={() => api.invoke('pr:detail', ...args, detail.number)}
          setAssignees={(logins) => api.invoke('pr:setAssignees', ...args, detail.number, logins)}
          setLabels={(names) => api.invoke('pr:setLabels', ...args, detail.number, names)}
          setMilestone={(milestone) => api.invoke('pr:setMilestone', ...args, detail.number, milestone)}
        />
        <dt>Size</dt>
        <dd>
          <Delta added={detail.additions} removed={detail.deletions} />
        </dd>
      </dl>
    </section>
  );
}
