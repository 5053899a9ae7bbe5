/*
 * Answers questions about a computer-use driver with fixed values. Asking for the status has a
 * side effect: each time, one picture frame is emitted before the status is returned.
 */
import type { CuaBridgeStatus } from '../../src/lib/types/computer-use.ts';
import type { StandIn } from './stand-in.ts';

const PATH = '/home/ann/.local/bin/cua-driver';
/**
 * The installed version equals the target version here, while the update check names a newer one.
 * The two answers are independent, so a change of version has to be made in both.
 */
const STATUS: CuaBridgeStatus = {
  enabled: true,
  targetVersion: '0.34.0',
  supportedVersionRange: '0.28.2 or later',
  platform: 'linux',
  architecture: 'x64',
  downloadLabel: 'Download Cua 0.34.0 for Linux (x64)',
  installUrl: 'https://driver.test/',
  documentationUrl: 'https://driver.test/',
  updateUrl: 'https://driver.test/',
  permissionsUrl: 'https://driver.test/',
  repositoryUrl: 'https://driver.test/',
  installed: true,
  compatible: true,
  ready: true,
  mcpAvailable: true,
  daemonRunning: false,
  permissionStatus: 'not_required',
  binaryPath: PATH,
  version: '0.34.0',
  installations: [
    {
      path: PATH,
      realPath: PATH,
      aliases: [PATH],
      source: 'canonical',
      version: '0.34.0',
      compatible: true,
      appBundle: false,
      selected: true,
    },
  ],
};
/**
 * Drawn at 320 by 200, the size the frame reports. The cursor at 120, 60 lies within the white
 * field, which spans 20 to 300 across and 40 to 76 down.
 */
const DIALOG = `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200"><rect width="320" height="200" fill="#ddd"/><rect x="20" y="40" width="280" height="36" fill="#fff"/></svg>`;

/** A ready driver, by which an agent operates a dialog as soon as its settings are open. */
export const computerUseAnswers = (standIn: StandIn) => ({
  'utilities:computerUseStatus': () => {
    standIn.emit('computerUse:pipFrame', {
      pid: 7,
      appName: 'Invoices',
      windowId: 70,
      dataUrl: `data:image/svg+xml,${encodeURIComponent(DIALOG)}`,
      width: 320,
      height: 200,
      timestamp: 0,
      cursor: { visible: true, x: 120, y: 60 },
    });
    return STATUS;
  },
  'utilities:checkComputerUseUpdate': () => ({
    currentVersion: '0.34.0',
    latestVersion: '0.35.0',
    updateAvailable: true,
    cached: false,
  }),
  'utilities:pipVisible': () => undefined,
});
