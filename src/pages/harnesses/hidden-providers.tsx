import { useEffect, useState } from 'react';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/** Which of OpenCode's providers offer their models. */
export function HiddenProvidersDialog({ harnessId, onClose }: { harnessId: string; onClose: () => void }) {
  const { api, catalogs, harnesses } = useWorkspace();
  const offered = useStore(catalogs.list).filter((catalog) => catalog.harnessId === harnessId);
  const isReading = useStore(catalogs.reading);
  const hidden = useAnswer(harnessId, () => api.invoke('providerAccounts:getHiddenProviders', harnessId));
  const added = useAnswer(harnessId, () => api.invoke('baseUrlProviders:list'));
  const [changes, setChanges] = useState<Readonly<Record<string, boolean>>>({});
  useEffect(() => void catalogs.load(INBOX_PROJECT_ID), [catalogs]);
  // A hidden one is in no catalog.
  const named = [...offered, ...(added?.value ?? []).filter((each) => each.harnessId === harnessId)];
  const ids = [...new Set([...offered.map(({ id }) => id), ...(hidden?.value ?? [])])].toSorted();

  const save = async () => {
    for (const [id, hide] of Object.entries(changes))
      await api.invoke('providerAccounts:setProviderHidden', harnessId, id, hide);
    void harnesses.connected(harnessId);
  };
  return (
    <FormDialog
      title="Providers on offer"
      confirm="Save"
      ready={Object.keys(changes).length > 0}
      onSubmit={save}
      onClose={onClose}
    >
      <p className="why">One without a tick stays signed in and offers no models, in your terminal too.</p>
      {hidden?.failure && <FailedAnswer of={hidden} />}
      {hidden?.value &&
        ids.map((id) => (
          <Tick
            key={id}
            checked={!(changes[id] ?? hidden.value.includes(id))}
            onChange={(isOffered) => setChanges({ ...changes, [id]: !isOffered })}
          >
            {named.find((each) => each.id === id)?.name ?? id}
          </Tick>
        ))}
      {isReading && <WorkingLine>Asking for its providers</WorkingLine>}
    </FormDialog>
  );
}
