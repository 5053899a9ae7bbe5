import { channel } from './channel.ts';

export const invokeUpdaterContract = {
  'updater:check': channel<(explicit?: boolean) => unknown>(),
  'updater:getStatus': channel<() => unknown>(),
  'updater:getChangelog': channel<() => unknown>(),
  'updater:download': channel<() => void>(),
  'updater:install': channel<() => void>(),
  'updater:blockers': channel<() => unknown>(),
  'updater:forceInstall': channel<() => void>(),
};
