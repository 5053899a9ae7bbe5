/*
 * Maps the channels that look for, download and install an update of the app to the signatures of
 * their calls.
 */
import type { Changelog, UpdateBlockers, UpdaterStatus } from '../types/updater.ts';
import { channel } from './channel.ts';

/**
 * Download and both installs answer nothing, so a caller learns the state from
 * `updater:getStatus`; a changelog may be null.
 */
export const invokeUpdaterContract = {
  'updater:check': channel<(explicit?: boolean) => UpdaterStatus>(),
  'updater:getStatus': channel<() => UpdaterStatus>(),
  'updater:getChangelog': channel<() => Changelog | null>(),
  'updater:download': channel<() => void>(),
  'updater:install': channel<() => void>(),
  'updater:blockers': channel<() => UpdateBlockers>(),
  'updater:forceInstall': channel<() => void>(),
};
