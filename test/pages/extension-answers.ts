/*
 * Answers the browser's calls about extensions with two fixed ones: one with a button, a popup and
 * an update waiting, the other switched off and without these. Activity, popup windows and claimed
 * tabs come back empty.
 */
import type { BrowserExtensionView } from '../../src/lib/types/extension.ts';
import type { Handlers } from './stand-in.ts';

const reader: BrowserExtensionView = {
  id: 'a'.repeat(32),
  name: 'Reader',
  version: '2.1',
  description: 'Takes everything but the text off a page.',
  source: 'webstore',
  webstoreId: 'a'.repeat(32),
  popupPath: 'popup.html',
  optionsPath: 'options.html',
  hasButton: true,
  blockedHosts: ['bank.example'],
  allowedHosts: [],
  pinned: true,
  iconDataUrl: null,
  declaredPermissions: ['storage', 'tabs', 'debugger', '<all_urls>'],
  missingCapabilities: ['debugger'],
  warnings: ['Its companion program "com.example.voice" does not answer.'],
  injected: 'prepend-classic',
  enabled: true,
  boxes: [''],
  installedAt: 2,
  updateAvailableVersion: '2.2',
  updateAsks: [],
};
/**
 * The spread comes first so that the fields below it win. What is not named here, such as the
 * permissions, is the very same array as in `reader`, so changing it in place would change both.
 */
const recorder: BrowserExtensionView = {
  ...reader,
  id: 'b'.repeat(32),
  name: 'Recorder',
  popupPath: null,
  hasButton: false,
  pinned: false,
  warnings: [],
  enabled: false,
  installedAt: 1,
  updateAvailableVersion: null,
  updateAsks: [],
};

export function extensionAnswers(): Handlers {
  return {
    'browser:listExtensions': () => [reader, recorder],
    'browser:listExtensionActivity': () => [],
    'browser:listPopupWindows': () => [],
    'browser:listAgentTabClaims': () => [],
    'browser:loadTabs': () => null,
  };
}
