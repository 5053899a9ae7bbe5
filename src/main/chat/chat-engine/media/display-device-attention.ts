import { MAX_READ_COMMAND_LENGTH } from '../../../../lib/commands/shell-targets.ts';
import type { Log } from '../../../base/logger.ts';

const MIRRORED_COOLDOWN_MS = 10 * 60_000;
const MISSING_COOLDOWN_MS = 60_000;
const MAX_REMEMBERED_THREADS = 200;

/** The server goes on running once anything has used it, so a command for it is no sign of a device. */
const ADB_SERVER = /\badb(?:\.exe)?(?:\s+-\S+(?:\s+\d+)?)*\s+(?:start-server|kill-server|reconnect)\b/;
const UDID = '[\\dA-F]{8}-(?:[\\dA-F]{4}-){3}[\\dA-F]{12}';
/** In an address, such a number names anything. */
const SIMULATOR_UDID = new RegExp(`(?<!://\\S*)\\b(${UDID})\\b`, 'i');
const IOS_TOOL =
  /\b(?:simctl|idb|applesimutils|ios-sim)\b|\bopen\s+(?:-\S+\s+)*-a\s+["']?Simulator\b|\biOS Simulator\b/;
const IOS_APP = /\b(?:react-native|expo|npx\s+expo)\s+run[-:]ios\b|\b(?:cap|capacitor)\s+run\s+ios\b/;
const ADB_DEVICE_USE =
  /\badb(?:\.exe)?(?:\s+-\S+(?:\s+[\w.:-]+)?)*\s+(?:shell|install|install-multiple|uninstall|push|pull|logcat|exec-out|forward|reverse|emu|wait-for-\w+|reboot|root|bugreport|screencap)\b/;
const ANDROID_TOOL = /\b(?:scrcpy|emulator\s+(?:-avd\s+|@)\S+|maestro\s+test)\b/;
const ANDROID_APP =
  /\b(?:react-native|expo|npx\s+expo)\s+run[-:]android\b|\b(?:cap|capacitor)\s+run\s+android\b|\bgradlew?\b[^;&|]*\b(?:install\w*Debug|connected\w*Test)\b/;
const ANDROID_SERIAL_ENV = /\bANDROID_SERIAL=["']?([\w.:-]+)/;
const ADB_SERIAL = /\badb(?:\.exe)?\s+(?:-\S+\s+)*?-s\s+["']?([\w.:-]+)/;

const COMMAND_FIELDS = ['command', 'cmd', 'commandLine', 'script'];

export interface DeviceTarget {
  platform: 'ios' | 'android';
  /** The simulator's id or the device's serial, when the command names one. */
  device?: string;
}

export interface DisplayRequests {
  /** Shows the device in the display panel; `ok` tells whether it can be seen now. */
  request(target: DeviceTarget & { threadId: string; projectId?: string }): Promise<{ ok: boolean }>;
}

/** The device that a command line works on. */
export function targetForCommand(command: string): DeviceTarget | undefined {
  if (ADB_SERVER.test(command)) return undefined;
  const simulator = SIMULATOR_UDID.exec(command)?.[1];
  if (simulator !== undefined || IOS_TOOL.test(command) || IOS_APP.test(command)) {
    return { platform: 'ios', ...(simulator !== undefined && { device: simulator }) };
  }
  if (![ADB_DEVICE_USE, ANDROID_TOOL, ANDROID_APP, ANDROID_SERIAL_ENV].some((pattern) => pattern.test(command)))
    return undefined;
  const serial = ADB_SERIAL.exec(command)?.[1] ?? ANDROID_SERIAL_ENV.exec(command)?.[1];
  return { platform: 'android', ...(serial !== undefined && { device: serial }) };
}

/** Puts the phone or simulator that an agent works on before the user, without asking again and again. */
export class DisplayDeviceAttention {
  readonly #requests: DisplayRequests;
  readonly #log: Pick<Log, 'dev'>;
  /** By thread and platform. */
  readonly #asked = new Map<string, { at: number; mirrored: boolean }>();
  readonly #inFlight = new Set<string>();

  constructor(requests: DisplayRequests, log: Pick<Log, 'dev'>) {
    this.#requests = requests;
    this.#log = log;
  }

  noteToolCall(threadId: string, input: Readonly<Record<string, unknown>>, projectId?: string): void {
    const target = threadId ? displayDeviceCommand(input) : undefined;
    if (!target) return;
    const key = `${threadId}:${target.platform}`;
    const asked = this.#asked.get(key);
    const cooldown = asked?.mirrored ? MIRRORED_COOLDOWN_MS : MISSING_COOLDOWN_MS;
    if (this.#inFlight.has(key) || (asked && Date.now() - asked.at < cooldown)) return;
    this.#inFlight.add(key);
    void this.#ask(key, { ...target, threadId, ...(projectId !== undefined && { projectId }) });
  }

  /** The thread's next turn starts clean. */
  forget(threadId: string): void {
    for (const platform of ['ios', 'android']) this.#asked.delete(`${threadId}:${platform}`);
  }

  async #ask(key: string, target: Parameters<DisplayRequests['request']>[0]): Promise<void> {
    let mirrored = false;
    try {
      mirrored = (await this.#requests.request(target)).ok;
    } catch (error) {
      this.#log.dev('The display panel could not follow the agent to its device:', error);
    }
    this.#inFlight.delete(key);
    // Set anew, so that the oldest stands first.
    this.#asked.delete(key);
    this.#asked.set(key, { at: Date.now(), mirrored });
    for (const oldest of this.#asked.keys()) {
      if (this.#asked.size <= MAX_REMEMBERED_THREADS) break;
      this.#asked.delete(oldest);
    }
  }
}

function displayDeviceCommand(input: Readonly<Record<string, unknown>>): DeviceTarget | undefined {
  const command = COMMAND_FIELDS.map((field) => input[field]).find(
    (value) => typeof value === 'string' || Array.isArray(value),
  );
  if (command === undefined) return undefined;
  // A script may be long; the patterns look at each place of it.
  return targetForCommand(
    (Array.isArray(command) ? command.join(' ') : String(command)).slice(0, MAX_READ_COMMAND_LENGTH),
  );
}
