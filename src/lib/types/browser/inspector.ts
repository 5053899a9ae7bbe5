import type { BrowserBounds, InspectorMarker } from './browser.ts';

/** The two colours of what the inspector draws in a page. */
export interface InspectorTheme {
  ink: string;
  onInk: string;
}

/** What a person pointed at, as their agent is told of it. */
export interface InspectorTarget {
  /** Finds the element again. */
  selector: string;
  /** Finds the frame that it lies in; absent for the page itself. */
  frame?: string;
  /** The document that holds it. */
  url: string;
  tag: string;
  text: string;
  html: string;
  /** From the nearest one outwards. */
  ancestors: string[];
  rect: BrowserBounds;
}

/** `closed` means that picking has ended. */
export type InspectorEvent =
  | { kind: 'pick'; target: InspectorTarget }
  | { kind: 'marker'; id: string; rect: BrowserBounds }
  | { kind: 'closed' };

/** With the place in the window that the event is about. */
export type AnchoredInspectorEvent =
  | (Exclude<InspectorEvent, { kind: 'closed' }> & { anchor: BrowserBounds })
  | Extract<InspectorEvent, { kind: 'closed' }>;

export type InspectorCommand =
  | { name: 'arm' | 'disarm' | 'cease' }
  | { name: 'theme'; theme: InspectorTheme }
  | { name: 'markers'; markers: readonly InspectorMarker[] }
  | { name: 'focus'; id: string; scroll: boolean };

/** How much of an element is told. */
export const INSPECTOR_LIMITS = { text: 400, html: 600, ancestors: 6, markers: 40 } as const;
