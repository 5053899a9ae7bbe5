/*
 * Shows how a machine is reached and protected, together with settings that ask the machine to do
 * or check something. Facts come from two sources: the peek in the shared store, and the status
 * that came with the entry. The clock and the GitHub setting each keep their own outcome and busy
 * state, so one can run while the other waits.
 */
import { useState } from 'react';
import type { VantleGitVerification } from '../../lib/types/vantle-setup.ts';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { Setting } from '../settings/setting.tsx';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { DefaultSetting } from './default-setting.tsx';
import { protectionWords } from './protection.ts';
import { Specs } from './specs.tsx';
import { vantlesOf } from './vantles.ts';

/**
 * The keys are the values of connection.authentication, so a new way to log in needs a sentence
 * here.
 */
const LOGINS = {
  agent: 'With the keys that SSH has here',
  identity: 'With a key file',
  vault: 'With a key that is kept encrypted',
  password: 'With a password that is kept encrypted',
};

/** How a machine is reached, what it is, and its clock and its identity for GitHub. */
export function ConnectionView({ vantle, onChange }: { vantle: PresentedVantleEntry; onChange: () => void }) {
  const vantles = vantlesOf(useWorkspace());
  const { id, connection, connectionStatus } = vantle;
  // Undefined as long as the store holds no peek for this machine, hence the optional steps below.
  const peek = useSelected(vantles.peeks, (peeks) => peeks.get(id));
  // The peek goes first, and the status of the entry fills in where it says nothing. The specs
  // below follow the same rule.
  const protection = peek?.sshProtection ?? connectionStatus?.sshProtection;
  const specs = peek?.probe?.specs ?? connectionStatus?.specs;
  return (
    <>
      <Setting name="SSH" note={`${LOGINS[connection.authentication]}, port ${connection.port}.`}>
        <button type="button" className="plain" onClick={onChange}>
          Change…
        </button>
      </Setting>
      <Setting name="Protection" note={protectionWords(protection)}>
        <span className="fact">{protection?.keyExchange}</span>
      </Setting>
      <DefaultSetting vantleId={id} />
      <ClockSetting vantleId={id} zone={peek?.preflight?.report.timezone.current ?? peek?.probe?.timezone} />
      <GitIdentitySetting vantleId={id} />
      {specs && (
        <>
          <DetailHeading title="Machine" />
          <Specs specs={specs} />
        </>
      )}
    </>
  );
}

/**
 * The note shows the message of the last attempt if there is one, then the zone that was passed
 * in, then that it is not known.
 */
function ClockSetting({ vantleId, zone }: { vantleId: string; zone: string | undefined }) {
  const vantles = vantlesOf(useWorkspace());
  const [outcome, setOutcome] = useState<string>();
  const [isBusy, setIsBusy] = useState(false);
  const match = async () => {
    setIsBusy(true);
    // If attempt yields no result, the outcome becomes undefined, and the note falls back to the
    // zone.
    setOutcome((await vantles.attempt(() => vantles.api.invoke('vantle:timezone:sync', vantleId)))?.message);
    setIsBusy(false);
  };
  return (
    <Setting name="Time zone" note={outcome ?? zone ?? 'Not known yet'}>
      <button type="button" className="plain" disabled={isBusy} onClick={() => void match()}>
        Match this computer
      </button>
    </Setting>
  );
}

/**
 * Asks on demand, not on opening. The answer takes the place of the explanation, and a public key
 * that comes with it is printed below.
 */
function GitIdentitySetting({ vantleId }: { vantleId: string }) {
  const vantles = vantlesOf(useWorkspace());
  const [found, setFound] = useState<VantleGitVerification>();
  const [isBusy, setIsBusy] = useState(false);
  const verify = async () => {
    setIsBusy(true);
    // An attempt without a result clears the earlier answer too, so the explanation returns and
    // the printed key disappears.
    setFound(await vantles.attempt(() => vantles.api.invoke('vantle:verifyGitIdentity', vantleId)));
    setIsBusy(false);
  };
  return (
    <>
      <Setting
        name="GitHub"
        note={
          found ? (
            <span className="said">{found.message}</span>
          ) : (
            'Whether GitHub accepts the key that this machine has of its own. Setup installs one.'
          )
        }
      >
        <button type="button" className="plain" disabled={isBusy} onClick={() => void verify()}>
          Ask GitHub
        </button>
      </Setting>
      {found?.publicKey && <pre className="log">{found.publicKey}</pre>}
    </>
  );
}
