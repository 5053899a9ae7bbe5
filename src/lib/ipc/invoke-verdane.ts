import { channel } from './channel.ts';

export const invokeVerdaneContract = {
  'verdane:getStatus': channel(),
  'verdane:setKey': channel(),
  'verdane:clearKey': channel(),
  'verdane:check': channel(),
};
