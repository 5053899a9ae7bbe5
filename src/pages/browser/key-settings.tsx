/*
 * Lists the browser's shortcuts for the current platform in the keyboard settings, from the same
 * table that the keymap uses.
 */
import { KeyBindings } from '../settings/keyboard-settings.tsx';
import { SettingsAt } from '../settings/setting-field.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { browserKeys } from './keymap.ts';

export function BrowserKeySettings() {
  const { api } = useWorkspace();
  return (
    <>
      <h2>In the browser</h2>
      <KeyBindings shortcuts={browserKeys(api.windowInfo.platform)} />
      <SettingsAt place="keyboard/browser" />
    </>
  );
}
