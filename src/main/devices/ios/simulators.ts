/*
 * Asks simctl for the booted simulators as JSON and turns the answer into display sources. Listing
 * catches its errors and reports them as a problem beside an empty list, whereas the raw query
 * rejects. Both the listing and the lookup of a device's name read the text through the same
 * tolerant parser.
 */
import type { DisplaySourceListing } from '../../../lib/types/display.ts';
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { captureText } from '../capture-command.ts';

export const SIMCTL = '/usr/bin/xcrun';
const SIMCTL_LIST_TIMEOUT_MS = 15_000;

interface BootedSimulator {
  udid: string;
  name: string;
  runtime: string;
}

export async function listIosSources(platform = process.platform, simctl = SIMCTL): Promise<DisplaySourceListing> {
  if (platform !== 'darwin')
    return { kind: 'ios', sources: [], problem: 'The iOS Simulator is only available on macOS.' };
  try {
    // Awaited inside the try, so a command that fails or runs out of time ends in the catch below.
    const booted = parseBooted(await listSimulators(simctl));
    return {
      kind: 'ios',
      sources: booted.map(({ udid, name, runtime }) => ({
        kind: 'ios',
        sourceId: udid,
        label: `${name} · Simulator`,
        detail: runtime,
      })),
    };
  } catch (error) {
    return { kind: 'ios', sources: [], problem: `Simulators could not be listed: ${errorText(error)}` };
  }
}

export const listSimulators = (simctl = SIMCTL): Promise<string> =>
  captureText(simctl, ['simctl', 'list', 'devices', 'booted', '-j'], SIMCTL_LIST_TIMEOUT_MS);

/**
 * Checks the state again although the command asks for booted devices, and drops entries without a
 * textual id and name.
 */
function parseBooted(text: string): BootedSimulator[] {
  return devicesIn(text).flatMap(({ runtime, udid, name, state }) =>
    typeof udid === 'string' && typeof name === 'string' && state === 'Booted'
      ? [{ udid, name, runtime: runtimeLabel(runtime) }]
      : [],
  );
}

/** Which is also the title of its window. */
export function readDeviceName(text: string, udid: string): string | undefined {
  const name = devicesIn(text).find((device) => device.udid === udid)?.name;
  return typeof name === 'string' ? name : undefined;
}

/**
 * Flattens the lists, which are keyed by runtime, and writes that key into each entry. Text of
 * another shape gives an empty list.
 */
function devicesIn(text: string): (UnknownRecord & { runtime: string })[] {
  const listing = parseJson(text);
  const devices = isRecord(listing) && isRecord(listing.devices) ? listing.devices : {};
  return Object.entries(devices).flatMap(([runtime, entries]) =>
    Array.isArray(entries) ? entries.filter(isRecord).map((entry) => ({ ...entry, runtime })) : [],
  );
}

/** `com.apple.CoreSimulator.SimRuntime.iOS-18-2` is iOS 18.2. */
function runtimeLabel(key: string): string {
  // The part after the last dot, `iOS-18-2`, splits into the name `iOS` and the version parts 18
  // and 2.
  const [name = key, ...version] = (key.split('.').at(-1) ?? key).split('-');
  // Without a version the empty part is filtered out, so no space trails the name.
  return [name, version.join('.')].filter(Boolean).join(' ');
}
