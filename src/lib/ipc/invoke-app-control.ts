import { channel } from './channel.ts';

export const invokeAppControlContract = {
  'appControl:ready': channel(),
  'appControl:respond': channel(),
};
