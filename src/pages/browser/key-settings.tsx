import { KeyBindings } from '../settings/keyboard-settings.tsx';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Tick } from '../ui/tick.tsx';
import { browserKeys } from './keymap.ts';

export function BrowserKeySettings() {
  const { api, settings } = useWorkspace();
  const sitesFirst = useSelected(settings.config, (config) => config?.allowSiteKeymapOverride ?? false);
  return (
    <>
      <h2>In the browser</h2>
      <KeyBindings shortcuts={browserKeys(api.windowInfo.platform)} />
      <Tick
        checked={sitesFirst}
        note="A site that has keys of its own gets them first. The keys for tabs and the address stay yours."
        onChange={(allowSiteKeymapOverride) => void settings.change({ allowSiteKeymapOverride })}
      >
        Site shortcuts
      </Tick>
    </>
  );
}
