/*
 * Answers the display channels with fixed sources and a drawn phone screen. Starting a session
 * emits a live state and then a single still frame, both under the session id of the request.
 * Input and control calls are accepted but change nothing in the picture.
 */
import type { DisplaySessionRequest, DisplaySource, DisplaySourceKind } from '../../src/lib/types/display.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/**
 * The type demands an entry for every kind, so a lookup by kind finds a list, even if it is empty
 * as for ios.
 */
const SOURCES: Readonly<Record<DisplaySourceKind, DisplaySource[]>> = {
  android: [
    { kind: 'android', sourceId: 'emulator-5554', label: 'Pixel 9 · emulator-5554', detail: 'Emulator' },
    {
      kind: 'android',
      sourceId: 'R58N30',
      label: 'SM G991B · R58N30',
      detail: 'Allow this computer on the device',
    },
  ],
  ios: [],
  'desktop-screen': [{ kind: 'desktop-screen', sourceId: 'screen:1', label: 'Screen 1', detail: 'Primary screen' }],
  'desktop-window': [{ kind: 'desktop-window', sourceId: 'window:7', label: 'Invoices.ods' }],
};

/** An emulator with one app, shown as stills. */
export function deviceAnswers(standIn: StandIn): Handlers {
  // The live state goes out before the drawing begins, so listeners hear of the session before its
  // frame arrives.
  const show = async ({ sessionId, tabId }: DisplaySessionRequest): Promise<void> => {
    standIn.emit('display:captureState', { sessionId, phase: 'live', input: true });
    const [width, height] = [540, 1200];
    const frame = { sessionId, tabId, mime: 'image/png', width, height, timestamp: Date.now() } as const;
    standIn.emit('display:frame', { ...frame, bytes: await drawScreen(width, height) });
  };
  // Starting doesn't wait for the drawing: the handler returns nothing, and the frame follows as
  // an event.
  return {
    'display:presence': () => ({ available: false, offers: [] }),
    'display:listSources': (kind) => ({ kind, sources: SOURCES[kind] }),
    'display:start': (request) => void show(request),
    'display:demand': () => undefined,
    'display:input': () => undefined,
    'display:control': () => ({}),
    'display:notePanel': () => undefined,
    'display:stop': () => undefined,
    'screenshot:setShortcut': () => ({ registered: true }),
    'screenshot:retain': (_scope, path) => path,
  };
}

async function drawScreen(width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  // A canvas may return null instead of a context; the check also lets the calls below use it
  // without further tests.
  if (!context) throw new Error('Nothing can be drawn here');
  context.fillStyle = '#f5f4ee';
  context.fillRect(0, 0, width, height);
  // This colour stays set for the text, which sits below the 160 pixel band and so stands out
  // against the light ground.
  context.fillStyle = '#14382d';
  context.fillRect(0, 0, width, 160);
  context.font = '40px sans-serif';
  context.fillText('Invoice 2214', 40, 260);
  // Without options the canvas is encoded as PNG, which matches the mime type that the frame
  // declares.
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}
