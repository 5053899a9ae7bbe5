import type { KeyChord } from '../../shell/index.ts';

const CLOSE: KeyChord = { key: 'w', control: true, shift: false, alt: false, meta: false };
const CLOSE_MAC: KeyChord = { key: 'w', control: false, shift: false, alt: false, meta: true };
const NEW_TERMINAL: KeyChord = { key: 't', control: true, shift: true, alt: false, meta: false };
const NEW_TERMINAL_MAC: KeyChord = { key: 't', control: false, shift: false, alt: false, meta: true };

/** Developer tools and reloading: an installed app is no web page. */
const BROWSER_KEYS: readonly KeyChord[] = [
  { key: 'f12' },
  { key: 'i', control: true, shift: true },
  { key: 'i', meta: true, alt: true },
  { key: 'f5' },
  { key: 'r', control: true },
  { key: 'r', meta: true },
];

interface WindowKeysSituation {
  platform: NodeJS.Platform;
  terminalFocused: boolean;
  shippedBuild: boolean;
}

export const closeChord = (platform: NodeJS.Platform): KeyChord => (platform === 'darwin' ? CLOSE_MAC : CLOSE);
export const newTerminalChord = (platform: NodeJS.Platform): KeyChord =>
  platform === 'darwin' ? NEW_TERMINAL_MAC : NEW_TERMINAL;

/** The keys that the main process takes before the page sees them. */
export function withheldKeys({ platform, terminalFocused, shippedBuild }: WindowKeysSituation): KeyChord[] {
  return [
    // Outside macOS the chord deletes a word in a terminal.
    ...(platform === 'darwin' || !terminalFocused ? [closeChord(platform)] : []),
    ...(terminalFocused ? [newTerminalChord(platform)] : []),
    ...(shippedBuild ? BROWSER_KEYS : []),
  ];
}
