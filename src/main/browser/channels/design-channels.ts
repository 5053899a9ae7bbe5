/*
 * Registers the handlers for inspecting elements in a tab's page and for controlling playback and
 * capturing frames of a composition. Arming, focusing and setting markers look the tab up first
 * and hand its view to the inspector. Theme, playback and capture pass on just the validated tab
 * id, and leave finding the page to the unit that they call.
 */
import { TRANSPORT_COMMANDS } from '../../../lib/design/composition-scripts.ts';
import { assertEnum } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { BrowserService } from '../browser-service.ts';
import { validateInspectorTheme } from '../design/inspector-events.ts';
import { validateTabId } from '../validation/ids.ts';
import {
  validateInspectorMarkers,
  validateInspectorReferenceId,
  validateTransportValue,
} from '../validation/page-values.ts';

/** Pointing at elements of a page, and playing what a page films. */
export function serveDesignChannels(ipc: Pick<TrustedIpcMain, 'handle'>, { tabs, design }: BrowserService): void {
  const { inspector, transport, frames } = design;

  ipc.handle('browser:inspectSetArmed', (_event, tab, armed, theme) => {
    const { tabId, view } = tabs.requireTab(validateTabId(tab));
    if (typeof armed !== 'boolean') throw new TypeError('Inspect mode must be a boolean');
    // A theme that is left out and one that is null both arrive as null; anything else must pass
    // validation, or the mode stays unchanged.
    return inspector.setArmed(
      tabId,
      view,
      armed,
      theme === undefined || theme === null ? null : validateInspectorTheme(theme),
    );
  });
  ipc.handle('browser:inspectFocus', (_event, tab, markerId, scroll) => {
    const { tabId, view } = tabs.requireTab(validateTabId(tab));
    if (typeof scroll !== 'boolean') throw new TypeError('Inspector focus scroll flag must be a boolean');
    inspector.focus(tabId, view, validateInspectorReferenceId(markerId), scroll);
  });
  ipc.handle('browser:inspectSetMarkers', (_event, tab, markers) => {
    const { tabId, view } = tabs.requireTab(validateTabId(tab));
    inspector.syncMarkers(tabId, view, validateInspectorMarkers(markers));
  });
  ipc.handle('browser:inspectSetTheme', (_event, tab, theme) =>
    inspector.syncTheme(validateTabId(tab), validateInspectorTheme(theme)),
  );

  ipc.handle('browser:transport', (_event, tab, name, value) => {
    // The command is settled first, because it decides which values are valid.
    const command = assertEnum(name, TRANSPORT_COMMANDS, 'Playback command');
    return transport.run(validateTabId(tab), command, validateTransportValue(command, value));
  });
  ipc.handle('browser:transportState', (_event, tab) => transport.state(validateTabId(tab)));
  // The seconds go through the rule for the value of `freeze`, so a capture takes the same times
  // as that command and refuses the same ones.
  ipc.handle('browser:captureFrame', (_event, tab, seconds) =>
    frames.captureCompositionFrame(validateTabId(tab), Number(validateTransportValue('freeze', seconds))),
  );
}
