/*
 * Streams an Android device's screen as H.264 and feeds input back, through a server that is
 * pushed and started with adb. start() pushes the file, forwards a local port, launches the
 * server, then opens the video connection and after it the control connection. Video bytes pass
 * through the parser and leave as messages through send(), while handle() encodes input onto the
 * control connection. A failing server or connection leads to end(), which reports the reason and
 * calls stop(). Because stop() can come during any wait of start(), #stopped is checked again
 * after each step.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { connect, type Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { PointerAction, StreamInbound, StreamOutbound } from '../../../lib/windows/display-stream.ts';
import { errorText } from '../../../lib/error-text.ts';
import { ANDROID_INPUT_KEY_CODES, ANDROID_KEY_CODES } from '../android/android-keys.ts';
import { captureCommand, type RunningCommand } from '../capture-command.ts';
import { type DeviceTraces, removeTraces } from './device-traces.ts';
import {
  avcCodecString,
  DOWN,
  encodeKeycode,
  encodeResetVideo,
  encodeScroll,
  encodeText,
  encodeTouch,
  MOVE,
  ScrcpyVideoParser,
  UP,
  type VideoEvent,
  type VideoPlace,
} from './scrcpy-format.ts';
import { SCRCPY_VERSION } from './scrcpy-version.ts';

/** Where adb's user may write on a device. */
const REMOTE_SERVER_DIR = '/data/local/tmp';
const MAX_FPS = 60;
const VIDEO_BIT_RATE = 8_000_000;
/**
 * Runs from the beginning of start() to the first video configuration, so pushing, forwarding and
 * connecting all count against it.
 */
const LIVE_TIMEOUT_MS = 15_000;
const ADB_STEP_TIMEOUT_MS = 10_000;
const CONNECT_TIMEOUT_MS = 8_000;
const CONNECT_RETRY_MS = 100;
const MAX_OUTPUT_LENGTH = 2_000;

interface StreamOptions {
  adb: string;
  serial: string;
  /** On this computer. */
  serverPath: string;
  /** The longest side of the video, in pixels. */
  maxSize: number;
  send: (message: StreamOutbound) => void;
  /** Hears what must be removed should this process end before it has done so. */
  left: (traces: Pick<DeviceTraces, 'remotePath' | 'port'>) => void;
}

/** Runs a server on an Android device that sends its screen as video and takes input. */
export class AndroidScrcpyStream {
  readonly #with: StreamOptions;
  readonly #parser = new ScrcpyVideoParser();
  /**
   * Set once and never cleared, so an instance serves for a single stream.
   */
  #stopped = false;
  #live = false;
  #liveTimer: NodeJS.Timeout | undefined;
  /**
   * The push, kept so that stop() can cancel it and wait for it to finish.
   */
  #step: RunningCommand | undefined;
  /**
   * Empty path and port 0 mean that there is nothing of that kind to remove.
   */
  #remotePath = '';
  #port = 0;
  #server: ChildProcess | undefined;
  /**
   * The tail of what the server printed, used as the reason when it fails.
   */
  #output = '';
  #video: Socket | undefined;
  #control: Socket | undefined;
  /**
   * Zero until the video names its size; touches and scrolls are dropped before that. It changes
   * when the video does, for instance after a rotation.
   */
  #size = { width: 0, height: 0 };
  /**
   * The latest H.264 parameters, put in front of each key picture.
   */
  #config: Buffer | undefined;
  /** Where the finger is that is down. */
  #finger: VideoPlace | undefined;

  constructor(options: StreamOptions) {
    this.#with = options;
  }

  /** Settles once video and input are connected. */
  async start(): Promise<void> {
    this.#liveTimer = setTimeout(() => void this.end('The device sent no video'), LIVE_TIMEOUT_MS);
    // Eight hex digits, padded with zeros: 255 becomes 000000ff. The server gets the same id as
    // its scid and derives its socket name from it, so the forward below must use exactly this
    // text.
    const id = randomInt(1, 2 ** 31 - 1)
      .toString(16)
      .padStart(8, '0');
    this.#remotePath = `${REMOTE_SERVER_DIR}/tdl-scrcpy-${id}.jar`;
    // Reported before the push begins, so that even a partly copied file is known if this process
    // dies.
    this.#with.left({ remotePath: this.#remotePath, port: 0 });
    this.#step = this.#adb('push', this.#with.serverPath, this.#remotePath);
    await this.#step.promise;
    // stop() removes the file itself once the push has settled, so nothing is left to do here.
    if (this.#stopped) return;
    // With port 0 adb picks a free local port and prints its number.
    const answer = (await this.#adb('forward', 'tcp:0', `localabstract:scrcpy_${id}`).promise).toString().trim();
    const port = /^\d+$/.test(answer) ? Number(answer) : 0;
    if (port === 0) throw new Error(`adb did not report a forwarded port (${answer || 'no output'})`);
    this.#port = port;
    this.#with.left({ remotePath: this.#remotePath, port });
    // A stop() during the forward did its removal while the port was still unknown. The forward
    // recorded just now therefore has to be removed here.
    if (this.#stopped) return await this.#undo();
    this.#launchServer(id);
    const first = await this.#openVideo();
    if (!first || this.#isStopped()) return;
    await this.#openControl();
    if (this.#isStopped()) return;
    // The first bytes were taken while looking for the server and must be parsed before any later
    // ones. The socket was paused since then, and a data listener alone does not restart a paused
    // socket, hence resume().
    this.#handleVideo(first);
    this.#video?.on('data', (chunk: Buffer) => this.#handleVideo(chunk)).resume();
  }

  /** Settles when nothing of it is left on the device. */
  async stop(): Promise<void> {
    if (this.#stopped) return;
    // Set before anything is closed: the close and exit events that follow call end(), which then
    // returns without reporting a failure.
    this.#stopped = true;
    clearTimeout(this.#liveTimer);
    this.#step?.cancel();
    this.#video?.destroy();
    this.#control?.destroy();
    this.#server?.kill();
    // A push that is still writing could put the file back after its removal, so its end is
    // awaited first, whether it succeeded or not.
    await this.#step?.promise.catch(() => undefined);
    await this.#undo();
  }

  /** Tells why, once, and stops. */
  async end(detail: string): Promise<void> {
    if (this.#stopped) return;
    // Sent before stop() sets the flag, and the check above keeps a second reason from following.
    this.#with.send({ type: 'state', phase: 'ended', detail });
    await this.stop();
  }

  handle(message: Exclude<StreamInbound, { type: 'abort' }>): void {
    switch (message.type) {
      case 'pointer':
        this.#touch(message.action, message.x, message.y);
        return;
      case 'key':
        this.#press(ANDROID_INPUT_KEY_CODES[message.key]);
        return;
      case 'control':
        this.#press(ANDROID_KEY_CODES[message.action]);
        return;
      case 'text':
        this.#control?.write(encodeText(message.text));
        return;
      case 'scroll':
        // Positions arrive as fractions of the picture, so without a size they cannot be turned
        // into pixels.
        if (this.#size.width > 0)
          this.#control?.write(encodeScroll(this.#place(message.x, message.y), message.dx, message.dy));
        return;
      case 'refresh':
        // Has the device start its video anew, which brings a fresh configuration and a key
        // picture.
        this.#control?.write(encodeResetVideo());
    }
  }

  /** Asked behind a wait: it may have been stopped meanwhile. */
  #isStopped(): boolean {
    // The type checker keeps #stopped narrowed to false after an earlier check, even across an
    // await. Reading it through a method avoids that.
    return this.#stopped;
  }

  #adb(...args: string[]): RunningCommand {
    return captureCommand(this.#with.adb, ['-s', this.#with.serial, ...args], ADB_STEP_TIMEOUT_MS);
  }

  async #undo(): Promise<void> {
    const { adb, serial } = this.#with;
    // The values are taken and cleared before the wait, so a second call does not remove the same
    // things again.
    const traces = { adb, serial, remotePath: this.#remotePath, port: this.#port };
    this.#remotePath = '';
    this.#port = 0;
    await removeTraces(traces);
  }

  #launchServer(id: string): void {
    const { adb, serial, maxSize } = this.#with;
    // Become name=value arguments of the server. With tunnel_forward the server listens and this
    // computer connects. Audio and device details are off, so the first connection carries just
    // video and the second just input.
    const options = {
      scid: id,
      log_level: 'warn',
      tunnel_forward: true,
      audio: false,
      control: true,
      video_codec: 'h264',
      max_size: Math.max(0, Math.round(maxSize)),
      max_fps: MAX_FPS,
      video_bit_rate: VIDEO_BIT_RATE,
      send_device_meta: false,
      clipboard_autosync: false,
      power_on: false,
      cleanup: true,
    };
    const server = spawn(
      adb,
      [
        '-s',
        serial,
        'shell',
        `CLASSPATH=${this.#remotePath}`,
        'app_process',
        '/',
        'com.genymobile.scrcpy.Server',
        SCRCPY_VERSION,
        ...Object.entries(options).map(([name, value]) => `${name}=${value}`),
      ],
      { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true },
    );
    // Both outputs are read and joined. Unread pipes could fill up and block the process, and the
    // cut keeps the text from growing.
    const keep = (chunk: Buffer): void => {
      this.#output = (this.#output + chunk.toString('utf8')).slice(-MAX_OUTPUT_LENGTH);
    };
    server.stdout.on('data', keep);
    server.stderr.on('data', keep);
    server.on('error', (error) => void this.end(error.message));
    // The server's own words say more than an exit code, which is used only when it printed
    // nothing.
    server.on('exit', (code) => void this.end(this.#output.trim() || `The device server exited with code ${code}`));
    this.#server = server;
  }

  /** Answers its first bytes: adb accepts a connection also while nobody listens on the device. */
  async #openVideo(): Promise<Buffer | undefined> {
    const deadline = Date.now() + CONNECT_TIMEOUT_MS;
    // Each round makes a new connection and waits for bytes up to the deadline. A connection that
    // closes without any is dropped and tried again after 100 ms, since the server may still be
    // starting.
    while (!this.#stopped && Date.now() < deadline) {
      const socket = this.#connect();
      const first = await firstBytes(socket, deadline - Date.now());
      if (first) {
        this.#video = socket;
        socket.on('close', () => void this.end('The video connection closed'));
        // It was stopped while these bytes were on their way.
        if (this.#isStopped()) socket.destroy();
        return first;
      }
      socket.destroy();
      await pause(CONNECT_RETRY_MS);
    }
    // Stopping ends the loop quietly; only running out of time is an error, told with the server's
    // output if there is some.
    if (this.#stopped) return undefined;
    throw new Error(this.#output.trim() || 'The device server did not start in time');
  }

  async #openControl(): Promise<void> {
    const socket = this.#connect();
    // Connecting is proof enough here, because the video connection has already shown that the
    // server listens. It must come second, as the server tells the two apart by their order.
    await new Promise<void>((resolve, reject) => socket.once('connect', resolve).once('error', reject));
    // What the device sends here is of no use, but must be read.
    socket.resume();
    socket.on('close', () => void this.end('The control connection closed'));
    this.#control = socket;
    if (this.#stopped) socket.destroy();
  }

  #connect(): Socket {
    // An error is followed by the end of the connection, which is what is listened for.
    return connect({ host: '127.0.0.1', port: this.#port, noDelay: true }).on('error', () => undefined);
  }

  #handleVideo(chunk: Buffer): void {
    let events: VideoEvent[];
    // Data the parser cannot read ends the stream, as there is no way to find the next picture
    // after it.
    try {
      events = this.#parser.push(chunk);
    } catch (error) {
      void this.end(errorText(error));
      return;
    }
    // One chunk can hold several events or none. The flag is checked for each, because an earlier
    // event may have ended the stream.
    for (const event of events) if (!this.#stopped) this.#take(event);
  }

  #take(event: VideoEvent): void {
    const { send } = this.#with;
    if (event.type === 'session') {
      // Only remembered here; the viewer learns of it with the next configuration.
      this.#size = { width: event.width, height: event.height };
      return;
    }
    const { config, key, ptsUs, data } = event;
    if (config) {
      const codec = avcCodecString(data);
      if (!codec) return void this.end('The device encoder sent no usable H.264 parameters');
      // Copied, because it is needed long after this chunk has been handled.
      this.#config = Buffer.from(data);
      send({ type: 'config', codec, ...this.#size });
      // Later configurations, as after a change of size, are passed on, but the live state is
      // announced once. Pictures that come before the first configuration are dropped, since they
      // cannot be decoded.
      if (this.#live) return;
      this.#live = true;
      clearTimeout(this.#liveTimer);
      send({ type: 'state', phase: 'live' });
    } else if (this.#config) {
      // A decoder can begin at any picture that stands alone.
      send({ type: 'chunk', key, timestampUs: ptsUs, data: key ? Buffer.concat([this.#config, data]) : data });
    }
  }

  /**
   * Follows one finger from down to up. A move or an up without a down is ignored, so the device
   * does not see a touch that never began. Anything else than down, move or up lifts the finger at
   * its last place, with the current video size in case that has changed.
   */
  #touch(action: PointerAction, x: number, y: number): void {
    if (!this.#control || this.#size.width === 0) return;
    const place = this.#place(x, y);
    if (action === 'down') {
      this.#finger = place;
      this.#control.write(encodeTouch(DOWN, place));
    } else if (this.#finger && action === 'move') {
      this.#finger = place;
      this.#control.write(encodeTouch(MOVE, place));
    } else if (this.#finger) {
      // A finger that was lost is lifted where it was last.
      this.#control.write(encodeTouch(UP, action === 'up' ? place : { ...this.#finger, ...this.#size }));
      this.#finger = undefined;
    }
  }

  /**
   * Turns fractions into pixels and keeps the far edge inside the picture: at a width of 1080, 0.5
   * gives 540, and 1 gives 1079 instead of 1080.
   */
  #place(x: number, y: number): VideoPlace {
    const { width, height } = this.#size;
    return { x: Math.min(x * width, width - 1), y: Math.min(y * height, height - 1), width, height };
  }

  /**
   * A full press, down and up at once, so holding a key is not passed on. A key without a code is
   * ignored.
   */
  #press(code: number | undefined): void {
    if (code === undefined) return;
    this.#control?.write(encodeKeycode(DOWN, code));
    this.#control?.write(encodeKeycode(UP, code));
  }
}

/**
 * Settles with the first chunk, or with undefined when the connection closes or the time runs out;
 * whichever comes first counts. It does not reject, and closing the socket is left to the caller.
 */
function firstBytes(socket: Socket, limitMs: number): Promise<Buffer | undefined> {
  const { promise, resolve } = Promise.withResolvers<Buffer | undefined>();
  const timer = setTimeout(() => resolve(undefined), limitMs);
  const take = (first: Buffer): void => {
    // Stops the flow at once, so that nothing arrives unheard between this listener and the one
    // start() adds later.
    socket.pause();
    resolve(first);
  };
  const fail = (): void => resolve(undefined);
  socket.once('data', take).once('close', fail);
  // Timer and listeners go in every case, so that a later chunk or close does not reach a wait
  // that is over.
  return promise.finally(() => {
    clearTimeout(timer);
    socket.off('data', take).off('close', fail);
  });
}
