import { useSelected } from '../state/store.ts';
import { keysOf, showKeys, type ShortcutId } from '../state/shortcuts.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Answers how the chord of a shortcut is written on this machine. */
export function useKeys(): (id: ShortcutId) => string {
  const { settings, api } = useWorkspace();
  const bindings = useSelected(settings.config, (config) => config?.keybindings);
  return (id) => showKeys(keysOf(id, bindings), api.windowInfo.platform);
}
