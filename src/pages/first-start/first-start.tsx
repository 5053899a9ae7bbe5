/*
 * Lays out the ways to begin beside a list of the agents detected on this machine. Its buttons
 * either call the workspace directly or set the flags on which the clone and new-project dialogs
 * open. The agents' part takes its rows from `useAgentsOfNow` and shows a waiting line until it
 * has them. The same rows then feed the list and a hint to connect a provider, which appears only
 * when no other agent was found.
 */
import { RefreshCw, Settings } from 'lucide-react';
import { APP_NAME } from '../../lib/brand.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import { useWorkspace } from '../state/workspace.ts';
import { HarnessAction } from '../harnesses/harness-action.tsx';
import { harnessFacts } from '../harnesses/harness-facts.ts';
import { useAgentsOfNow } from '../harnesses/use-agents-of-now.ts';
import { useLacksProvider } from '../harnesses/use-lacks-provider.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useKeys } from '../ui/use-keys.ts';

/**
 * The property names are the ids that `keys` is asked for, so they must be ids it knows. They are
 * drawn in the order written here.
 */
const HINTS = {
  palette: 'Search and every command',
  'next-waiting': 'The next thread that needs you',
  'new-thread': 'A new thread',
};

export function FirstStart() {
  const workspace = useWorkspace();
  const keys = useKeys();
  return (
    <>
      <header className="bar head-first">
        <b>{APP_NAME}</b>
        <span className="push" />
        <IconButton
          label="Settings"
          icon={Settings}
          title={`Settings  ${keys('settings')}`}
          onClick={() => workspace.navigation.openSettings()}
        />
      </header>
      <main className="first">
        <section className="start">
          <h1>Open a folder to&nbsp;start</h1>
          <p>
            Any folder works. In a git repository you also get branches, and separate work trees for threads that must
            not disturb each other.
          </p>
          <div className="answers">
            <button type="button" className="primary big" onClick={() => void workspace.openFolder()}>
              Open a folder<kbd>{keys('open-folder')}</kbd>
            </button>
            <button type="button" className="plain big" onClick={() => workspace.asksForClone.set(true)}>
              Clone a repository
            </button>
            <button type="button" className="plain big" onClick={() => workspace.asksForNewProject.set(true)}>
              New project
            </button>
            <button type="button" className="plain big" onClick={() => void workspace.newChat()}>
              New chat
            </button>
          </div>
          <p className="fact">Or drop a folder anywhere in this window.</p>
          <dl className="keys">
            {Object.entries(HINTS).map(([id, what]) => (
              <div key={id}>
                <dt>{keys(id)}</dt>
                <dd>{what}</dd>
              </div>
            ))}
          </dl>
        </section>
        <FoundAgents />
      </main>
    </>
  );
}

function FoundAgents() {
  const { harnesses } = useWorkspace();
  // Without a value the search still runs. An empty array is truthy, so it ends the waiting line
  // and gives an empty list.
  const rows = useAgentsOfNow();
  return (
    <section className="found" aria-label="Agents on this machine">
      <header>
        <h2>Agents on this machine</h2>
        <span className="push" />
        <button type="button" className="quiet" onClick={() => void harnesses.lookAgain()}>
          <RefreshCw className="i" />
          Look again
        </button>
      </header>
      {rows ? (
        <ol className="agents">
          {rows.map((row) => (
            <FoundAgent key={row.id} row={row} />
          ))}
        </ol>
      ) : (
        <WorkingLine>Looking for agents</WorkingLine>
      )}
      {rows && <NothingInstalled rows={rows} />}
      <p className="fact">Signed-in agents are used as they are. Their own settings and folders stay untouched.</p>
    </section>
  );
}

/** The agent that comes with the app needs only a provider. */
function NothingInstalled({ rows }: { rows: readonly HarnessDetectionRow[] }) {
  const { harnesses } = useWorkspace();
  // Recognised by the kind of its execution target, not by a fixed id. A row without a target is
  // passed over.
  const own = rows.find((row) => row.executionTarget?.kind === 'bundled');
  // This hook has to run before the early return below, because React needs the same hooks in the
  // same order on each render. It is therefore also called when `own` is undefined.
  const lacksProvider = useLacksProvider(own);
  // Any status but `not_found` on another row hides the hint, even if that agent is not ready for
  // use. With the bundled agent and two others at `not_found` the hint shows; once one of the two
  // gets another status, it goes. `own` comes from the same array, so comparing by identity is
  // enough to leave it out.
  if (!own || !lacksProvider || rows.some((row) => row !== own && row.status !== 'not_found')) return null;
  const connect = (
    <button type="button" className="primary" onClick={() => harnesses.connecting.set({ harnessId: own.id })}>
      Connect a provider
    </button>
  );
  // The button sets `connecting` to this agent's id, so the request is for the bundled agent
  // whatever else is listed.
  return (
    <StateLine mark="todo" action={connect}>
      There is nothing to install: {own.name} works with a key or subscription of yours.
    </StateLine>
  );
}

function FoundAgent({ row }: { row: HarnessDetectionRow }) {
  // The home folder is passed along for the facts to be worked out with. The row shows the path
  // from these facts, while its tooltip keeps the full `resolvedPath`.
  const facts = harnessFacts(row, useWorkspace().api.windowInfo.home);
  return (
    <li>
      <Mark name={facts.mark} label={facts.state} />
      <b className="cut">{row.name}</b>
      <span className="cut">{facts.version}</span>
      <code className="cut" title={row.resolvedPath}>
        {facts.path}
      </code>
      <HarnessAction row={row} isSignedIn={false} />
    </li>
  );
}
