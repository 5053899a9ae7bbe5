/*
 * Keeps a session for each watched target and brings its picture to the page, as video for
 * `android` and as stills for the rest. `start` leads either to `#beginStream` or to `#schedule`,
 * whose `#tick` takes a still and plans the next. A stream that ends by itself passes through
 * `#streamEnded`, which returns to stills and may arm another; one that is ended on purpose passes
 * through `#endStream`. The session object is shared by these paths, and `stop` can come during a
 * wait, so `disposed` and `stream` are looked at again afterwards.
 */
import { createHash } from 'node:crypto';
import {
  DISPLAY_CONTROLS_BY_KIND,
  type DisplayCaptureState,
  type DisplayControlAction,
  type DisplayControlOutcome,
  type DisplayDemand,
  type DisplayInputGesture,
  type DisplayPhase,
  type DisplaySessionRequest,
  type DisplaySourceKind,
  type DisplaySourceListing,
} from '../../lib/types/display.ts';
import { errorText } from '../../lib/error-text.ts';
import type { AppWindow, PageContents } from '../../shell/index.ts';
import type { Log } from '../base/logger.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { AppServiceRegistry } from '../system/app-service-registry.ts';
import { ANDROID_CREDENTIAL_NOTICE } from './android/android-display-capture.ts';
import { resolveAdb } from './android/adb.ts';
import type { DisplayCapture } from './display-capture.ts';
import { nextDelayMs, quantizeDemand } from './display-timing.ts';
import { fitFrameToDemand } from './frames.ts';
import type { DisplayStream, StartDisplayStream } from './stream/start-display-stream.ts';

/** A place that only passes by needs no stream. */
const STREAM_START_DELAY_MS = 100;
/**
 * How often a session for stills looks whether it can be seen again. No picture is taken in
 * between.
 */
const IDLE_POLL_MS = 2_000;
const SLOW_CAPTURE_MS = 1_500;
/**
 * Failures in a row until the phase turns from 'retrying' to 'failed'. The target is still asked
 * after that.
 */
const FAILED_AFTER = 3;
const RETRY_BASE_MS = 500;
const MAX_RETRY_MS = 10_000;
const STREAM_HIDE_GRACE_MS = 5_000;
/**
 * A stream is kept while the wanted size stays between these two ratios of its own. One started at
 * 640 serves 320 to 800; 801 or 319 starts a new one.
 */
const STREAM_GROW_RATIO = 1.25;
const STREAM_SHRINK_RATIO = 0.5;
const STREAM_RESIZE_DEBOUNCE_MS = 800;
/**
 * For a session that has never had live video. One that has had it gets the larger number below.
 */
const STREAM_START_ATTEMPTS = 2;
const STREAM_REARM_ATTEMPTS = 5;
const STREAM_REARM_MS = 1_000;
const STREAM_REARM_MAX_MS = 10_000;
const STREAM_RETRY_MS = 3_000;
/** A stream that breaks off sooner, as one that the page cannot decode, has not proved that streams work. */
const STREAM_STEADY_MS = 5_000;
const HINT_RECHECK_MS = 4_000;
const PRESSURE_READING_TTL_MS = 15_000;

const CLOSED = 'That display session is no longer open';
const NO_CONTROL = 'This target cannot be controlled';

interface DisplayServiceOptions {
  /** The main window, while there is one. */
  window(): AppWindow | null;
  windows(): readonly AppWindow[];
  list: Readonly<Record<DisplaySourceKind, () => Promise<DisplaySourceListing>>>;
  /**
   * The session owns what this returns, and `stop` disposes of it.
   */
  createCapture(request: DisplaySessionRequest): DisplayCapture;
  startStream: StartDisplayStream;
  /** The program for devices; undefined when it cannot be had. */
  streamServer(): Promise<string | undefined>;
  /** Whether this computer is short of power or memory. */
  isShort(): Promise<boolean>;
  services: Pick<AppServiceRegistry, 'register' | 'unregister'>;
  log: Log;
}

interface DisplaySession extends DisplaySessionRequest {
  label: string;
  capture: DisplayCapture;
  demand: DisplayDemand;
  timer?: NodeJS.Timeout;
  failures: number;
  phase: DisplayPhase;
  detail?: string;
  hint?: string;
  hintTimer?: NodeJS.Timeout;
  /**
   * Answers of the capture, including those without a picture.
   */
  frames: number;
  lastFrameDigest?: string;
  disposed: boolean;
  /** A picture is being taken. */
  busy: boolean;
  /** Another one is wanted right behind it. */
  wanted: boolean;
  stream?: DisplayStream;
  streamLive: boolean;
  /**
   * The limit that the stream was started with, not the size of its video.
   */
  streamSize: number;
  /** Only stills from now on. */
  streamBroken: boolean;
  /** Streams that ended since the last one that was live for a while. */
  streamStarts: number;
  /**
   * Stays true for the rest of the session, also after the stream has ended.
   */
  streamWasLive: boolean;
  streamLiveAt: number;
  streamTimer?: NodeJS.Timeout;
  hideTimer?: NodeJS.Timeout;
  resizeTimer?: NodeJS.Timeout;
}

/**
 * `stop` clears exactly these. A new timer field of the session has to be added here, or it would
 * fire after the end.
 */
const TIMERS = ['timer', 'hintTimer', 'streamTimer', 'hideTimer', 'resizeTimer'] as const;

/** Shows devices, screens and windows in the page, each in a session of its own, and hands their input on. */
export class DisplayService {
  readonly #with: DisplayServiceOptions;
  readonly #sessions = new Map<string, DisplaySession>();
  readonly #watched = new WeakSet<PageContents>();
  /** Streams that are ending: the app waits for them, or they would leave something on their device. */
  readonly #ending = new Set<Promise<void>>();
  #isMinimized = false;
  #pressure = { short: false, until: 0 };

  constructor(options: DisplayServiceOptions) {
    this.#with = options;
  }

  async listSources(kind: DisplaySourceKind): Promise<DisplaySourceListing> {
    try {
      return await this.#with.list[kind]();
    } catch (error) {
      this.#with.log.dev(`Display sources for ${kind} could not be listed:`, error);
      return { kind, sources: [], problem: errorText(error) };
    }
  }

  start(request: DisplaySessionRequest): void {
    // A session id is used once at a time: starting it again closes the old capture and stream
    // first, so that nothing is left without an owner.
    this.stop(request.sessionId);
    const capture = this.#with.createCapture(request);
    const session: DisplaySession = {
      ...request,
      label: capture.label,
      capture,
      demand: { maxDimension: 640, streamMaxDimension: 640, visible: true },
      failures: 0,
      phase: 'starting',
      frames: 0,
      disposed: false,
      busy: false,
      wanted: false,
      streamLive: false,
      streamSize: 0,
      streamBroken: false,
      streamStarts: 0,
      streamWasLive: false,
      streamLiveAt: 0,
    };
    this.#sessions.set(session.sessionId, session);
    this.#watchPage();
    this.#with.services.register({
      id: serviceId(session),
      kind: 'worker',
      name: `${session.label} preview`,
      detail: `Display panel · ${session.kind}`,
      scope: 'app',
      stop: async () => this.stop(session.sessionId),
    });
    this.#broadcastState(session);
    void this.#refreshHint(session);
    // Video begins after a short delay, and `#beginStream` asks for the first still itself. Other
    // targets are pictured right away.
    if (canStream(session))
      session.streamTimer = setTimeout(() => void this.#beginStream(session), STREAM_START_DELAY_MS);
    else this.#schedule(session, 0);
  }

  setDemand(sessionId: string, { maxDimension, streamMaxDimension, visible }: DisplayDemand): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    // Read before the demand is replaced. Only the change from hidden to visible calls for a
    // picture at once; a mere change of size waits for the next one.
    const wasPaused = !session.demand.visible;
    session.demand = {
      maxDimension: quantizeDemand(maxDimension),
      streamMaxDimension: quantizeDemand(streamMaxDimension),
      visible,
    };
    // The checks of a hint lapse while the target is hidden, so they are taken up again here.
    if (visible) this.#watchHint(session);
    if (canStream(session)) this.#followStreamDemand(session, wasPaused);
    else if (visible && wasPaused) this.#schedule(session, 0);
  }

  async control(sessionId: string, action: DisplayControlAction): Promise<DisplayControlOutcome> {
    const session = this.#require(sessionId);
    if (!DISPLAY_CONTROLS_BY_KIND[session.kind].includes(action))
      throw new Error(`A ${session.kind} target has no "${action}" control`);
    const { capture } = session;
    if (!capture.control) throw new Error(NO_CONTROL);
    let outcome: DisplayControlOutcome;
    try {
      outcome = (await capture.control(action)) ?? {};
    } catch (error) {
      // Rethrows unless the target has a hint to explain the failure. Only in that case is the
      // empty outcome returned.
      await this.#explain(session, error);
      return {};
    }
    if (!session.disposed) {
      this.#setHint(session, outcome.credentialPrompt ? ANDROID_CREDENTIAL_NOTICE : undefined);
      // Shows the effect of the press without waiting for the planned picture. While video is live
      // the tick does nothing.
      this.#schedule(session, 0);
    }
    return outcome;
  }

  async input(sessionId: string, gesture: DisplayInputGesture): Promise<void> {
    const session = this.#require(sessionId);
    const { capture } = session;
    if (!capture.input) throw new Error(capture.inputProblem ?? NO_CONTROL);
    try {
      await capture.input(gesture);
    } catch (error) {
      await this.#explain(session, error);
      return;
    }
    if (!session.disposed) this.#schedule(session, 0);
  }

  stop(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    // Set before anything else, so that work still waiting for an answer finds the session closed
    // and plans nothing new. An unknown id has already returned, which makes a second `stop`
    // harmless.
    session.disposed = true;
    for (const timer of TIMERS) clearTimeout(session[timer]);
    this.#endStream(session, 'stopped');
    try {
      session.capture.dispose();
    } catch (error) {
      this.#with.log.dev('Display capture did not close cleanly:', error);
    }
    this.#sessions.delete(sessionId);
    this.#with.services.unregister(serviceId(session));
  }

  /** Settles when no process of a stream is left. The service can go on. */
  async dispose(): Promise<void> {
    // Each `stop` removes its session from the map during this loop, which a Map allows. The
    // streams are then waited for together.
    for (const sessionId of this.#sessions.keys()) this.stop(sessionId);
    await Promise.all(this.#ending);
  }

  #require(sessionId: string): DisplaySession {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(CLOSED);
    return session;
  }

  // Stills

  #schedule(session: DisplaySession, delay: number): void {
    // At most one still is planned for a session: a newer plan replaces the older one, whatever
    // its delay was.
    clearTimeout(session.timer);
    if (!session.disposed) session.timer = setTimeout(() => void this.#tick(session), delay);
  }

  async #tick(session: DisplaySession): Promise<void> {
    // Two pictures of one target are never taken side by side. The request is remembered, and the
    // `finally` below plans a tick with no delay for it.
    if (session.busy) {
      session.wanted = true;
      return;
    }
    // While a stream is starting, stills go on only until the capture has answered once. They stop
    // for live video, and `#streamEnded` sets them going again.
    if (session.disposed || (session.stream && (session.streamLive || session.frames > 0))) return;
    const window = this.#with.window();
    if (!window || window.isDestroyed()) return this.stop(session.sessionId);
    if (!session.demand.visible || !window.isVisible() || window.isMinimized())
      return this.#schedule(session, IDLE_POLL_MS);
    session.busy = true;
    try {
      await this.#takePicture(session, window);
    } catch (error) {
      // With a stream on its way a failed still does not count, as video is about to take its
      // place.
      if (!session.disposed && !session.stream) this.#fail(session, error);
    } finally {
      session.busy = false;
      // Comes after the plan made by `#takePicture` or `#fail` and replaces it, so a press during
      // a slow capture does not wait for the usual pause.
      if (session.wanted) this.#schedule(session, 0);
      session.wanted = false;
    }
  }

  async #takePicture(session: DisplaySession, window: AppWindow): Promise<void> {
    const { kind, capture, demand } = session;
    const startedAt = performance.now();
    const frame = await capture.grab(demand.maxDimension);
    const captureMs = performance.now() - startedAt;
    // Video may have gone live during the capture, and an older still must not follow it.
    if (session.disposed || session.streamLive) return;
    session.frames += 1;
    if (captureMs > SLOW_CAPTURE_MS || session.frames === 1) {
      const taken = frame ? `${frame.width}x${frame.height} ${frame.mime}` : 'nothing';
      this.#with.log.dev(
        `Display capture for ${kind} took ${Math.round(captureMs)} ms at ${demand.maxDimension}px (${taken})`,
      );
    }
    // Handled as a failure by `#tick`, so an empty answer also lengthens the pause.
    if (!frame) throw new Error('the target returned nothing to paint');
    const { bytes, mime, width, height } = await fitFrameToDemand(frame, demand.maxDimension);
    session.failures = 0;
    delete session.detail;
    this.#setPhase(session, 'live');
    // Taken from the fitted bytes, so the same picture at another size counts as changed. An equal
    // digest means that the page already has this still.
    const digest = createHash('sha1').update(bytes).digest('base64');
    if (digest !== session.lastFrameDigest) {
      const { sessionId, tabId } = session;
      sendToRenderer(window.contents, 'display:frame', {
        sessionId,
        tabId,
        bytes,
        mime,
        width,
        height,
        timestamp: Date.now(),
      });
    }
    session.lastFrameDigest = digest;
    const elapsedMs = performance.now() - startedAt;
    this.#schedule(session, nextDelayMs(kind, { elapsedMs, captureMs, isShort: await this.#isShort() }));
  }

  #fail(session: DisplaySession, error: unknown): void {
    session.failures += 1;
    session.detail = errorText(error);
    this.#setPhase(session, session.failures >= FAILED_AFTER ? 'failed' : 'retrying');
    // Doubles from 500 ms: 500, 1000, 2000, 4000, 8000, and from the sixth failure on 10000
    // instead of 16000. The first good still sets the count back.
    this.#schedule(session, Math.min(MAX_RETRY_MS, RETRY_BASE_MS * 2 ** (session.failures - 1)));
  }

  async #isShort(): Promise<boolean> {
    // One reading serves all sessions for 15 seconds, since it is asked for after each still. A
    // reading that fails counts as not short.
    if (this.#pressure.until <= Date.now()) {
      const short = await this.#with.isShort().catch(() => false);
      this.#pressure = { short, until: Date.now() + PRESSURE_READING_TTL_MS };
    }
    return this.#pressure.short;
  }

  // Video

  async #beginStream(session: DisplaySession): Promise<void> {
    if (session.disposed || session.stream) return;
    const [window, adb] = [this.#with.window(), resolveAdb()];
    // Until there is video.
    if (!session.streamWasLive && session.frames === 0) this.#schedule(session, 0);
    // Without `adb` the session lives on stills. A missing window goes the same way, because the
    // tick finds it gone and stops the session.
    if (!window || window.isDestroyed() || !adb) return this.#schedule(session, 0);
    const serverPath = await this.#with.streamServer();
    // The wait above leaves room for a stop, for a second start or for the target being hidden. A
    // second stream would otherwise take the place of the first, which nobody would then end.
    if (session.disposed || session.stream || !this.#isSeen(session)) return;
    if (!serverPath) {
      // Without the program no later attempt is made, and the session counts as one for stills
      // from here on.
      session.streamBroken = true;
      return this.#schedule(session, 0);
    }
    const maxSize = session.demand.streamMaxDimension;
    session.streamSize = maxSize;
    session.streamLive = false;
    const stream = this.#with.startStream({
      window,
      sessionId: session.sessionId,
      adb,
      serial: session.sourceId,
      serverPath,
      maxSize,
      onLive: () => {
        // News from a stream that was replaced or ended is ignored. `startStream` has to return
        // before it calls back, since `stream` has no value until then.
        if (session.disposed || session.stream !== stream) return;
        session.streamLive = true;
        session.streamWasLive = true;
        session.streamLiveAt = Date.now();
        session.failures = 0;
        delete session.detail;
        // The video takes the place of the last still, which is then to be sent again.
        delete session.lastFrameDigest;
        this.#setPhase(session, 'live');
      },
      onEnded: (detail) => {
        if (!session.disposed && session.stream === stream) this.#streamEnded(session, detail);
      },
    });
    session.stream = stream;
  }

  /** By itself: stills fill the gap until the next one, if there is to be one. */
  #streamEnded(session: DisplaySession, detail = ''): void {
    // Five seconds of live video clear the earlier ends, so occasional breaks over a long time
    // never add up to the limit.
    if (session.streamLive && Date.now() - session.streamLiveAt >= STREAM_STEADY_MS) session.streamStarts = 0;
    delete session.stream;
    session.streamLive = false;
    session.streamStarts += 1;
    const { streamStarts, streamWasLive } = session;
    // The end just counted is included. A session that never had video tries again after the first
    // end and gives up at the second; one that had it gives up at the fifth.
    const retries = streamStarts < (streamWasLive ? STREAM_REARM_ATTEMPTS : STREAM_START_ATTEMPTS);
    session.streamBroken = !retries;
    this.#with.log.dev(
      `Display stream for ${session.sourceId} ended, ${retries ? 'retrying' : 'polling instead'}: ${detail}`,
    );
    if (retries) {
      // After live video the pause grows with each end: 1, 2, 3, then 4 seconds. Otherwise it is a
      // fixed 3 seconds.
      const delay = streamWasLive ? Math.min(STREAM_REARM_MAX_MS, STREAM_REARM_MS * streamStarts) : STREAM_RETRY_MS;
      clearTimeout(session.streamTimer);
      session.streamTimer = setTimeout(() => {
        // Removed even if the target is hidden and nothing starts, because a timer left here would
        // look like a pending retry to `#followStreamDemand`.
        delete session.streamTimer;
        if (this.#isSeen(session)) void this.#beginStream(session);
      }, delay);
    }
    this.#schedule(session, 0);
  }

  #followStreamDemand(session: DisplaySession, wasPaused: boolean): void {
    // A new demand restarts the wait for a resize, so dragging an edge leads to one new stream at
    // the end and not to one for each step.
    clearTimeout(session.resizeTimer);
    const { streamMaxDimension: wanted } = session.demand;
    if (!this.#isSeen(session)) {
      if (session.stream)
        session.hideTimer ??= setTimeout(() => {
          delete session.hideTimer;
          this.#endStream(session, 'hidden');
        }, STREAM_HIDE_GRACE_MS);
      return;
    }
    clearTimeout(session.hideTimer);
    delete session.hideTimer;
    if (!session.stream) {
      // A planned attempt keeps its pause when only the size changes. A target that has just come
      // into view does not wait for it.
      if (session.streamTimer && !wasPaused) return;
      clearTimeout(session.streamTimer);
      delete session.streamTimer;
      void this.#beginStream(session);
      return;
    }
    const { streamSize } = session;
    if (wanted <= streamSize * STREAM_GROW_RATIO && wanted >= streamSize * STREAM_SHRINK_RATIO) return;
    // The size is read from the session when the new stream begins, so it is the latest one
    // wanted.
    session.resizeTimer = setTimeout(() => {
      this.#endStream(session, 'resized');
      void this.#beginStream(session);
    }, STREAM_RESIZE_DEBOUNCE_MS);
  }

  #isSeen({ demand }: DisplaySession): boolean {
    return demand.visible && !this.#isMinimized;
  }

  /** A page takes itself for visible also in a minimized window. */
  #followWindow(isMinimized: boolean): void {
    if (isMinimized === this.#isMinimized) return;
    this.#isMinimized = isMinimized;
    // A restored window counts as coming back from a pause, so video begins without waiting for a
    // planned retry, and stills need not wait for the idle poll.
    for (const session of this.#sessions.values())
      if (canStream(session)) this.#followStreamDemand(session, !isMinimized);
      else if (!isMinimized) this.#schedule(session, 0);
  }

  #endStream(session: DisplaySession, reason: 'hidden' | 'resized' | 'stopped'): void {
    const { stream } = session;
    if (!stream) return;
    // Taken off the session before it is stopped, so that its `onEnded` no longer matches and is
    // not treated as a break that needs a retry.
    delete session.stream;
    session.streamLive = false;
    this.#with.log.dev(`Display stream for ${session.sourceId} ends: ${reason}`);
    const ending = stream.stop().finally(() => this.#ending.delete(ending));
    this.#ending.add(ending);
  }

  // What the target waits for

  /** A press that failed because the target waits for something is no failure. */
  async #explain(session: DisplaySession, error: unknown): Promise<void> {
    // A failing question is treated like no hint. The caller then gets the error of the press, not
    // that of the question.
    const hint = await session.capture.hint?.().catch(() => undefined);
    if (hint === undefined) throw error;
    if (!session.disposed) this.#setHint(session, hint);
  }

  async #refreshHint(session: DisplaySession): Promise<void> {
    try {
      const hint = await session.capture.hint?.();
      if (!session.disposed) this.#setHint(session, hint);
    } catch {
      // The former hint stays, since a failed question does not show that it is over. If there was
      // none, nothing is armed.
      this.#watchHint(session);
    }
  }

  #setHint(session: DisplaySession, hint: string | undefined): void {
    const before = session.hint;
    if (hint === undefined) delete session.hint;
    else session.hint = hint;
    if (before !== hint) this.#broadcastState(session);
    this.#watchHint(session);
  }

  #watchHint(session: DisplaySession): void {
    clearTimeout(session.hintTimer);
    // Only a hint that is present is checked again, to notice when it has passed. A new one is
    // found at the start of a session or through a press.
    if (session.hint === undefined || session.disposed || !session.capture.hint || !session.demand.visible) return;
    session.hintTimer = setTimeout(() => void this.#refreshHint(session), HINT_RECHECK_MS);
  }

  // News for the pages

  /** A page that is loaded anew, or goes, takes its sessions along. */
  #watchPage(): void {
    const window = this.#with.window();
    // Each page is watched once, however many sessions it starts, so the listeners do not pile up.
    // The weak set does not keep a closed page in memory.
    if (!window || window.isDestroyed() || this.#watched.has(window.contents)) return;
    this.#watched.add(window.contents);
    window.contents.onDocumentEnded(() => void this.dispose());
    // The window may already be minimized when the first session starts, and no change of its
    // bounds would tell of that.
    this.#followWindow(window.isMinimized());
    window.onBoundsChanged(() => this.#followWindow(window.isMinimized()));
  }

  #setPhase(session: DisplaySession, phase: DisplayPhase): void {
    // A repeated failure keeps the phase but may have another reason, so a state with a detail is
    // sent each time. Steady live pictures send nothing here.
    const isNews = session.phase !== phase || session.detail !== undefined;
    session.phase = phase;
    if (isNews) this.#broadcastState(session);
  }

  #broadcastState({ sessionId, phase, capture, detail, hint }: DisplaySession): void {
    const state: DisplayCaptureState = {
      sessionId,
      phase,
      input: capture.input !== undefined,
      ...(!capture.input && capture.inputProblem && { inputProblem: capture.inputProblem }),
      ...(detail && { detail }),
      ...(hint && { hint }),
    };
    // The state goes to all windows, whereas stills go to the main window only.
    for (const { contents } of this.#with.windows()) sendToRenderer(contents, 'display:captureState', state);
  }
}

const serviceId = ({ sessionId }: DisplaySession): string => `display-preview:${sessionId}`;
const canStream = ({ kind, streamBroken }: DisplaySession): boolean => kind === 'android' && !streamBroken;
