import type { DisplayControlAction, DisplayInputKey } from '../../../lib/types/display.ts';

/** Android's numbers of its keys. The power key is pressed by a command of its own, which tells what came of it. */
export const ANDROID_KEY_CODES: Readonly<Partial<Record<DisplayControlAction, number>>> = {
  home: 3,
  back: 4,
  recents: 187,
  'volume-up': 24,
  'volume-down': 25,
};

export const ANDROID_INPUT_KEY_CODES: Readonly<Record<DisplayInputKey, number>> = {
  enter: 66,
  backspace: 67,
  tab: 61,
  escape: 111,
  up: 19,
  down: 20,
  left: 21,
  right: 22,
};
