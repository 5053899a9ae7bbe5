/**
 * A composition is a page that draws any second it is asked for through its hook `tdlRenderFrame(seconds)`. Left alone it
 * plays itself, over and over; while the app shows it, these scripts take its clock away and drive it.
 */

/** Where the app's commands reach the page. */
export const COMPOSITION_TRANSPORT_GLOBAL = '__tdlTransport';
/** Keeps the first draw function, which knows of the soundtrack, when the page's own code replaces the hook later. */
export const COMPOSITION_RENDER_GLOBAL = '__tdlCompositionRender';
/**
 * Pasted into the scripts below as text. The transport puts an empty function in its place, so
 * that the page's own calls draw nothing; it must have taken hold of the real one before that.
 */
const HOOK = 'tdlRenderFrame';

/**
 * The transport's `setRate` clamps to these two: 9 becomes 4 and -2 becomes 0.1. Zero counts as no
 * number there and gives the normal speed of 1, so a rate cannot serve as a pause.
 */
export const MIN_PLAYBACK_RATE = 0.1;
export const MAX_PLAYBACK_RATE = 4;
/** Sound may be this far from the picture before it is moved. */
const TRANSPORT_MEDIA_RESYNC_SECONDS = 0.25;
/** A draw may wait for a font or a film that never comes. */
const TRANSPORT_FREEZE_TIMEOUT_MS = 2_000;
/**
 * Limits the transport's `settle`, which waits for the current draw and two real frames. No
 * command below leads to it.
 */
const TRANSPORT_SETTLE_TIMEOUT_MS = 500;
const RENDER_READY_TIMEOUT_MS = 10_000;
/**
 * Used only where the hook's property cannot be replaced by a watching one.
 */
const RENDER_READY_POLL_MS = 50;
const FRAME_SETTLE_TIMEOUT_MS = 250;

/**
 * The type below comes from this list, and the command script looks its call up by that type: a
 * new name needs an entry there and a method on the transport.
 */
export const TRANSPORT_COMMANDS = ['play', 'pause', 'toggle', 'seek', 'freeze', 'rate', 'loop'] as const;
export type TransportCommand = (typeof TRANSPORT_COMMANDS)[number];

export interface CompositionTimeline {
  /** In seconds. */
  duration: number;
  /**
   * Decides how often playback redraws, not how fast time runs. At 30, the times 1.02 and 1.04
   * fall into frames 30 and 31, so the second draws again. Zero or less is taken as 30.
   */
  fps: number;
}

/** With one of them in its address, a composition shows one second and never plays. */
const CAPTURE_KEY = 'tdl-capture';
const TIME_KEY = 'tdl-time';

/**
 * Needs an absolute address, or `new URL` throws. Other parameters stay, and setting replaces
 * earlier values, so the result can be passed in again for another second: `?a=1` at 2.5 becomes
 * `?a=1&tdl-capture=1&tdl-time=2.5`.
 */
export function videoCaptureUrl(playUrl: string, seconds: number): string {
  const url = new URL(playUrl);
  url.searchParams.set(CAPTURE_KEY, '1');
  url.searchParams.set(TIME_KEY, String(seconds));
  return url.href;
}

export function isVideoCaptureUrl(address: string): boolean {
  // An address that cannot be parsed gives null and so false. The key's presence counts, whatever
  // its value.
  return URL.parse(address)?.searchParams.has(CAPTURE_KEY) === true;
}

/** Minutes, seconds and milliseconds: `1:01.500`. */
export function videoTimecode(seconds: number): string {
  // Rounding to whole milliseconds comes before the split, so that it carries over: 59.9996
  // becomes 60,000 and reads `1:00.000`, not `0:60.000`. Minutes go on past 59, as there are no
  // hours.
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.round(seconds * 1_000) : 0;
  const part = (value: number, digits: number): string => String(value).padStart(digits, '0');
  return `${Math.floor(total / 60_000)}:${part(Math.floor(total / 1_000) % 60, 2)}.${part(total % 1_000, 3)}`;
}

export function videoBoundedSeconds(value: unknown, fallback: number, least: number, most: number): number {
  // Strings are converted, so "2.5" works. Null converts to 0, which is then clamped and does not
  // take the fallback; undefined becomes NaN and does.
  const seconds = typeof value === 'number' ? value : Number(value);
  return Number.isFinite(seconds) ? Math.min(most, Math.max(least, seconds)) : fallback;
}

/** Evaluates to true once the page can draw, and to false after ten seconds without that. */
export function compositionRenderReadyScript(): string {
  // A draw function kept earlier settles this at once, and so does a hook that is already there.
  // Otherwise the hook becomes a property whose setter catches the first function assigned and
  // keeps it under the render global. `finish` then puts a plain property with the held value
  // back, but only if the watching one is still in place. A hook that is already an accessor or is
  // not configurable, such as one that another run of this script is watching, is polled instead.
  // `done` lets only the first outcome count, be it the function or the timeout.
  return `new Promise(resolve => {
    const page = globalThis;
    if (typeof page.${COMPOSITION_RENDER_GLOBAL} === 'function') return resolve(true);
    const before = Object.getOwnPropertyDescriptor(page, '${HOOK}');
    let held = page.${HOOK};
    let timer, poll, done = false;
    const isOurs = () => Object.getOwnPropertyDescriptor(page, '${HOOK}')?.set === arrive;
    const finish = ready => {
      if (done) return;
      done = true;
      clearTimeout(timer);
      clearInterval(poll);
      if (isOurs()) Object.defineProperty(page, '${HOOK}', {
        value: held, writable: true, configurable: true, enumerable: before ? before.enumerable : true,
      });
      resolve(ready);
    };
    // At once: the page may replace the hook within the same turn, before any look from outside could see it.
    function arrive(value) {
      held = value;
      if (typeof value !== 'function') return;
      page.${COMPOSITION_RENDER_GLOBAL} = value;
      finish(true);
    }
    timer = setTimeout(() => finish(false), ${RENDER_READY_TIMEOUT_MS});
    if (typeof held === 'function') return arrive(held);
    if (!before || (before.configurable && 'value' in before))
      Object.defineProperty(page, '${HOOK}', {
        get: () => held, set: arrive, configurable: true, enumerable: before ? before.enumerable : true,
      });
    else poll = setInterval(() => arrive(page.${HOOK}), ${RENDER_READY_POLL_MS});
  })`;
}

/** For a page with such an address: settles once it shows its second, or will not. Its footage may still be read. */
export function videoCaptureShownScript(): string {
  // The draw is awaited, so a page that returns a promise is settled only after it. A page that
  // never gets ready skips the draw, and an error in drawing is swallowed: either way the frame
  // wait follows, and the result carries no sign of success. Without a time in the address, second
  // 0 is drawn.
  return `${compositionRenderReadyScript()}
    .then(isReady => isReady && ${COMPOSITION_RENDER_GLOBAL}(Number(new URL(location.href).searchParams.get('${TIME_KEY}'))))
    .catch(() => {})
    .then(() => ${frameSettleScript()})`;
}

/** Evaluates to `{ installed: true }`, or to `{ installed: false, reason }`. A second one changes the timeline alone. */
export function compositionTransportScript({
  duration,
  fps,
  autoplay,
}: CompositionTimeline & { autoplay: boolean }): string {
  // JSON turns a NaN or infinite number into null, which the transport reads as a length of 0 or
  // as 30 frames a second. Run again, it keeps time, speed and loop, and moves back only if the
  // new length is shorter than the time reached; with `autoplay` it also starts to play.
  return `(${TRANSPORT})(${JSON.stringify({ duration, fps, autoplay })})`;
}

/** Evaluates to the state that the command left, or to null without a transport. */
export function compositionTransportCommandScript(command: TransportCommand, value?: unknown): string {
  // Only a finite number gets into the script's text; a string such as "5" takes the fallback.
  const numberOr = (fallback: number): number =>
    typeof value === 'number' && Number.isFinite(value) ? value : fallback;
  // All the calls are built and one is picked. `freeze` alone gives a promise, which settles once
  // the frame is drawn or two seconds are over; whoever evaluates it must await it. `seek` returns
  // its state while the draw may still be running.
  const call = {
    play: 'play()',
    pause: 'pause()',
    toggle: 'toggle()',
    seek: `seek(${numberOr(0)})`,
    freeze: `freezeAt(${numberOr(0)})`,
    rate: `setRate(${numberOr(1)})`,
    loop: `setLoop(${value === true})`,
  }[command];
  return `(() => { const transport = globalThis.${COMPOSITION_TRANSPORT_GLOBAL}; return transport ? transport.${call} : null; })()`;
}

/**
 * Changes nothing on the page, so it can be asked at any time; null means that no transport is
 * installed.
 */
export function compositionTransportStateScript(): string {
  return `globalThis.${COMPOSITION_TRANSPORT_GLOBAL}?.state?.() ?? null`;
}

/** Without a transport the page draws in its own frames. Throttled ones are not waited for. */
export function frameSettleScript(): string {
  // The first callback still runs before its frame is painted; the second shows that one has
  // passed. Once a transport is installed, frames requested outside a draw are parked, so there
  // the timeout is what settles this.
  return `new Promise(resolve => {
    setTimeout(resolve, ${FRAME_SETTLE_TIMEOUT_MS});
    requestAnimationFrame(() => requestAnimationFrame(() => resolve()));
  })`;
}

/**
 * The real frame functions are bound before they are replaced, as the transport's ticks need them.
 * Draws never overlap: `wanted` holds only the latest time, so several seeks during one draw lead
 * to a single further draw. A draw that hangs is given up after two seconds, and one that throws
 * leaves its message in `error` until another succeeds. Each sound keeps its distance from the
 * composition's time: an element at 3 when the time is 10 has -7, and belongs at 5 when the time
 * is 12. Sounds that try to play during a pause wait in `waiting`.
 */
const TRANSPORT = `({ duration, fps, autoplay }) => {
  const page = globalThis;
  const present = page.${COMPOSITION_TRANSPORT_GLOBAL};
  if (present && present.setTimeline) {
    present.setTimeline(duration, fps);
    if (autoplay) present.play();
    return { installed: true };
  }
  const render = page.${COMPOSITION_RENDER_GLOBAL} || page.${HOOK};
  if (typeof render !== 'function') return { installed: false, reason: 'the page defines no ${HOOK} function' };

  // The page's clock is taken away below, and this one is kept.
  const nextFrame = page.requestAnimationFrame.bind(page);
  const cancelFrame = page.cancelAnimationFrame.bind(page);
  const wait = milliseconds => new Promise(resolve => setTimeout(resolve, milliseconds));
  let time = 0, playing = false, loop = false, rate = 1, error = null;
  let frames = fps > 0 ? fps : 30;
  let length = Math.max(0, duration);
  let before = 0, shown = -1;

  let wanted = null, drawing = null, isDrawing = false;
  const drawAll = async () => {
    while (wanted !== null) {
      const second = wanted;
      wanted = null;
      isDrawing = true;
      try {
        await Promise.race([render(second), wait(${TRANSPORT_FREEZE_TIMEOUT_MS})]);
        error = null;
      } catch (failure) {
        error = String((failure && failure.message) || failure);
      }
      isDrawing = false;
    }
    drawing = null;
  };
  const draw = () => {
    shown = Math.floor(time * frames + 1e-6);
    wanted = time;
    return (drawing ??= drawAll());
  };

  // A page that draws by itself would replace the frame that the app chose.
  const parked = new Map();
  let lastParked = 0;
  page.requestAnimationFrame = callback => {
    if (isDrawing) return nextFrame(callback);
    parked.set(--lastParked, callback);
    return lastParked;
  };
  page.cancelAnimationFrame = id => {
    if (!parked.delete(id)) cancelFrame(id);
  };
  try { page.${HOOK} = async () => {}; } catch {}

  // Sound. Each element is known from when it first tries to play: many are in no document.
  const media = new Map();
  const waiting = new Set();
  const start = HTMLMediaElement.prototype.play;
  // The clips of an edited film run at speeds of their own, and its renderer keeps them in step.
  const clips = new Set();
  const place = element => {
    const at = time + media.get(element);
    const isOn = at >= 0 && !(at >= element.duration);
    if (isOn && Math.abs(element.currentTime - at) > ${TRANSPORT_MEDIA_RESYNC_SECONDS}) element.currentTime = at;
    return isOn;
  };
  HTMLMediaElement.prototype.play = function () {
    if (this.dataset.tdlClip) clips.add(this);
    else media.set(this, this.currentTime - time);
    if (playing) return start.call(this);
    if (!this.dataset.tdlClip) waiting.add(this);
    const refusal = Promise.reject(new DOMException('The composition is paused.', 'NotAllowedError'));
    refusal.catch(() => {});
    return refusal;
  };
  for (const element of document.querySelectorAll('audio, video')) if (!element.paused) media.set(element, 0);
  const contexts = new Set();
  const Context = page.AudioContext;
  if (Context) {
    const resume = Context.prototype.resume;
    Context.prototype.resume = function () {
      contexts.add(this);
      return playing ? resume.call(this) : Promise.resolve();
    };
    page.AudioContext = class AudioContext extends Context {
      constructor(...options) {
        super(...options);
        contexts.add(this);
        if (!playing) this.suspend().catch(() => {});
      }
    };
  }
  const followWithSound = () => {
    for (const context of contexts) {
      if (context.state !== 'closed') (playing ? context.resume() : context.suspend()).catch(() => {});
    }
    if (!playing) for (const element of clips) element.pause();
    for (const element of media.keys()) {
      const isOn = place(element);
      if (playing) {
        element.playbackRate = rate;
        if (isOn && waiting.delete(element)) start.call(element).catch(() => {});
      } else if (!element.paused) {
        waiting.add(element);
        element.pause();
      }
    }
  };

  const state = () => ({ time, duration: length, playing, loop, rate, error });
  const move = second => {
    time = Math.min(length, Math.max(0, Number(second) || 0));
  };
  const tick = now => {
    if (!playing) return;
    time += (Math.max(0, now - before) / 1000) * rate;
    before = now;
    if (time >= length) {
      time = loop && length > 0 ? time % length : length;
      playing = loop && length > 0;
      followWithSound();
    } else
      for (const element of media.keys()) {
        const isWaiting = waiting.has(element);
        if ((isWaiting || !element.paused) && place(element) && isWaiting) {
          waiting.delete(element);
          start.call(element).catch(() => {});
        }
      }
    if (Math.floor(time * frames + 1e-6) !== shown) draw();
    if (playing) nextFrame(tick);
  };
  const transport = {
    state,
    get time() { return time; },
    get playing() { return playing; },
    play() {
      if (playing || length === 0) return state();
      if (time >= length) time = 0;
      playing = true;
      before = performance.now();
      followWithSound();
      draw();
      nextFrame(tick);
      return state();
    },
    pause() {
      playing = false;
      followWithSound();
      return state();
    },
    toggle: () => (playing ? transport.pause() : transport.play()),
    seek(second) {
      move(second);
      followWithSound();
      draw();
      return state();
    },
    setLoop(flag) {
      loop = flag === true;
      return state();
    },
    setRate(value) {
      rate = Math.min(${MAX_PLAYBACK_RATE}, Math.max(${MIN_PLAYBACK_RATE}, Number(value) || 1));
      followWithSound();
      return state();
    },
    setDuration(seconds) {
      length = Math.max(0, Number(seconds) || 0);
      if (time > length) transport.seek(length);
      return state();
    },
    setTimeline(seconds, perSecond) {
      frames = perSecond > 0 ? perSecond : 30;
      return transport.setDuration(seconds);
    },
    async freezeAt(second) {
      playing = false;
      move(second);
      followWithSound();
      await Promise.race([draw(), wait(${TRANSPORT_FREEZE_TIMEOUT_MS})]);
      return state();
    },
    settle: () => Promise.race([
      (async () => {
        await drawing;
        await new Promise(resolve => nextFrame(() => nextFrame(resolve)));
      })(),
      wait(${TRANSPORT_SETTLE_TIMEOUT_MS}),
    ]),
  };
  page.${COMPOSITION_TRANSPORT_GLOBAL} = transport;
  followWithSound();
  if (autoplay) transport.play();
  else {
    draw();
    // One frame that the page asked for earlier is still to come.
    nextFrame(() => nextFrame(() => { if (!playing) draw(); }));
  }
  return { installed: true };
}`;
