import { isRecord } from '../../../lib/validation.ts';
import type { View } from '../../../shell/index.ts';
import { PageRelay, type PageObserver } from './page-relay.ts';

const SWIPE_TRAVEL_PX = 200;
const HORIZONTAL_RATIO = 3;
const WHEEL_DETENTS = 2;
const MIN_SWIPE_EVENTS = 6;
const NAVIGATION_COOLDOWN_MS = 600;
const GESTURE_PAUSE_MS = 200;
const NOTCH_PX = 50;
/** So many steps in a row, each shorter than the last, are a touchpad's gliding after the fingers have left it. */
const MOMENTUM_STEPS = 4;

export interface HistoryGestureFacts {
  readonly gesture: number;
  readonly startedAt: number;
  /** Negative is back. */
  readonly horizontal: number;
  readonly vertical: number;
  readonly momentum: boolean;
  readonly wheelDetents: number;
  readonly events: number;
  /** The page scrolls with it, or has taken it. */
  readonly pageOwns: boolean;
}

const SWIPE_OBSERVER: PageObserver = {
  name: 'history gesture reporter',
  source: `
    let facts, ending, last, slowing, count = 0;
    const scrolls = (node, by) => {
      if (!(node instanceof Element) || node.scrollWidth - node.clientWidth < 2) return false;
      const { overflowX, direction } = getComputedStyle(node);
      if (node !== document.scrollingElement && overflowX !== 'auto' && overflowX !== 'scroll') return false;
      const room = node.scrollWidth - node.clientWidth;
      const fromLeft = direction === 'rtl' ? room + node.scrollLeft : node.scrollLeft;
      return by < 0 ? fromLeft > 0 : by > 0 && fromLeft < room - 1;
    };
    addEventListener('scroll', () => { if (facts) facts.pageOwns = true; }, { capture: true, passive: true });
    addEventListener('wheel', event => {
      if (!event.isTrusted) return;
      if (!facts) {
        facts = { gesture: ++count, startedAt: Date.now(), horizontal: 0, vertical: 0, momentum: false, wheelDetents: 0, events: 0, pageOwns: false };
        last = slowing = 0;
      }
      const own = facts;
      const step = Math.abs(event.deltaX);
      own.horizontal += event.deltaX;
      own.vertical += Math.abs(event.deltaY);
      own.wheelDetents += step >= ${NOTCH_PX} && (own.events === 0 || step === last) ? 1 : 0;
      own.events += 1;
      own.pageOwns ||= event.shiftKey || event.ctrlKey || (step > 0 && event.composedPath().some(node => scrolls(node, event.deltaX)));
      slowing = step < last ? slowing + 1 : 0;
      last = step;
      const glides = slowing === ${MOMENTUM_STEPS};
      own.momentum ||= glides;
      const tell = () => { if (own.horizontal !== 0) report({ ...own }); };
      setTimeout(() => { own.pageOwns ||= event.defaultPrevented; if (glides) tell(); });
      clearTimeout(ending);
      ending = setTimeout(() => { facts = undefined; tell(); }, ${GESTURE_PAUSE_MS});
    }, { capture: true, passive: true });`,
};

function isHistoryGesture(value: unknown): value is HistoryGestureFacts {
  return (
    isRecord(value) &&
    ['gesture', 'startedAt', 'horizontal', 'vertical', 'wheelDetents', 'events'].every((name) =>
      Number.isFinite(value[name]),
    ) &&
    ['momentum', 'pageOwns'].every((name) => typeof value[name] === 'boolean')
  );
}

export function classifyHistoryGesture(facts: HistoryGestureFacts, platform: string): 'back' | 'forward' | null {
  const travel = Math.abs(facts.horizontal);
  if (facts.pageOwns || travel < SWIPE_TRAVEL_PX || travel < facts.vertical * HORIZONTAL_RATIO) return null;
  const isTouchpad =
    platform === 'darwin' ? facts.momentum : facts.wheelDetents < WHEEL_DETENTS && facts.events >= MIN_SWIPE_EVENTS;
  if (!isTouchpad) return null;
  return facts.horizontal < 0 ? 'back' : 'forward';
}

/** Two fingers to the side go back and forward. */
export function installBrowserHistorySwipe(view: View, platform: string = process.platform): void {
  /** Outlasts a document, since the next one gets the rest of the gesture. */
  let cooldownUntil = 0;
  let lastGesture: number | null = null;
  view.navigation.onDocumentReady(() => (lastGesture = null));
  new PageRelay(view, SWIPE_OBSERVER, (facts) => {
    if (!isHistoryGesture(facts) || facts.gesture === lastGesture || view.surface.state !== 'shown') return;
    const direction = classifyHistoryGesture(facts, platform);
    if (!direction || Math.min(facts.startedAt, Date.now()) < cooldownUntil) return;
    cooldownUntil = Date.now() + NAVIGATION_COOLDOWN_MS;
    lastGesture = facts.gesture;
    view.navigation.go(direction === 'back' ? -1 : 1);
  });
}
