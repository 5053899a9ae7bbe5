/*
 * Gives the page a frozen `screenshotOverlay` object whose functions pass straight to the main
 * process over one transport: the frame is asked for and awaited, the rest is sent without waiting
 * for an answer. Without a transport the global stays undefined.
 */
import {
  SCREENSHOT_OVERLAY_CHANNELS,
  type OverlayFrame,
  type ScreenshotOverlayBridge,
} from '../lib/windows/screenshot-overlay.ts';
import { connect } from './transport.ts';

const transport = connect();
if (transport) {
  const { frame, ready, select, cancel, fail } = SCREENSHOT_OVERLAY_CHANNELS;
  const screenshotOverlay: ScreenshotOverlayBridge = {
    // The program's own answer, in the form that both sides share.
    frame: () => transport.invoke(frame) as Promise<OverlayFrame>,
    ready: () => transport.send(ready),
    select: (selection) => transport.send(select, selection),
    cancel: () => transport.send(cancel),
    fail: (reason) => transport.send(fail, reason),
  };
  Object.defineProperty(globalThis, 'screenshotOverlay', { value: Object.freeze(screenshotOverlay) });
}
