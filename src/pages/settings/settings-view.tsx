import { ArrowLeft, Plus, RefreshCw } from 'lucide-react';
import { useState, type ComponentType } from 'react';
import { SETTINGS_PAGES, type SettingsPage } from '../state/navigation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { atTime } from '../ui/times.ts';
import { AboutSettings } from './about-settings.tsx';
import { AddedAgentDialog } from '../harnesses/added-agent.tsx';
import { ArchiveSettings } from './archive-settings.tsx';
import { GeneralSettings } from './general-settings.tsx';
import { HarnessSettings } from '../harnesses/harness-settings.tsx';
import { KeyboardSettings } from './keyboard-settings.tsx';
import { ModelsSettings } from './models-settings.tsx';
import { NotificationSettings } from '../notifications/notification-settings.tsx';
import { RulesSettings } from './rules-settings.tsx';
import { SettingsMenu } from './settings-menu.tsx';
import { StorageSettings } from './storage-settings.tsx';
import { UsageSettings } from './usage-settings.tsx';
import { useShownSetting } from './use-shown-setting.ts';

const BODIES: Record<SettingsPage, ComponentType> = {
  general: GeneralSettings,
  harnesses: HarnessSettings,
  models: ModelsSettings,
  rules: RulesSettings,
  notifications: NotificationSettings,
  keyboard: KeyboardSettings,
  usage: UsageSettings,
  archive: ArchiveSettings,
  storage: StorageSettings,
  about: AboutSettings,
};

export function SettingsView({ page, setting }: { page: SettingsPage; setting?: string | undefined }) {
  const { navigation } = useWorkspace();
  const place = useShownSetting(page, setting);
  const shown = SETTINGS_PAGES.find((each) => each.id === page);
  const Body = BODIES[page];
  return (
    <>
      <header className="bar head-threads">
        <button type="button" className="quiet back" onClick={() => navigation.back()}>
          <ArrowLeft className="i" />
          Settings
        </button>
        <span className="push" />
        <kbd>Esc</kbd>
      </header>
      <SettingsMenu page={page} />
      <header className="bar head-talk settings">
        <div className="col wide">
          <h1>{shown?.name}</h1>
          <span className="fact about cut">{shown?.about}</span>
          {page === 'harnesses' && <HarnessesHead />}
        </div>
      </header>
      <main className="talk settings">
        <div key={page} className="scroll">
          <div ref={place}>
            <div className="col wide">
              <Body />
            </div>
          </div>
        </div>
      </main>
    </>
  );
}

function HarnessesHead() {
  const { harnesses } = useWorkspace();
  const lookedAt = useStore(harnesses.lookedAt);
  const [looking, setLooking] = useState(false);
  const [adding, setAdding] = useState(false);
  const lookAgain = () => {
    setLooking(true);
    void harnesses.lookAgain().finally(() => setLooking(false));
  };
  return (
    <>
      <span className="push" />
      <button
        type="button"
        className="quiet"
        disabled={looking}
        title={lookedAt ? `Looked at ${atTime(lookedAt)}` : undefined}
        onClick={lookAgain}
      >
        <RefreshCw className="i" />
        {looking ? 'Looking' : 'Look again'}
      </button>
      <button type="button" className="quiet" onClick={() => setAdding(true)}>
        <Plus className="i" />
        Add an ACP agent
      </button>
      {adding && <AddedAgentDialog onClose={() => setAdding(false)} />}
    </>
  );
}
