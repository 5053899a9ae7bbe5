import { ArrowLeft, Plus, RefreshCw } from 'lucide-react';
import { useState, type ComponentType } from 'react';
import type { SettingsPage } from '../state/navigation.ts';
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

const PAGES: { id: SettingsPage; name: string; about?: string; Body: ComponentType }[] = [
  { id: 'general', name: 'General', about: 'How the app looks and behaves', Body: GeneralSettings },
  { id: 'harnesses', name: 'Harnesses', Body: HarnessSettings },
  { id: 'agents', name: 'Agents', about: 'What agents begin with, and the rules they follow', Body: AgentSettings },
  { id: 'notifications', name: 'Notifications', about: 'How you hear that an agent is done or needs you', Body: NotificationSettings },
  { id: 'keyboard', name: 'Keyboard', about: 'Press a button, then the new keys', Body: KeyboardSettings },
  { id: 'usage', name: 'Usage', about: 'What agents used and what it cost', Body: UsageSettings },
  { id: 'archive', name: 'Archive', about: 'What you put away, to bring back', Body: ArchiveSettings },
  { id: 'storage', name: 'Storage', about: 'What takes room on this machine, and when it goes', Body: StorageSettings },
  { id: 'about', name: 'About', about: 'The version, your data and reports', Body: AboutSettings },
];

export function SettingsView({ page }: { page: SettingsPage }) {
  const { navigation } = useWorkspace();
  const shown = PAGES.find(each => each.id === page);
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
        <h1>{shown?.name}</h1>
        {shown?.about && <span className="fact">{shown.about}</span>}
        {page === 'harnesses' && <HarnessesHead />}
      </div></header>
      <main className="talk settings"><div className="scroll"><div><div className="col wide">
        {shown && <shown.Body />}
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
