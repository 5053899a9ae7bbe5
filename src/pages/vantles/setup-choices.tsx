import { useState } from 'react';
import { AGENTS } from '../../lib/agents.ts';
import type { HarnessObservation } from '../../lib/types/vantle-setup.ts';
import type { PresentedVantleEntry, VantleSetupConfiguration } from '../../lib/types/vantle.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { TextBlock } from '../ui/text-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { vantlesOf } from './vantles.ts';

/** What is wanted when nobody has said anything. */
const USUAL = AGENTS.filter(({ elsewhere }) => elsewhere === 'usual').map(({ id }) => id);

/** What the machine is, and what it shall get. */
export function SetupChoices({
  vantle: { id, name },
  previous,
  onBegun,
}: {
  vantle: PresentedVantleEntry;
  previous: VantleSetupConfiguration | undefined;
  onBegun: () => void;
}) {
  const vantles = vantlesOf(useWorkspace());
  const peek = useSelected(vantles.peeks, (peeks) => peeks.get(id));
  const assessment = peek?.preflight?.assessment;
  const isChecking = useSelected(vantles.checking, (checking) => checking.has(id));
  const [chosen, choose] = useState(() => previous?.selectedHarnesses.map(({ harnessId }) => harnessId) ?? USUAL);
  const [options, setOptions] = useState({
    synchronizeAccounts: previous?.synchronizeAccounts ?? true,
    synchronizeConfiguration: previous?.synchronizeConfiguration ?? true,
    packageUpgrades: previous?.packageUpgrades ?? false,
  });
  const [hasGitKey, setHasGitKey] = useState(previous?.git.enabled ?? false);
  const [gitKey, setGitKey] = useState('');
  const [isStarting, setIsStarting] = useState(false);
  // A machine that is out of reach is told of above.
  const isThere = peek !== undefined && peek.error === undefined;
  const failure = isThere ? peek.preflightError : undefined;
  if (!assessment)
    return isChecking || (isThere && failure === undefined) ? (
      <WorkingLine>Looking at the machine</WorkingLine>
    ) : (
      <StateLine
        mark={failure === undefined ? 'todo' : 'fail'}
        action={
          <button type="button" className="plain" onClick={() => void vantles.look(id, true)}>
            Look at it
          </button>
        }
      >
        {failure ?? 'Setup begins with a look at the machine.'}
      </StateLine>
    );
  const { issues, harnesses } = assessment;
  const offered = harnesses.filter(({ supported }) => supported);
  const isBlocked = issues.some(({ blocking }) => blocking);
  const lacksKey = hasGitKey && gitKey.trim() === '' && previous?.git.privateKeyRef === undefined;
  const start = async () => {
    setIsStarting(true);
    const hasBegun = await vantles.setUp(id, {
      configuration: {
        ...options,
        selectedHarnesses: offered
          .filter(({ harnessId }) => chosen.includes(harnessId))
          .map(({ harnessId }) => ({ harnessId, install: true, update: true })),
        git: { ...previous?.git, enabled: hasGitKey, host: 'github' },
      },
      ...(hasGitKey && gitKey.trim() !== '' && { gitIdentity: { privateKey: gitKey } }),
    });
    setIsStarting(false);
    if (hasBegun) onBegun();
  };
  const option = (key: keyof typeof options, label: string, note: string) => (
    <Tick checked={options[key]} note={note} onChange={(isOn) => setOptions({ ...options, [key]: isOn })}>
      {label}
    </Tick>
  );
  return (
    <>
      {issues.map(({ code, message, blocking }) => (
        <StateLine key={`${code} ${message}`} mark={blocking ? 'fail' : 'review'}>
          {message}
        </StateLine>
      ))}
      <DetailHeading title="Agents" />
      {offered.map((harness) => (
        <Tick
          key={harness.harnessId}
          checked={chosen.includes(harness.harnessId)}
          note={noteOf(harness)}
          onChange={(isOn) =>
            choose(isOn ? [...chosen, harness.harnessId] : chosen.filter((each) => each !== harness.harnessId))
          }
        >
          {harness.name}
        </Tick>
      ))}
      <DetailHeading title="What comes along" />
      {option('synchronizeAccounts', 'Accounts', 'Agents are signed in there as they are here.')}
      {options.synchronizeAccounts &&
        option('synchronizeConfiguration', 'Settings of the agents', 'Models and preferences, never conversations.')}
      {option('packageUpgrades', 'Upgrade the packages of the machine', 'Never its operating-system release.')}
      <Tick
        checked={hasGitKey}
        note="Without one, the machine uses the key that this computer has for GitHub."
        onChange={setHasGitKey}
      >
        A key of its own for GitHub
      </Tick>
      {hasGitKey && (
        <TextBlock
          label="Private key"
          rows={4}
          spellCheck={false}
          placeholder={previous?.git.privateKeyRef ? 'Stays as it is' : '-----BEGIN OPENSSH PRIVATE KEY-----'}
          value={gitKey}
          onChange={setGitKey}
        />
      )}
      {assessment.privilege !== 'none' && (
        <p className="fact">
          Setup also sets its clock and time zone to those of this computer, for all that runs there.
        </p>
      )}
      <div className="line">
        <button
          type="button"
          className="primary"
          disabled={isBlocked || lacksKey || isStarting}
          onClick={() => void start()}
        >
          Set up {name}
        </button>
      </div>
    </>
  );
}

function noteOf({ health, installedVersion }: HarnessObservation): string | undefined {
  if (health === 'healthy') return `${installedVersion} is there, and is brought up to date.`;
  return health === 'broken' ? 'It is there, but does not answer.' : undefined;
}
