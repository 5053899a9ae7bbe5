import { channel } from './channel.ts';

export const invokeDisplayContract = {
  'display:listSources': channel(),
  'display:start': channel(),
  'display:demand': channel(),
  'display:stop': channel(),
  'display:control': channel(),
  'display:input': channel(),
  'display:inputPermission': channel(),
  'display:requestInputPermission': channel(),
  'display:openInputSettings': channel(),
  'display:presence': channel(),
  'display:notePanel': channel(),
};
