/*
 * Acts as a phone behind `adb`: a small script below `ANDROID_HOME` passes its arguments through a
 * local socket to this process, which answers from the state of one object. The run that starts
 * the device server keeps its socket open, and while it does, forwarded ports take connections.
 * The first connection to a port carries video, the second touches, and pictures flow once both
 * are there. They come from short recordings made by ffmpeg, one upright and one turned, and are
 * repeated in a loop.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { lazy } from '../../src/lib/async/lazy.ts';
import { encodePng } from '../../src/main/workspaces/png-codec.ts';

interface Size {
  width: number;
  height: number;
}

/**
 * `config` holds the parameter sets without which a decoder can't read the pictures, so it goes
 * ahead of them.
 */
interface Clip extends Size {
  config: Buffer;
  pictures: readonly { key: boolean; data: Buffer }[];
}

/** What the app sent as a touch: a point in a video of a size. */
export interface Touch extends Size {
  action: 'down' | 'up' | 'move';
  x: number;
  y: number;
  /** Of the test's own clock. */
  at: number;
}

interface PhoneOptions extends Partial<Size> {
  serials?: readonly string[];
  picturesPerSecond?: number;
}

const DOWN_TOUCH_BYTES = 32;
/**
 * The place in the list is the byte in the message: 0 is down, 1 up, 2 move.
 */
const ACTIONS = ['down', 'up', 'move'] as const;

/**
 * An Android phone behind an `adb` of its own, which sends a moving H.264 picture and notes what is done to it. Put its
 * `environment` into the app's; the app's device server must lie in its place already.
 */
export class StandInPhone {
  readonly environment: Record<string, string>;
  readonly touches: Touch[] = [];
  /** Commands for its shell, such as `input tap 10 20`. */
  readonly commands: string[] = [];
  /**
   * Paths on the device that were pushed and not removed since.
   */
  readonly files = new Set<string>();
  /**
   * By the local port that was given out.
   */
  readonly forwards = new Map<number, Server>();
  /** How often each command of adb was run. */
  readonly runs = new Map<string, number>();
  picturesSent = 0;
  /** False: the server on the device ends at once. */
  canStream = true;
  readonly #folder = mkdtempSync(join(tmpdir(), 'phone-'));
  readonly #serials: readonly string[];
  readonly #gapMs: number;
  readonly #size: Size;
  /** Recorded when the first stream begins. */
  readonly #clips: { upright: () => Clip; turned: () => Clip };
  readonly #adb: Server;
  #isTurned = false;
  /**
   * The socket of the `adb` run that started the device server. The server counts as running for
   * as long as this is set.
   */
  #serverRuns: Socket | undefined;
  /**
   * `next` counts the pictures sent since the last introduction; it is taken modulo the clip's
   * length.
   */
  #streams = new Set<{ video: Socket; next: number }>();

  /**
   * Private because `adb` must be listening already: its port is written into the script.
   */
  private constructor(
    adb: Server,
    { width = 270, height = 600, serials = ['PHONE1'], picturesPerSecond = 30 }: PhoneOptions,
  ) {
    this.#adb = adb;
    this.#serials = serials;
    this.#gapMs = 1_000 / picturesPerSecond;
    this.#size = { width, height };
    this.#clips = {
      upright: lazy(() => record({ width, height }, picturesPerSecond)),
      turned: lazy(() => record({ width: height, height: width }, picturesPerSecond)),
    };
    adb.on('connection', (socket) => this.#serve(socket));
    const tools = join(this.#folder, 'platform-tools');
    mkdirSync(tools);
    writeFileSync(join(tools, 'adb'), adbProgram((adb.address() as AddressInfo).port));
    chmodSync(join(tools, 'adb'), 0o755);
    this.environment = { ANDROID_HOME: this.#folder };
  }

  static async start(options: PhoneOptions = {}): Promise<StandInPhone> {
    const adb = createServer().listen(0, '127.0.0.1');
    await once(adb, 'listening');
    return new StandInPhone(adb, options);
  }

  /** What the app would fetch; this phone never runs it. */
  static installServer(configRoot: string): void {
    mkdirSync(join(configRoot, 'devices'), { recursive: true });
    writeFileSync(join(configRoot, 'devices/scrcpy-server-v4.1'), 'A server');
  }

  get isStreaming(): boolean {
    return this.#serverRuns !== undefined;
  }

  /** Whatever the app has left behind. */
  get leftovers(): string[] {
    return [...this.files, ...this.forwards.keys().map(String), ...(this.isStreaming ? ['device server'] : [])];
  }

  /**
   * Open streams are told the new size at once. Their timers look up the clip for each picture, so
   * the next one already comes from the other recording.
   */
  turn(): void {
    this.#isTurned = !this.#isTurned;
    for (const stream of this.#streams) this.#introduce(stream);
  }

  breakStream(): void {
    for (const { video } of this.#streams) video.destroy();
  }

  /**
   * Closing a server only stops new connections, so the open sockets of the videos and the device
   * server are destroyed as well.
   */
  [Symbol.dispose](): void {
    this.#adb.close();
    for (const server of this.forwards.values()) server.close();
    this.breakStream();
    this.#serverRuns?.destroy();
    rmSync(this.#folder, { recursive: true, force: true });
  }

  get #clip(): Clip {
    return this.#isTurned ? this.#clips.turned() : this.#clips.upright();
  }

  /** One connection for each run of the program. */
  #serve(socket: Socket): void {
    // A socket's error that nobody listens to would end the whole test process.
    socket.on('error', () => undefined);
    socket.once('data', (line: Buffer) => {
      const args = JSON.parse(line.toString()) as string[];
      // `-s PHONE1 shell wm size` becomes the command `shell` with the rest `wm`, `size`. Which
      // serial was named makes no difference: all lead to this phone.
      const [command = '', ...rest] = args[0] === '-s' ? args.slice(2) : args;
      this.runs.set(command, (this.runs.get(command) ?? 0) + 1);
      if (command === 'shell' && rest[0]?.startsWith('CLASSPATH=')) this.#runServer(socket, rest[0].slice(10));
      else void this.#answer(command, rest).then((output) => socket.end(output));
    });
  }

  async #answer(command: string, args: readonly string[]): Promise<Buffer | string> {
    // The screenshot follows the turn, while `wm size` goes on telling the upright, physical size.
    const upright = this.#size;
    const { width, height } = this.#isTurned ? { width: upright.height, height: upright.width } : upright;
    switch (command) {
      case 'devices':
        return [
          'List of devices attached',
          ...this.#serials.map((serial) => `${serial} device usb:1-1 model:Test_Phone`),
          '',
        ].join('\n');
      case 'exec-out':
        return encodePng({ width, height, data: new Uint8Array(width * height * 4).fill(200) });
      case 'push':
        // A push counts only if the local file exists, so a device server that isn't in its place
        // can't be started later.
        if (existsSync(args[0] ?? '')) this.files.add(args[1] ?? '');
        return '';
      case 'forward':
        return args[0] === '--remove' ? this.#forget(args[1] ?? '') : await this.#forward();
      case 'shell': {
        const words = args.join(' ');
        if (words === 'wm size') return `Physical size: ${upright.width}x${upright.height}\n`;
        // The path is the third word, as in `rm -f <path>`.
        if (args[0] === 'rm') this.files.delete(args[2] ?? '');
        else if (args[0] === 'input') this.commands.push(words);
        return '';
      }
      default:
        return '';
    }
  }

  #runServer(socket: Socket, file: string): void {
    if (!this.canStream || !this.files.has(file)) {
      socket.end('');
      return;
    }
    this.#serverRuns = socket;
    // Comes when the app ends its `adb` run or the phone is disposed of; from then on forwarded
    // ports turn connections away.
    socket.on('close', () => {
      this.#serverRuns = undefined;
    });
  }

  async #forward(): Promise<string> {
    // Each forwarded port has its own pair of connections.
    let video: Socket | undefined;
    const server = createServer((socket) => {
      socket.on('error', () => undefined);
      // adb takes a connection also when nobody listens on the device.
      if (!this.isStreaming) return void socket.destroy();
      if (!video) {
        video = socket;
        // This byte tells the app that it has reached the server on the device, since a connection
        // that came too early is closed without one.
        socket.write(Buffer.of(0));
        // After the video has ended, the next connection is taken for a video again.
        socket.on('close', () => (video = undefined));
        return;
      }
      this.#stream(video);
      socket.on('data', (messages: Buffer) => this.#note(messages));
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    this.forwards.set(port, server);
    return `${port}\n`;
  }

  #forget(address: string): string {
    const port = Number(address.slice('tcp:'.length));
    this.forwards.get(port)?.close();
    this.forwards.delete(port);
    return '';
  }

  #stream(video: Socket): void {
    const stream = { video, next: 0 };
    this.#streams.add(stream);
    // The codec's name comes once per stream, before the first size.
    video.write('h264');
    this.#introduce(stream);
    const began = performance.now();
    let sent = 0;
    const timer = setInterval(() => {
      // Sends whatever is due by the clock, so a late timer catches up instead of slowing the
      // video. At 30 a second the gap is 33.3 ms: after 110 ms, pictures 0 to 3 have been sent.
      // `sent` is not reset by a turn, so the time stamps keep rising while `next` starts again.
      for (; sent * this.#gapMs < performance.now() - began; sent++) {
        const { pictures } = this.#clip;
        const picture = pictures[stream.next % pictures.length];
        stream.next += 1;
        if (!picture) continue;
        video.write(packet(picture.key ? 0x20 : 0, sent * this.#gapMs * 1_000, picture.data));
        this.picturesSent += 1;
      }
    }, 4);
    // Without this the timer would go on writing to a closed socket.
    video.on('close', () => {
      clearInterval(timer);
      this.#streams.delete(stream);
    });
  }

  /** The size, what a decoder must know, and from there on the pictures from the first. */
  #introduce(stream: { video: Socket; next: number }): void {
    const { width, height, config } = this.#clip;
    // As long as a packet's head, but marked by the highest bit of its first byte; the width and
    // height follow from bytes 4 and 8.
    const session = Buffer.alloc(12);
    session[0] = 0x80;
    session.writeUInt32BE(width, 4);
    session.writeUInt32BE(height, 8);
    stream.video.write(Buffer.concat([session, packet(0x40, 0, config)]));
    // After a new `config` the decoder needs a key picture, and the clip begins with one.
    stream.next = 0;
  }

  #note(messages: Buffer): void {
    // One chunk may hold several touches: 64 bytes give two. Reading stops at the first message
    // that is of another type or not complete.
    for (let at = 0; at + DOWN_TOUCH_BYTES <= messages.length && messages[at] === 2; at += DOWN_TOUCH_BYTES) {
      this.touches.push({
        action: ACTIONS[messages[at + 1] ?? 0] ?? 'down',
        x: messages.readInt32BE(at + 10),
        y: messages.readInt32BE(at + 14),
        width: messages.readUInt16BE(at + 18),
        height: messages.readUInt16BE(at + 20),
        at: performance.timeOrigin + performance.now(),
      });
    }
  }
}

/** Hands its arguments to the phone and prints what it answers. */
const adbProgram = (port: number): string => `#!${process.execPath}
const socket = require('node:net').connect(${port}, '127.0.0.1');
socket.write(JSON.stringify(process.argv.slice(2)));
socket.pipe(process.stdout);
`;

function packet(flags: number, timeUs: number, data: Buffer): Buffer {
  // Eight bytes of time in microseconds, then four of length. The time is written in two halves,
  // since bit operations on numbers reach only 32 bits.
  const head = Buffer.alloc(12);
  head.writeUInt32BE(Math.floor(timeUs / 2 ** 32), 0);
  head.writeUInt32BE(Math.round(timeUs) % 2 ** 32, 4);
  // The flags share the highest byte with the time, so they are added after it is written: 0x40
  // marks the config, 0x20 a key picture.
  head[0] = (head[0] ?? 0) | flags;
  head.writeUInt32BE(data.length, 8);
  return Buffer.concat([head, data]);
}

/** A second of a moving picture, cut as an encoder on a device cuts it. */
function record({ width, height }: Size, picturesPerSecond: number): Clip {
  const source = `testsrc=size=${width}x${height}:rate=${picturesPerSecond}:duration=1`;
  // The baseline profile has no B-frames, so pictures are stored in the order in which they are
  // shown.
  const encoder = ['-c:v', 'libx264', '-profile:v', 'baseline', '-preset', 'ultrafast', '-tune', 'zerolatency'];
  // One key picture per second of video puts the only one at the clip's start. Sliced threads,
  // which `zerolatency` would turn on, would cut a picture into several units, and each unit
  // counts as a picture below.
  const keys = ['-x264-params', `keyint=${picturesPerSecond}:scenecut=0:sliced-threads=0`];
  const stream = execFileSync(
    'ffmpeg',
    ['-v', 'error', '-f', 'lavfi', '-i', source, ...encoder, ...keys, '-pix_fmt', 'yuv420p', '-f', 'h264', '-'],
    { maxBuffer: 2 ** 28 },
  );
  const config: Buffer[] = [];
  const pictures: { key: boolean; data: Buffer }[] = [];
  for (const unit of unitsOf(stream)) {
    // The byte after the start code has the unit's type in its lower five bits: 0x67 gives 7 and
    // 0x68 gives 8, the parameter sets, 0x65 gives 5, a key picture, and 0x41 gives 1, another
    // picture. Other types are dropped.
    const kind = (unit[4] ?? 0) & 0x1f;
    if ((kind === 7 || kind === 8) && pictures.length === 0) config.push(unit);
    if (kind === 1 || kind === 5) pictures.push({ key: kind === 5, data: unit });
  }
  return { width, height, config: Buffer.concat(config), pictures };
}

/** Each with a start code of four bytes. */
function unitsOf(stream: Buffer): Buffer[] {
  const starts: number[] = [];
  // Each entry is the place just behind a start code of three bytes, which is also found at the
  // end of one of four.
  for (let at = stream.indexOf('000001', 0, 'hex'); at >= 0; at = stream.indexOf('000001', at + 3, 'hex'))
    starts.push(at + 3);
  return starts.map((start, index) => {
    // In 00 00 00 01 67 AA 00 00 01 68 the starts are 4 and 9. Byte 5 is AA, not zero, so the
    // first unit ends at 6 and holds 67 AA.
    const next = starts[index + 1];
    // The next one may begin with a further zero.
    const end = next === undefined ? stream.length : stream[next - 4] === 0 ? next - 4 : next - 3;
    return Buffer.concat([Buffer.of(0, 0, 0, 1), stream.subarray(start, end)]);
  });
}
