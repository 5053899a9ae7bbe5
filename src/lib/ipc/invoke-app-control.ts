import type { AppControlAnswer } from '../types/tools/app-control.ts';
import { channel } from './channel.ts';

export const invokeAppControlContract = {
  /** The calling page answers `appControl:request` from now on. */
  'appControl:ready': channel<() => void>(),
  'appControl:respond': channel<(requestId: string, answer: AppControlAnswer) => void>(),
};
