import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Tick } from '../ui/tick.tsx';

const TABS = [
  ['switcherTerminalTabs', 'Terminals in the switcher'],
  ['switcherFileTabs', 'Files in the switcher'],
  ['switcherThreadBrowserTabs', 'Browser tabs in the switcher'],
] as const;

export function SwitcherSettings() {
  const { settings } = useWorkspace();
  const config = useStore(settings.config);
  return (
    <>
      <h2>Switcher</h2>
      <p className="why fact">Ctrl Tab goes back to the conversations you were at, and to what is open beside them.</p>
      {TABS.map(([key, name]) => (
        <Tick key={key} checked={config?.[key] ?? true} onChange={(on) => void settings.change({ [key]: on })}>
          {name}
        </Tick>
      ))}
    </>
  );
}
