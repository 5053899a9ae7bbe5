import sharp from 'sharp';
import { errorText } from '../../../lib/error-text.ts';
import type { PermissionLevel } from '../../../lib/permission-level.ts';
import type { PipCursor, PipFrame, PipState } from '../../../lib/types/computer-use.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import type { Log } from '../../base/logger.ts';
import type { McpClient } from '../../utilities/mcp/mcp-client.ts';
import { StdioMcpClient } from '../../utilities/mcp/stdio-mcp-client.ts';
import type { CuaSnapshotLeases } from '../addressing/snapshot-lease.ts';
import { isDaemonLost, type ScreenPoint } from '../agent/computer-use-session.ts';
import type { CuaBridgeService } from '../cua-bridge-service.ts';
import {
  extractImage,
  extractWindows,
  failureText,
  type PipImage,
  type PipWindow,
  projectCursor,
  rankWindows,
} from './pip-windows.ts';

const HARNESS_ID = 'reroruv-pip';
const CLAIM_OWNER = 'computer-use-picture';
const MAX_MISSES = 5;
const STALE_FRAME_MISS_BUDGET = 20;
const RETRY_INTERVAL_MS = 400;
const WINDOW_RESOLVE_TTL_MS = 5_000;
const WINDOW_REJECT_TTL_MS = 3_000;
const JPEG_QUALITY = 78;
/** The picture at twice its usual size on a dense screen. */
const FRAME_CAP = 1_280;
const LOOP_MS = 100;
/** After an action, and while nothing but the program itself changes. */
const REQUESTED_FRAME_MS = 200;
const LIVE_FRAME_MS = 1_000;
/** The last picture stays so long after a turn, since the next one may go on with the same window. */
const DISMISS_AFTER_MS = 6_000;

interface PipOptions {
  bridge: Pick<CuaBridgeService, 'resolveUtility' | 'daemon'>;
  leases: Pick<CuaSnapshotLeases, 'cuaSnapshotLeased'>;
  /** Lets the driver see a window that others cover; absent where it always can. */
  uncover?: ((windowId: number) => Promise<void>) | undefined;
  sendFrame: (frame: PipFrame) => void;
  sendState: (state: PipState) => void;
  log: Log;
}

/** What is shown from a first look until it is hidden. */
interface Run {
  pid: number;
  threadId: string;
  sessionId: string | undefined;
  level: PermissionLevel;
}

interface Connection {
  client: McpClient;
  level: PermissionLevel;
  /** The fields of the call that takes a picture. */
  lookFields: UnknownRecord;
}

interface Failure {
  detail?: string | undefined;
  error?: unknown;
  isTransport?: boolean;
}

/** Pictures of the window that an agent operates, taken by a connection of its own that never clicks or types. */
export class ComputerUsePipService {
  readonly #options: PipOptions;
  #run: Run | undefined;
  /** The thread whose picture the user closed; it stays closed for the rest of the turn. */
  #dismissedThreadId: string | undefined;
  #appName = '';
  #windowId: number | undefined;
  #misses = 0;
  #hasPainted = false;
  #isRequested = false;
  #isCapturing = false;
  #isVisible = false;
  #lastStartedAt = 0;
  #nextAttemptAt = 0;
  /** Raised by a new target and by the end: a capture from before it reports nothing. */
  #captureGeneration = 0;
  /** Raised by the end: a connection from before it is thrown away. */
  #runGeneration = 0;
  #windows: { pid: number; readAt: number; list: PipWindow[] } | undefined;
  readonly #rejected = new Map<number, number>();
  #cursorOnScreen: ScreenPoint | undefined;
  #cursorInFrame: PipCursor | undefined;
  #connection: Promise<Connection> | undefined;
  #loop: NodeJS.Timeout | undefined;
  /** Pending from the end of a turn. */
  #dismissal: NodeJS.Timeout | undefined;
  /** The last connection's end, for which the next one waits: both claim the daemon under one name. */
  #farewell: Promise<void> = Promise.resolve();

  constructor(options: PipOptions) {
    this.#options = options;
  }

  /** Follows the program that a thread's agent operates. Never fails for want of a picture. */
  async track(pid: number, threadId: string, sessionId: string | undefined, level: PermissionLevel): Promise<void> {
    if (!Number.isSafeInteger(pid) || pid <= 0) return;
    this.#cancelDismissal();
    if (threadId === this.#dismissedThreadId) return;
    const before = this.#run;
    this.#run = { pid, threadId, sessionId, level };
    if (before?.pid !== pid || before.sessionId !== sessionId) {
      this.#forgetWindow();
      this.#captureGeneration += 1;
      this.#lastStartedAt = 0;
    }
    this.#isRequested = true;
    if (before?.pid === pid) return;
    this.#misses = 0;
    this.#hasPainted = false;
    this.#nextAttemptAt = 0;
    this.#options.sendState({ active: true, pid, threadId });
    this.#loop ??= setInterval(() => void this.#captureOnce(), LOOP_MS).unref();
    await this.#captureOnce();
  }

  moveCursor(threadId: string, point: ScreenPoint | undefined): void {
    if (point && this.#run?.threadId === threadId) this.#cursorOnScreen = point;
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
  }

  /** By the user: the thread's turn shows no further picture. */
  async close(): Promise<void> {
    // Behind the turn's end there is none left in which it would have to stay closed.
    if (!this.#dismissal) this.#dismissedThreadId = this.#run?.threadId;
    await this.hide();
  }

  notifyTurnEnded(threadId: string): void {
    if (this.#dismissedThreadId === threadId) this.#dismissedThreadId = undefined;
    if (this.#run?.threadId !== threadId) return;
    clearTimeout(this.#dismissal);
    this.#dismissal = setTimeout(() => void this.hide(), DISMISS_AFTER_MS).unref();
  }

  async hide(): Promise<void> {
    const wasActive = this.#run !== undefined;
    const connection = this.#connection;
    this.#run = undefined;
    this.#runGeneration += 1;
    this.#captureGeneration += 1;
    this.#connection = undefined;
    this.#windowId = undefined;
    this.#appName = '';
    this.#misses = 0;
    this.#isRequested = false;
    this.#lastStartedAt = 0;
    this.#forgetWindow();
    this.#cancelDismissal();
    clearInterval(this.#loop);
    this.#loop = undefined;
    if (wasActive) this.#options.sendState({ active: false });
    await this.#drop(connection);
  }

  /** The user's click on the picture. */
  async bringToFront(): Promise<void> {
    if (!this.#run) return;
    const { pid } = this.#run;
    const { client } = await this.#ensureClient();
    const windows = extractWindows(await client.callTool('list_windows', { pid }));
    // The driver activates whoever owns the window, so one of an earlier program must not be named.
    const window = windows.find(({ windowId }) => windowId === this.#windowId) ?? rankWindows(windows)[0];
    const named = window && { window_id: window.windowId };
    const activated = await outcomeOf(client.callTool('bring_to_front', { pid, ...named }));
    const raised = named
      ? await outcomeOf(client.callTool('invoke_menu', { pid, ...named, path: ['Window', 'Bring All to Front'] }))
      : 'skipped: no window to name';
    this.#options.log.dev('Computer-use PiP bring-to-front', { pid, window, activated, raised });
    if (activated !== 'done') throw new Error(`The program could not be brought to the front: ${activated}`);
  }

  #cancelDismissal(): void {
    clearTimeout(this.#dismissal);
    this.#dismissal = undefined;
  }

  #forgetWindow(): void {
    this.#cursorOnScreen = undefined;
    this.#cursorInFrame = undefined;
    this.#windows = undefined;
    this.#rejected.clear();
  }

  #isDue(): boolean {
    const now = Date.now();
    if (now < this.#nextAttemptAt) return false;
    const since = now - this.#lastStartedAt;
    return (this.#isRequested && since >= REQUESTED_FRAME_MS) || (this.#isVisible && since >= LIVE_FRAME_MS);
  }

  async #captureOnce(): Promise<void> {
    const run = this.#run;
    if (!run || this.#isCapturing || !this.#isDue()) return;
    this.#isCapturing = true;
    this.#isRequested = false;
    this.#lastStartedAt = Date.now();
    const generation = this.#captureGeneration;
    const isCurrent = (): boolean => generation === this.#captureGeneration;
    try {
      await this.#capture(run, isCurrent);
    } catch (error) {
      if (isCurrent()) {
        const detail = errorText(error);
        await this.#failFrame('the driver call failed', { detail, error, isTransport: isDaemonLost(error) });
      }
    } finally {
      this.#isCapturing = false;
    }
  }

  async #capture({ pid }: Run, isCurrent: () => boolean): Promise<void> {
    const { client, lookFields } = await this.#ensureClient();
    const now = Date.now();
    const ranked = rankWindows(await this.#rankedWindows(client, pid));
    const candidates = ranked.filter(({ windowId }) => (this.#rejected.get(windowId) ?? 0) <= now);
    if (!isCurrent()) return;
    if (ranked.length === 0) return this.#failFrame(`pid ${pid} has no capturable top-level window`, {});
    let refused: (Failure & { windowId: number }) | undefined;
    for (const window of candidates.length > 0 ? candidates : ranked) {
      const { windowId } = window;
      // A look now would take the window from an agent's call that builds on the last one.
      if (this.#options.leases.cuaSnapshotLeased(pid, windowId)) {
        this.#isRequested = true;
        return;
      }
      await this.#options.uncover?.(windowId);
      const answer = await client.callTool('get_window_state', {
        pid,
        window_id: windowId,
        include_screenshot: true,
        include_accessibility_tree: false,
        max_dimension: FRAME_CAP,
        ...(Object.hasOwn(lookFields, 'display_only') && { display_only: true }),
      });
      const image = extractImage(answer);
      const frame = image && (await this.#optimizeImage(image));
      if (!isCurrent()) return;
      if (frame) return this.#show(pid, window, frame);
      const detail = failureText(answer);
      refused = { windowId, detail, isTransport: isDaemonLost(detail) };
      this.#rejected.set(windowId, Date.now() + WINDOW_REJECT_TTL_MS);
      if (refused.isTransport) break;
    }
    await this.#failFrame(`the driver returned no screenshot for window ${refused?.windowId}`, refused ?? {});
  }

  #show(pid: number, window: PipWindow, frame: PipImage): void {
    this.#misses = 0;
    this.#nextAttemptAt = 0;
    this.#hasPainted = true;
    this.#appName = window.appName ?? (this.#appName || 'App');
    this.#windowId = window.windowId;
    const cursor = this.#cursorOnScreen && projectCursor(this.#cursorOnScreen, frame.bounds ?? window.bounds, frame);
    if (cursor) this.#cursorInFrame = { visible: true, ...cursor };
    this.#options.sendFrame({
      pid,
      appName: this.#appName,
      windowId: window.windowId,
      dataUrl: frame.dataUrl,
      width: frame.width,
      height: frame.height,
      timestamp: Date.now(),
      ...(this.#cursorInFrame && { cursor: this.#cursorInFrame }),
    });
  }

  /** One line for each streak of failures, and the end of the picture when there are too many. */
  async #failFrame(reason: string, { detail, error, isTransport = false }: Failure): Promise<void> {
    if (this.#misses === 0) {
      const line = `Computer-use PiP frame unavailable: ${reason}.${detail ? ` ${detail}` : ''}`;
      if (error !== undefined) this.#options.log.error(line, error);
      else if (isTransport) this.#options.log.error(line);
      else this.#options.log.dev(line);
    }
    this.#misses += 1;
    if (isTransport || this.#misses >= (this.#hasPainted ? STALE_FRAME_MISS_BUDGET : MAX_MISSES)) return this.hide();
    this.#nextAttemptAt = Date.now() + RETRY_INTERVAL_MS;
    this.#isRequested = this.#isVisible || !this.#hasPainted;
  }

  async #rankedWindows(client: McpClient, pid: number): Promise<PipWindow[]> {
    const known = this.#windows;
    if (known?.pid === pid && this.#misses === 0 && Date.now() - known.readAt < WINDOW_RESOLVE_TTL_MS)
      return known.list;
    const list = extractWindows(await client.callTool('list_windows', { pid }));
    this.#windows = { pid, readAt: Date.now(), list };
    return list;
  }

  /** Callers that come together share one connection. */
  async #ensureClient(): Promise<Connection> {
    const level = this.#run?.level ?? 'auto_review';
    const known = this.#connection;
    if (known) {
      const connection = await known;
      if (connection.client.usable && connection.level === level) return connection;
      // Somebody else may have replaced it while this waited.
      if (this.#connection !== known) return this.#ensureClient();
      this.#connection = undefined;
      await this.#drop(known);
      if (this.#connection) return this.#ensureClient();
    }
    const attempt = this.#connect(level, this.#runGeneration);
    this.#connection = attempt;
    attempt.catch(() => {
      if (this.#connection === attempt) this.#connection = undefined;
    });
    return attempt;
  }

  async #connect(level: PermissionLevel, generation: number): Promise<Connection> {
    const { bridge } = this.#options;
    await this.#farewell;
    await bridge.daemon.claimDaemonMode(level, CLAIM_OWNER);
    let client: McpClient | undefined;
    try {
      const resolved = await bridge.resolveUtility(HARNESS_ID, level);
      if (!resolved) throw new Error('Cua Driver is not available for the PiP monitor');
      const { command, args = [], environment = {} } = resolved.utility.config;
      if (command === undefined) throw new Error('Cua MCP command is unavailable for the PiP monitor');
      client = await StdioMcpClient.connect(command, args, environment, { name: 'Cua Driver', scope: 'app' });
      const look = (await client.listTools()).find(({ name }) => name === 'get_window_state');
      if (generation !== this.#runGeneration)
        throw new Error('The computer-use preview ended while connecting to Cua Driver');
      return { client, level, lookFields: recordOf(look?.inputSchema ?? {}, 'properties') ?? {} };
    } catch (error) {
      await this.#leave(client);
      throw error;
    }
  }

  /** One that failed has cleaned up after itself. */
  #drop(connection: Promise<Connection> | undefined): Promise<void> {
    const before = this.#farewell;
    this.#farewell = (async () => {
      const open = await connection?.catch(() => undefined);
      if (open) await this.#leave(open.client);
      await before;
    })();
    return this.#farewell;
  }

  /** Never rejects. */
  async #leave(client: McpClient | undefined): Promise<void> {
    await client?.close().catch(() => undefined);
    await this.#options.bridge.daemon
      .releaseDaemonClaim(CLAIM_OWNER)
      .catch((error: unknown) => this.#options.log.dev('Cua Driver daemon claim could not be released:', error));
  }

  async #optimizeImage(image: PipImage): Promise<PipImage> {
    try {
      const source = Buffer.from(image.dataUrl.slice(image.dataUrl.indexOf(',') + 1), 'base64');
      const { data, info } = await sharp(source)
        .resize({ width: FRAME_CAP, height: FRAME_CAP, fit: 'inside', withoutEnlargement: true })
        .flatten({ background: '#ffffff' })
        .jpeg({ quality: JPEG_QUALITY })
        .toBuffer({ resolveWithObject: true });
      const dataUrl = `data:image/jpeg;base64,${data.toString('base64')}`;
      return { ...image, dataUrl, width: info.width, height: info.height };
    } catch (error) {
      this.#options.log.dev('Computer-use PiP frame optimization failed; using source image:', error);
      return image;
    }
  }
}

/** `done`, or why not. */
async function outcomeOf(call: Promise<unknown>): Promise<string> {
  try {
    const answer = await call;
    return isRecord(answer) && answer['isError'] === true
      ? (failureText(answer) ?? 'refused without a reason')
      : 'done';
  } catch (error) {
    return errorText(error);
  }
}
