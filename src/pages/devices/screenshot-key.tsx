/*
 * Shows the settings for the screenshot shortcut: its key bindings, and one line of text under
 * them. That line follows the registration result in the workspace's `key` store, so it changes
 * when the store does.
 */
import type { ShortcutRegistration } from '../../lib/types/screenshot.ts';
import { KeyBindings } from '../settings/keyboard-settings.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { SCREENSHOT_KEY, screenshotsOf } from './screenshots.ts';

/**
 * The type asks for a sentence for each possible reason, so a reason added to
 * `ShortcutRegistration` will not compile until it has one here.
 */
const PROBLEMS: Readonly<Record<NonNullable<ShortcutRegistration['reason']>, string>> = {
  'unsupported-platform':
    'This desktop lets no program take a picture of the screen. Take it with the desktop’s own tool, and paste it into your message.',
  unbound: 'Without keys, the command palette still has it.',
  reserved: 'The system keeps these keys for its own screenshots. Choose others.',
  'in-use': 'Another program has these keys already. Choose others.',
  invalid: 'The system knows no such keys. Choose others.',
};

export function ScreenshotKey() {
  const key = useStore(screenshotsOf(useWorkspace()).key);
  return (
    <>
      <h2>In every program</h2>
      <KeyBindings shortcuts={[SCREENSHOT_KEY]} />
      <p className="why fact">
        {key?.reason ? PROBLEMS[key.reason] : 'The part that you choose joins the message that you are writing here.'}
      </p>
    </>
  );
}
