import { useSelected } from '../state/store.ts';
import { keysOf, showKeys } from '../state/shortcuts.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Answers how the keys of a command are written on this machine. */
export function useKeys(): (id: string) => string {
  const { settings, api, features } = useWorkspace();
  const bindings = useSelected(settings.config, (config) => config?.keybindings);
  return (id) => {
    const shortcut = features.shortcuts.find((each) => each.id === id);
    return shortcut ? showKeys(keysOf(shortcut, bindings), api.windowInfo.platform) : '';
  };
}
