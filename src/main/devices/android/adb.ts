/*
 * Finds the `adb` program and turns its list of devices into display sources. `listAndroidSources`
 * leads through it: find the program, run `devices -l`, parse the lines, describe each target. A
 * missing or failing adb does not reject; it ends in an empty list with a `problem` text for the
 * user.
 */
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { DisplaySource, DisplaySourceListing } from '../../../lib/types/display.ts';
import { errorText } from '../../../lib/error-text.ts';
import { captureText } from '../capture-command.ts';

/** The first command of all also starts adb's own server. */
const ADB_LIST_TIMEOUT_MS = 10_000;

interface AdbTarget {
  serial: string;
  /** `device` when it can be used. */
  state: string;
  model?: string;
  usb: boolean;
}

/**
 * The order is the precedence: an SDK named by the environment comes before the usual folders, and
 * `ANDROID_HOME` before `ANDROID_SDK_ROOT`.
 */
function adbCandidates(environment: NodeJS.ProcessEnv = process.env, home = homedir()): string[] {
  const sdk = environment['ANDROID_HOME'] ?? environment['ANDROID_SDK_ROOT'];
  return [
    ...(sdk ? [join(sdk, 'platform-tools/adb')] : []),
    join(home, 'Library/Android/sdk/platform-tools/adb'),
    join(home, 'Android/Sdk/platform-tools/adb'),
    '/opt/homebrew/bin/adb',
    '/usr/local/bin/adb',
    '/usr/bin/adb',
  ];
}

/** Looked up anew each time: people install it because the app said that it is missing. */
export function resolveAdb(): string | undefined {
  // `accessSync` answers by throwing, so a missing file and one that may not be executed both lead
  // to the next candidate.
  return adbCandidates().find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

export function parseAdbDevices(text: string): AdbTarget[] {
  return text.split('\n').flatMap((each): AdbTarget[] => {
    const line = each.trim();
    // With a star adb tells of its own server.
    if (line.startsWith('List of devices') || line.startsWith('*')) return [];
    // `no permissions` must stand before `\S+`, which would take just `no`. From `R5 device
    // usb:1-1 model:Pixel_7` come serial `R5`, state `device`, USB and the model `Pixel 7`. A
    // blank line does not match and is skipped.
    const [, serial, state, rest = ''] = /^(\S+)\s+(no permissions|\S+)(.*)$/.exec(line) ?? [];
    if (!serial || !state) return [];
    const properties = rest.split(/\s+/);
    const model = properties.find((property) => property.startsWith('model:'))?.slice('model:'.length);
    return [
      {
        serial,
        state,
        ...(model && { model: model.replaceAll('_', ' ') }),
        usb: properties.some((property) => property.startsWith('usb:')),
      },
    ];
  });
}

export async function listAndroidSources(): Promise<DisplaySourceListing> {
  const adb = resolveAdb();
  if (!adb)
    return {
      kind: 'android',
      sources: [],
      problem: 'adb was not found. Install Android platform-tools or set ANDROID_HOME.',
    };
  try {
    const listed = await captureText(adb, ['devices', '-l'], ADB_LIST_TIMEOUT_MS);
    return { kind: 'android', sources: parseAdbDevices(listed).map(describe) };
  } catch (error) {
    return { kind: 'android', sources: [], problem: `Android devices could not be listed: ${errorText(error)}` };
  }
}

function describe({ serial, state, model, usb }: AdbTarget): DisplaySource {
  const isEmulator = serial.startsWith('emulator-');
  // A colon in the serial comes from a host and port, hence a network connection.
  const link = usb ? 'USB' : serial.includes(':') ? 'Wireless' : undefined;
  // `filter` drops a missing link: `Connected · USB`, but plain `Emulator`.
  const usable = [isEmulator ? 'Emulator' : 'Connected', link].filter(Boolean).join(' · ');
  return {
    kind: 'android',
    sourceId: serial,
    label: `${model ?? (isEmulator ? 'Android emulator' : serial)} · ${serial}`,
    detail: state === 'device' ? usable : (STATES[state] ?? state),
  };
}

/** What is to be done at the device. */
const STATES: Readonly<Record<string, string>> = {
  unauthorized: 'Allow this computer on the device',
  offline: 'Connect the device again',
  // Linux hands a device only to those whom its rules name.
  'no permissions': 'This user may not use the device. Install the udev rules for Android, then connect it again',
};
