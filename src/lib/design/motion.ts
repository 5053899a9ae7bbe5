/*
 * Turns an untyped description of a motion into checked values, then into CSS, and builds the
 * script that previews that CSS in a page or samples the animations running there. Input should
 * pass `validateAuthoredMotion` first, because `authoredMotionCss` checks only the target id again
 * and writes the other values into the CSS as they are. `designMotionPageScript` chooses between
 * preview and inspection, and the page answers with the shape of `MotionPreview` or
 * `MotionInspection`.
 */
import { isRecord } from '../validation.ts';

/**
 * In milliseconds. A word added to `CHOICES.duration` needs an entry here too, since
 * `authoredMotionCss` looks its time up by that word.
 */
const MOTION_DURATIONS = { immediate: 0, feedback: 120, control: 160, reveal: 220 } as const;

const CHOICES = {
  purpose: ['feedback', 'continuity', 'attention'],
  trigger: ['enter', 'hover', 'press', 'focus'],
  frequency: ['frequent', 'occasional'],
  duration: ['immediate', 'feedback', 'control', 'reveal'],
  easing: ['ease-out', 'ease-in-out', 'linear'],
} as const;

/** Default, least and most. */
const STATE_FIELDS = {
  opacity: [1, 0, 1],
  x: [0, -100, 100],
  y: [0, -100, 100],
  scale: [1, 0.5, 1.5],
  rotate: [0, -180, 180],
} as const;

/** One end of a motion: `x` and `y` in rem, `rotate` in degrees. */
export type MotionState = Record<keyof typeof STATE_FIELDS, number>;

export type AuthoredMotion = { [Name in keyof typeof CHOICES]: (typeof CHOICES)[Name][number] } & {
  from: MotionState;
  to: MotionState;
};

/**
 * Filled in by `PAGE_SCRIPT`, which is a string that the compiler cannot check against this type,
 * so a change to one has to be made in the other.
 */
export interface MotionSample {
  /** On the page's own clock, in milliseconds. */
  at: number;
  /**
   * Counts all pending or running animations, including those beyond the 100 that `animations`
   * lists.
   */
  total: number;
  truncated: boolean;
  animations: {
    target: string | null;
    state: string;
    /**
     * Null when the timing gives no finite number.
     */
    duration: number | null;
    infinite: boolean;
    properties: string[];
    /**
     * True when the element's box has a size and overlaps the viewport; opacity and covering
     * elements are not considered.
     */
    visible: boolean;
  }[];
}

export interface MotionInspection {
  url: string;
  reducedMotion: boolean;
  samples: [MotionSample, MotionSample];
  limitations: string[];
}

export interface MotionPreview {
  previewOnly: true;
  targetId: string;
  reducedMotion: boolean;
}

export function validateAuthoredMotion(raw: unknown): AuthoredMotion {
  if (!isRecord(raw)) throw new TypeError('motion is required');
  // Returns the listed word itself rather than the raw value, which gives the result its narrow
  // type without a cast.
  const choice = <const T>(name: string, allowed: readonly T[]): T => {
    const found = allowed.find((each) => each === raw[name]);
    if (found === undefined) throw new TypeError(`Invalid motion ${name}`);
    return found;
  };
  return {
    purpose: choice('purpose', CHOICES.purpose),
    trigger: choice('trigger', CHOICES.trigger),
    frequency: choice('frequency', CHOICES.frequency),
    duration: choice('duration', CHOICES.duration),
    easing: choice('easing', CHOICES.easing),
    from: motionState(raw['from'], 'from'),
    to: motionState(raw['to'], 'to'),
  };
}

function motionState(raw: unknown, name: string): MotionState {
  if (!isRecord(raw)) throw new TypeError(`Invalid ${name} state`);
  const field = (key: keyof MotionState): number => {
    const [normal, least, most] = STATE_FIELDS[key];
    // Null counts as missing and takes the default, whereas 0 is kept.
    const value = raw[key] ?? normal;
    // Written as a negated range so that NaN, for which both comparisons are false, is rejected
    // too. The limits themselves are allowed: a scale of 1.5 passes and 1.6 throws.
    if (typeof value !== 'number' || !(value >= least && value <= most)) throw new TypeError(`Invalid ${name}.${key}`);
    return value;
  };
  return { opacity: field('opacity'), x: field('x'), y: field('y'), scale: field('scale'), rotate: field('rotate') };
}

export function motionTargetId(raw: unknown): string {
  // The pattern admits only letters, digits, `_` and `-`, so the id can stand in a selector and in
  // a keyframes name without escaping.
  if (typeof raw === 'string' && /^[A-Za-z][\w-]{0,79}$/.test(raw)) return raw;
  throw new TypeError('targetId must be a unique source element id, beginning with a letter, at most 80 characters');
}

const declarationOf = ({ opacity, x, y, scale, rotate }: MotionState): string =>
  `opacity:${opacity};translate:${x}rem ${y}rem;scale:${scale};rotate:${rotate}deg;`;

/** Moves the element through the single transform properties, so that its own `transform` stays in force. */
export function authoredMotionCss(id: string, motion: AuthoredMotion): string {
  const selector = `#${motionTargetId(id)}`;
  const { trigger, frequency, easing } = motion;
  const duration = MOTION_DURATIONS[motion.duration];
  const [from, to] = [declarationOf(motion.from), declarationOf(motion.to)];
  if (trigger === 'enter') {
    const name = `tdl-motion-${id}`;
    // `both` holds the `from` state before the animation starts and the `to` state after it ends.
    // With reduced motion the element gets the `to` state directly, so it still ends up where the
    // animation would leave it.
    return (
      `@keyframes ${name}{from{${from}}to{${to}}}` +
      `${selector}{animation:${name} ${duration}ms ${easing} both;}` +
      `@media(prefers-reduced-motion:reduce){${selector}{animation:none;${to}}}`
    );
  }
  const active = `${selector}${{ hover: ':hover', press: ':active', focus: ':focus-visible' }[trigger]}`;
  // A browser takes the transition time from the rule that applies after the change. This value
  // therefore governs entering the state, and the base rule's `duration` governs leaving it: a
  // press with `control` acts at once and eases back in 160ms.
  const entry = frequency === 'frequent' || trigger === 'press' ? 0 : duration;
  // The reduced-motion block names the active selector as well, because `#pay:hover` outweighs a
  // plain `#pay`. It comes last to win over the equally specific rules before it, and it leaves
  // the change of opacity in place.
  return (
    `${selector}{${from}transition-property:opacity,translate,scale,rotate;` +
    `transition-duration:${duration}ms;transition-timing-function:${easing};}` +
    `${active}{${to}transition-duration:${entry}ms;}` +
    `@media(prefers-reduced-motion:reduce){${selector},${active}{transition:none;translate:none;scale:1;rotate:0deg;}}`
  );
}

export interface MotionScriptInput {
  /** With `motion`: a preview. Without both: an inspection. */
  readonly targetId?: string;
  readonly motion?: AuthoredMotion;
  /** Between the two samples of an inspection. */
  readonly sampleMs: number;
}

/** The one script by which motion is previewed or watched in a page: its text is fixed, and its input is data. */
export function designMotionPageScript({ targetId, motion, sampleMs }: MotionScriptInput): string {
  // With only one of the two given, `css` is null and the script inspects instead. An id that does
  // not fit throws here, before any script exists.
  const css = targetId !== undefined && motion ? authoredMotionCss(targetId, motion) : null;
  return `(${PAGE_SCRIPT})(${JSON.stringify({ targetId: css === null ? null : targetId, css, sampleMs })})`;
}

/**
 * Runs in the page, so it can use nothing from this module except its argument. A preview needs
 * exactly one matching element and reuses a single style element, so it replaces the preview
 * before it. The time added to the keyframes name makes an `enter` animation play again even when
 * the CSS is otherwise the same. An inspection takes one sample, waits `sampleMs` and takes
 * another; each reads at most 64 keyframes per animation.
 */
const PAGE_SCRIPT = `async ({ targetId, css, sampleMs }) => {
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (css !== null) {
    if (document.querySelectorAll('#' + CSS.escape(targetId)).length !== 1)
      throw new Error('Motion target must match exactly one element');
    let style = document.querySelector('style[data-tdl-motion-preview]');
    if (!style) {
      style = document.createElement('style');
      style.setAttribute('data-tdl-motion-preview', '');
      document.head.append(style);
    }
    const name = 'tdl-motion-' + targetId;
    style.textContent = css.replaceAll(name, name + '-preview-' + Math.round(performance.now() * 1000));
    return { previewOnly: true, targetId, reducedMotion };
  }
  const LISTED = 100;
  const NOT_ANIMATED = ['offset', 'computedOffset', 'easing', 'composite'];
  const isVisible = element => {
    const box = element.getBoundingClientRect();
    return box.width > 0 && box.height > 0 && box.right > 0 && box.bottom > 0 && box.left < innerWidth && box.top < innerHeight;
  };
  const describe = animation => {
    const effect = animation.effect;
    const element = effect && effect.target;
    const timing = effect ? effect.getComputedTiming() : {};
    const keyframes = effect && effect.getKeyframes ? effect.getKeyframes().slice(0, 64) : [];
    return {
      target: element ? (element.id ? '#' + element.id : element.tagName) : null,
      state: animation.playState,
      duration: Number.isFinite(timing.duration) ? timing.duration : null,
      infinite: timing.iterations === Infinity,
      properties: [...new Set(keyframes.flatMap(Object.keys))].filter(name => !NOT_ANIMATED.includes(name)),
      visible: Boolean(element) && isVisible(element),
    };
  };
  const sample = () => {
    const animations = document.getAnimations().filter(each => each.pending || each.playState === 'running');
    return {
      at: performance.now(),
      total: animations.length,
      truncated: animations.length > LISTED,
      animations: animations.slice(0, LISTED).map(describe),
    };
  };
  const first = sample();
  await new Promise(resolve => setTimeout(resolve, sampleMs));
  return {
    url: location.href,
    reducedMotion,
    samples: [first, sample()],
    limitations: [
      'Samples describe Web Animations API effects at two times; they do not measure FPS, canvas loops or all timer-driven motion.',
      'Reduced motion reports the current OS setting; exercise both preferences separately.',
    ],
  };
}`;
