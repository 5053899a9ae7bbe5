import type { Point } from '../../../lib/windows/view-layers.ts';

export const AGENT_REF_ATTRIBUTE = 'data-tdl-ref';
/** `r12` in the page's own document, `f2r7` in its frame 2. */
export const REFERENCE = /^(?:f(\d{1,3}))?r\d{1,6}$/;
export const REDACTED = '[redacted]';

export const refSelector = (ref: string): string => `[${AGENT_REF_ATTRIBUTE}="${ref}"]`;

/** A deep selector, whose parts ` >>> ` joins across shadow roots, or that of a reference. */
interface Named {
  selector: string;
}

export interface CursorAppearance {
  fill: string;
  stroke: string;
  accent: string;
  scale: number;
}

export interface QueryRequest {
  selector?: string;
  text?: string;
  role?: string;
  tag?: string;
  scope?: string;
  pointerTargets: boolean;
  limit: number;
  maxText: number;
  attributes: boolean;
  properties: string[];
  style: string[];
  accessibility: boolean;
  allProperties: boolean;
  outerHtml: number;
}

type Nothing = Record<string, never>;

/** The scripts of `page/`, and what each is given. Their answers come from the page's own world, and are not trusted. */
export interface PageRequests {
  snapshot: { interactiveOnly: boolean; maxElements: number; maxText: number };
  query: QueryRequest;
  actionTarget: Named;
  wait: {
    timeoutMs: number;
    selector?: string;
    gone: boolean;
    visible: boolean;
    text?: string;
    urlIncludes?: string;
    changed: boolean;
  };

  prepareTyping: Named & { append: boolean };
  type: Named & { text: string; append: boolean };
  fieldValue: Named;
  focus: Named;
  select: Named & { value?: string; label?: string; values: string[] };
  check: Named & { checked: boolean };
  combobox: Named & { open: boolean };
  listboxOptions: Nothing;
  fileInput: Named;

  elementPoint: Named;
  elementRect: Named;
  isHovered: Named;
  domClick: Named;
  hitTest: Point;
  scroll: Partial<Named> & { to?: 'top' | 'bottom'; deltaX: number; deltaY: number };
  viewport: Nothing;
  placeInParent: Nothing;
  /** `point` is one of the frame's own viewport. */
  revealFrame: { place: number; url: string; name: string; point: Point };
  cursor: { hide: true } | (Point & { hide: false; appearance: CursorAppearance });
}
