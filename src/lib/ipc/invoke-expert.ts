import { channel } from './channel.ts';

export const invokeExpertContract = {
  'experts:state': channel(),
  'experts:decide': channel(),
};
