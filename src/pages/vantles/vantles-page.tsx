import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { PresentedVantle } from '../../lib/types/vantle.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { FailedLine, WorkingLine } from '../ui/state-line.tsx';
import { useNow } from '../ui/use-now.ts';
import { LocalDetail } from './local-detail.tsx';
import { RegisterAgentDialog } from './register-agent-dialog.tsx';
import { SetupBar } from './setup-view.tsx';
import { VantleDetail } from './vantle-detail.tsx';
import { VantleDialog } from './vantle-dialog.tsx';
import { standingOf } from './vantle-standing.ts';
import { type Vantles, vantlesOf } from './vantles.ts';

export function VantlesPage({ subject }: SubjectProps) {
  const vantles = vantlesOf(useWorkspace());
  const registry = useStore(vantles.registry);
  const failure = useStore(vantles.failure);
  const isChecking = useStore(vantles.checking).size > 0;
  const items = useItems(vantles, registry?.vantles ?? [], registry?.defaultVantleId);
  const [chosenId, choose] = useState(subject);
  const [dialog, setDialog] = useState<'add' | 'register'>();
  useEffect(() => {
    void vantles.load();
  }, [vantles]);
  const chosen = registry?.vantles.find(({ id }) => id === chosenId) ?? registry?.vantles[1] ?? registry?.vantles[0];
  const show = (id: string) => {
    choose(id);
    setDialog(undefined);
  };
  return (
    <List
      label="Vantles"
      groups={[{ items }]}
      chosen={chosen?.id}
      onChoose={choose}
      actions={
        <>
          {items.length > 2 && (
            <button type="button" className="quiet" disabled={isChecking} onClick={() => void vantles.lookAtAll()}>
              Check all
            </button>
          )}
          <button type="button" className="quiet" onClick={() => setDialog('register')}>
            Register agent
          </button>
          <button type="button" className="quiet" onClick={() => setDialog('add')}>
            <Plus className="i" />
            Add a Vantle
          </button>
        </>
      }
      bar={chosen?.kind === 'ssh' && <SetupBar vantleId={chosen.id} />}
    >
      {failure && <FailedLine onRetry={() => void vantles.load()}>{failure}</FailedLine>}
      {!registry && !failure && <WorkingLine>Looking for your machines</WorkingLine>}
      {chosen?.kind === 'local' && <LocalDetail onAdd={() => setDialog('add')} />}
      {chosen?.kind === 'ssh' && <VantleDetail key={chosen.id} vantle={chosen} />}
      {dialog === 'add' && <VantleDialog onSaved={show} onClose={() => setDialog(undefined)} />}
      {dialog === 'register' && <RegisterAgentDialog onRegistered={show} onClose={() => setDialog(undefined)} />}
    </List>
  );
}

function useItems(vantles: Vantles, all: readonly PresentedVantle[], defaultVantleId?: string): ListItem[] {
  const peeks = useStore(vantles.peeks);
  const checking = useStore(vantles.checking);
  const setups = useStore(vantles.setups);
  const now = useNow(60_000);
  const ids = all.flatMap(({ id, kind }) => (kind === 'ssh' ? [id] : [])).join(' ');
  // Only what is stored: each machine is asked itself when somebody turns to it.
  useEffect(() => {
    for (const id of ids.split(' ').filter(Boolean)) void vantles.follow(id);
  }, [vantles, ids]);
  return all.map((vantle): ListItem => {
    const { id, name, kind } = vantle;
    const fact = id === (defaultVantleId ?? LOCAL_VANTLE_ID) ? 'default' : undefined;
    if (kind === 'local') return { id, name, fact, mark: 'done', markLabel: 'Ready', under: 'This computer' };
    const { mark, words } = standingOf(vantle, peeks.get(id), setups.get(id)?.operation, checking.has(id), now);
    return { id, name, fact, mark, markLabel: words, under: words, also: vantle.connection.host };
  });
}
