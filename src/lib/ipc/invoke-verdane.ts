import type { VerdaneCheck, VerdaneStatus } from '../types/verdane.ts';
import { channel } from './channel.ts';

/** The key goes in and never comes back. */
export const invokeVerdaneContract = {
  'verdane:getStatus': channel<() => VerdaneStatus>(),
  'verdane:setKey': channel<(value: string) => VerdaneStatus>(),
  'verdane:clearKey': channel<() => VerdaneStatus>(),
  'verdane:check': channel<() => VerdaneCheck>(),
};
