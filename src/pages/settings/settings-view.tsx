import { ArrowLeft, Plus, RefreshCw } from 'lucide-react';
import { useState, type ComponentType } from 'react';
import { SETTINGS_PAGES, type SettingsPage } from '../state/navigation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moveThroughItems } from '../ui/use-arrow-keys.ts';
import { atTime } from '../ui/times.ts';
import { AboutSettings } from './about-settings.tsx';
import { AddedAgentDialog } from './added-agent.tsx';
import { AgentSettings } from './agent-settings.tsx';
import { ArchiveSettings } from './archive-settings.tsx';
import { GeneralSettings } from './general-settings.tsx';
import { HarnessSettings } from './harness-settings.tsx';
import { KeyboardSettings } from './keyboard-settings.tsx';
import { NotificationSettings } from './notification-settings.tsx';
import { StorageSettings } from './storage-settings.tsx';
import { UsageSettings } from './usage-settings.tsx';

const BODIES: Record<SettingsPage, ComponentType> = {
  general: GeneralSettings, harnesses: HarnessSettings, agents: AgentSettings, notifications: NotificationSettings, keyboard: KeyboardSettings,
  usage: UsageSettings, archive: ArchiveSettings, storage: StorageSettings, about: AboutSettings,
};

export function SettingsView({ page }: { page: SettingsPage }) {
  const { navigation } = useWorkspace();
  const shown = SETTINGS_PAGES.find(each => each.id === page);
  const Body = BODIES[page];
  return (
    <>
      <header className="bar head-threads">
        <button type="button" className="quiet back" onClick={() => navigation.back()}><ArrowLeft className="i" />Settings</button><span className="push" /><kbd>Esc</kbd>
      </header>
      <nav className="threads pages" aria-label="Settings">
        <div className="scroll" onKeyDown={moveThroughItems}>
          {SETTINGS_PAGES.map(each => (
            <button key={each.id} type="button" className="item" title={each.name} data-short={each.name.slice(0, 2)} autoFocus={each.id === page} aria-current={each.id === page ? 'page' : undefined} onClick={() => navigation.openSettings(each.id)}>
              <span className="name">{each.name}</span>
            </button>
          ))}
        </div>
      </nav>
      <header className="bar head-talk settings"><div className="col wide">
        <h1>{shown?.name}</h1>
        {shown?.about && <span className="fact">{shown.about}</span>}
        {page === 'harnesses' && <HarnessesHead />}
      </div></header>
      <main className="talk settings"><div className="scroll"><div><div className="col wide">
        <Body />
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
