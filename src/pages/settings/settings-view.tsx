import { ArrowLeft, Plus, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { SettingsPage } from '../state/navigation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moveThroughItems } from '../ui/use-arrow-keys.ts';
import { atTime } from '../ui/times.ts';
import { AddedAgentDialog } from './added-agent.tsx';
import { GeneralSettings } from './general-settings.tsx';
import { HarnessSettings } from './harness-settings.tsx';
import { KeyboardSettings } from './keyboard-settings.tsx';

const PAGES: { id: SettingsPage; name: string }[] = [
  { id: 'general', name: 'General' },
  { id: 'harnesses', name: 'Harnesses' },
  { id: 'keyboard', name: 'Keyboard' },
];

export function SettingsView({ page }: { page: SettingsPage }) {
  const { navigation } = useWorkspace();
  return (
    <>
      <header className="bar head-threads">
        <button type="button" className="quiet back" onClick={() => navigation.back()}><ArrowLeft className="i" />Settings</button><span className="push" /><kbd>Esc</kbd>
      </header>
      <nav className="threads pages" aria-label="Settings">
        <div className="scroll" onKeyDown={moveThroughItems}>
          {PAGES.map(each => (
            <button key={each.id} type="button" className="item" title={each.name} data-short={each.name.slice(0, 2)} autoFocus={each.id === page} aria-current={each.id === page ? 'page' : undefined} onClick={() => navigation.openSettings(each.id)}>
              <span className="name">{each.name}</span>
            </button>
          ))}
        </div>
      </nav>
      <header className="bar head-talk settings"><div className="col wide">
        <h1>{PAGES.find(each => each.id === page)?.name}</h1>
        {page === 'harnesses' && <HarnessesHead />}
      </div></header>
      <main className="talk settings"><div className="scroll"><div><div className="col wide">
        {page === 'general' && <GeneralSettings />}
        {page === 'harnesses' && <HarnessSettings />}
        {page === 'keyboard' && <KeyboardSettings />}
      </div></div></div></main>
    </>
  );
}

function HarnessesHead() {
  const { harnesses } = useWorkspace();
  const ready = useStore(harnesses.rows)?.filter(row => row.status === 'available').length ?? 0;
  const lookedAt = useStore(harnesses.lookedAt);
  const [adding, setAdding] = useState(false);
  return (
    <>
      <span className="fact">{ready} ready{lookedAt && `, looked at ${atTime(lookedAt)}`}</span><span className="push" />
      <button type="button" className="quiet" onClick={() => void harnesses.lookAgain()}><RefreshCw className="i" />Look again</button>
      <button type="button" className="quiet" onClick={() => setAdding(true)}><Plus className="i" />Add an ACP agent</button>
      {adding && <AddedAgentDialog onClose={() => setAdding(false)} />}
    </>
  );
}
