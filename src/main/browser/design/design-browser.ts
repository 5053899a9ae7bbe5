/*
 * Builds the parts that serve designs and films and ties the inspector to the life of a tab.
 * Events from the inspector are given their place in the window and then sent on as
 * `browser:inspectEvent`.
 */
import type { AnchoredInspectorEvent, InspectorEvent } from '../../../lib/types/browser/inspector.ts';
import type { BrowserService } from '../browser-service.ts';
import { BrowserInspector } from './browser-inspector.ts';
import { CaptureTracker } from './capture-tracker.ts';
import { DesignSurfaces } from './design-surfaces.ts';
import { CompositionFrames } from './playback/composition-frames.ts';
import { CompositionTransport } from './playback/composition-transport.ts';

/** What the browser does for designs and films: it shows, inspects and plays them. */
export class DesignBrowser {
  readonly surfaces: DesignSurfaces;
  readonly inspector: BrowserInspector;
  readonly transport: CompositionTransport;
  readonly frames: CompositionFrames;
  readonly capture: CaptureTracker;

  constructor(browser: BrowserService) {
    this.transport = new CompositionTransport(browser);
    // Takes the transport, which must therefore exist first.
    this.frames = new CompositionFrames(browser, this.transport);
    this.surfaces = new DesignSurfaces(browser);
    this.capture = new CaptureTracker(browser);
    this.inspector = new BrowserInspector((tabId, event) =>
      browser.send('browser:inspectEvent', tabId, anchored(browser, tabId, event)),
    );
    // A commit replaces the document, so the inspector must void waits on the old one and arm
    // itself again.
    browser.hooks.tabCreated.add(({ tabId, view }) => view.navigation.onCommitted(() => this.inspector.reset(tabId)));
    browser.hooks.tabClosing.add(({ tabId }) => this.inspector.forget(tabId));
  }
}

function anchored({ marks }: BrowserService, tabId: string, event: InspectorEvent): AnchoredInspectorEvent {
  if (event.kind === 'closed') return event;
  const rect = event.kind === 'pick' ? event.target.rect : event.rect;
  // The page measures in its own pixels: x 100 at zoom 1.5, in a surface that begins at 20,
  // becomes 170.
  return { ...event, anchor: marks.anchorInWindow(tabId, rect) };
}
