/*
 * Describes the computer that the app runs on, with links to its agents and to adding other
 * machines. It uses the same default setting and the same table of specs as a remote machine,
 * under the fixed local id. Nothing here depends on the inspection except the last section.
 */
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { DefaultSetting } from './default-setting.tsx';
import { Specs } from './specs.tsx';

/** This computer, which is always there. */
export function LocalDetail({ onAdd }: { onAdd: () => void }) {
  const { api, navigation } = useWorkspace();
  // Just the value is kept. While the inspection runs, or if it yields none, the section about the
  // machine is left out and the settings work as usual.
  const status = useAnswer('', () => api.invoke('vantle:inspect', LOCAL_VANTLE_ID))?.value;
  return (
    <Detail title="Local" lead="The computer that this app runs on">
      <DefaultSetting vantleId={LOCAL_VANTLE_ID} />
      <Setting name="Agents" note="Which agents are installed here, and their accounts.">
        <button type="button" className="plain" onClick={() => navigation.openSettings('harnesses')}>
          Show them
        </button>
      </Setting>
      <Setting
        name="Other machines"
        note="Agents can work on any machine that you reach over SSH. They go on there while this computer is off, until they need an answer."
      >
        <button type="button" className="plain" onClick={onAdd}>
          Add a Vantle
        </button>
      </Setting>
      {status?.specs && (
        <>
          <DetailHeading title="Machine" />
          <Specs specs={status.specs} />
        </>
      )}
    </Detail>
  );
}
