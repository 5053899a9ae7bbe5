/*
 * Brings a remote machine's time and time zone in line with this computer over SSH, and judges
 * success by what the machine reads back, not by how the commands ended. Both sync functions take
 * one path: compare the present state, return early where it fits, ask the command planner for
 * commands or a reason, run the commands in order, then read again. Known obstacles come back as
 * an 'unsupported' outcome, while a clock or zone that still reads wrong afterwards raises an
 * error. No state is kept between calls.
 */
import type { PreflightReport, VantleClockOutcome } from '../../../../lib/types/vantle-setup.ts';
import { windowsEncodedCommand } from '../../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../../ssh/vantle-ssh.ts';
import { clockSetCommands, type ClockCommand, timezoneSetCommands } from './clock-commands.ts';
import { isSameZone } from './same-zone.ts';
import { windowsTimeZoneFor } from './windows-time-zones.ts';

/** Package mirrors mind minutes; a few seconds pass between two readings. */
const CLOCK_TOLERANCE_SECONDS = 30;
/**
 * Applies to each remote command on its own, so a sync that runs several may take several times as
 * long.
 */
const TIMEZONE_TIMEOUT_MS = 30_000;

export type ClockObservation = Pick<PreflightReport, 'platform' | 'privilege' | 'timezone'>;
export type ClockTransport = Pick<VantleSsh, 'execute' | 'executeElevated'>;

/** Undefined when the system tells none. */
export function deviceTimezone(): string | undefined {
  return Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
}

/** Makes the Vantle's clock read the same as this computer's. */
export async function syncVantleClock(
  ssh: ClockTransport,
  vantleId: string,
  { platform, privilege, timezone }: ClockObservation,
): Promise<VantleClockOutcome> {
  // Tells the zone that was observed beforehand, since setting the clock leaves it alone. The key
  // is left out, not set to undefined, when none was observed.
  const outcome = (status: VantleClockOutcome['status'], message: string): VantleClockOutcome => ({
    status,
    ...(timezone.current !== undefined && { zone: timezone.current }),
    message,
  });
  if (platform === 'win32') return outcome('current', 'Windows keeps its own clock; Reroruv matches the zone only.');
  const offset = await readOffset(ssh, vantleId);
  if (offset === undefined)
    return outcome('unsupported', 'Reroruv could not read the Vantle clock, so it could not check it.');
  // The limit is inclusive: 30 seconds off still counts as matching, 31 goes on to setting the
  // clock.
  if (Math.abs(offset) <= CLOCK_TOLERANCE_SECONDS)
    return outcome('current', 'The Vantle clock already matches this computer.');
  // Worded before the clock is set, because the success message still needs the old difference:
  // 7,507 gives '2h 5m behind this computer'.
  const difference = `${describeOffset(offset)} ${offset >= 0 ? 'behind' : 'ahead of'} this computer`;
  if (privilege === 'none')
    return outcome('unsupported', `The Vantle clock is ${difference}, and Reroruv has no permission to set it there.`);
  // The time to set is taken only now. The moments until the command takes effect leave the Vantle
  // a little behind, and the tolerance absorbs them at the second reading.
  const planned = clockSetCommands({ platform, method: timezone.method, privilege, epochSeconds: nowSeconds() });
  if ('reason' in planned) return outcome('unsupported', planned.reason);
  // One at a time and in the planned order; the first command that rejects ends the sync and its
  // error reaches the caller.
  for (const command of planned.commands) await runClockCommand(ssh, vantleId, command, privilege);
  const left = await readOffset(ssh, vantleId);
  // An unreadable clock is an error here, unlike at the first reading, and the message then falls
  // back on the offset measured before.
  if (left === undefined || Math.abs(left) > CLOCK_TOLERANCE_SECONDS)
    throw new Error(
      `The Vantle clock is still ${describeOffset(left ?? offset)} off this computer after Reroruv set it. Check the Vantle time source, then retry this step.`,
    );
  return outcome('updated', `The Vantle clock was ${difference} and now matches it.`);
}

/** Gives the Vantle this zone. What it reports afterwards decides, since the commands also succeed without effect. */
export async function syncVantleTimezone(
  ssh: ClockTransport,
  vantleId: string,
  zone: string,
  { platform, privilege, timezone: { current, method } }: ClockObservation,
): Promise<VantleClockOutcome> {
  const isWindows = platform === 'win32';
  // Windows has zone names of its own, so Europe/Berlin is compared as 'W. Europe Standard Time'.
  // Undefined when no Windows name is known.
  const expected = isWindows ? windowsTimeZoneFor(zone) : zone;
  // Also the base of the 'unsupported' answers below, which replace status and message but keep
  // the observed zone.
  const already: VantleClockOutcome = {
    status: 'current',
    ...(current !== undefined && { zone: current }),
    message: `The Vantle already runs on ${zone}.`,
  };
  if (isSameZone(expected, current)) return already;
  const planned = timezoneSetCommands({ platform, method, zone, privilege });
  if ('reason' in planned) return { ...already, status: 'unsupported', message: planned.reason };
  // Missing privilege matters only if some planned command needs elevation; a plan without one
  // goes ahead.
  if (privilege === 'none' && planned.commands.some(({ elevated }) => elevated))
    return {
      ...already,
      status: 'unsupported',
      message: `The Vantle runs on ${current ?? 'an unknown time zone'}, and Reroruv has no permission to change it there.`,
    };
  for (const command of planned.commands) await runClockCommand(ssh, vantleId, command, privilege);

  const reading = isWindows ? await readWindowsZone(ssh, vantleId) : await readZone(ssh, vantleId);
  // Without an expected name there is nothing to compare with, so the reading is then taken as it
  // is.
  if (expected !== undefined && !isSameZone(reading, expected))
    throw new Error(
      isWindows
        ? `The Vantle still reports ${reading ?? 'an unreadable clock zone'} after Reroruv set ${zone}.`
        : `The Vantle still reports ${reading ?? 'an unreadable time zone'} after the clock change.`,
    );
  // The same reading as before means that nothing moved, so no update is claimed.
  if (reading !== undefined && reading === current) return already;
  return {
    status: 'updated',
    ...(reading !== undefined && { zone: reading }),
    message: `The Vantle clock now follows ${zone}.`,
  };
}

/** Seconds only where there are no hours. */
export function describeOffset(seconds: number): string {
  // Drops the sign, so the direction is for the caller to tell. 3,725 splits into 1, 2 and 5 and
  // reads '1h 2m'; -0.2 rounds to zero and reads '0s'.
  const total = Math.abs(Math.round(seconds));
  const [hours, minutes, rest] = [Math.floor(total / 3_600), Math.floor((total % 3_600) / 60), total % 60];
  const parts = [
    hours > 0 ? `${hours}h` : '',
    minutes > 0 ? `${minutes}m` : '',
    rest > 0 && hours === 0 ? `${rest}s` : '',
  ].filter(Boolean);
  return parts.join(' ') || '0s';
}

/** Above 0 when the Vantle is behind. The answer belongs to some moment between asking and hearing. */
async function readOffset(ssh: ClockTransport, vantleId: string): Promise<number | undefined> {
  // The first answer may have waited for other commands.
  await ssh.execute(vantleId, 'true', '', { timeoutMs: TIMEZONE_TIMEOUT_MS }).catch(() => undefined);
  const before = nowSeconds();
  const answer = await ssh.execute(vantleId, 'date +%s', '', { timeoutMs: TIMEZONE_TIMEOUT_MS }).catch(() => undefined);
  const after = nowSeconds();
  // Number('') is 0, which would pass for a reading at the epoch, so empty output is made NaN. A
  // failed command ends up here too.
  const reading = Number(answer?.trim() || Number.NaN);
  if (!Number.isFinite(reading)) return undefined;
  // Inside the window the clock cannot be told from a right one. Outside it the nearer edge
  // counts, so a slow answer does not enlarge the offset: for a window of 100 to 103, a reading of
  // 90 gives 10 and one of 110 gives -7.
  if (reading >= before && reading <= after) return 0;
  return reading < before ? before - reading : after - reading;
}

async function readZone(ssh: ClockTransport, vantleId: string): Promise<string | undefined> {
  // '|| true' hides a failing readlink, which then shows as empty output and an undefined zone.
  const path = await ssh.execute(vantleId, 'readlink -f /etc/localtime 2>/dev/null || true', '', {
    timeoutMs: TIMEZONE_TIMEOUT_MS,
  });
  // '/usr/share/zoneinfo/posix/Asia/Tokyo' gives 'Asia/Tokyo'. A plain file instead of a link
  // resolves to /etc/localtime itself, which does not match.
  return /\/zoneinfo(?:\.default)?\/(?:posix\/|right\/)?(.+)$/.exec(path.trim())?.[1];
}

async function readWindowsZone(ssh: ClockTransport, vantleId: string): Promise<string | undefined> {
  const answer = await ssh.execute(vantleId, windowsEncodedCommand('(Get-TimeZone).Id'), '', {
    timeoutMs: TIMEZONE_TIMEOUT_MS,
  });
  // Only the last line counts, so text printed ahead of the id does no harm.
  return answer.trim().split('\n').at(-1)?.trim() || undefined;
}

/**
 * A plain command goes out as a shell line, an elevated one as an argument list. Only the 'sudo'
 * privilege asks for authentication on the way.
 */
async function runClockCommand(
  ssh: ClockTransport,
  vantleId: string,
  { line, elevated, elevatedArgv }: ClockCommand,
  privilege: ClockObservation['privilege'],
): Promise<void> {
  if (!elevated) await ssh.execute(vantleId, line, '', { timeoutMs: TIMEZONE_TIMEOUT_MS });
  else
    await ssh.executeElevated(vantleId, elevatedArgv, {
      timeoutMs: TIMEZONE_TIMEOUT_MS,
      authenticate: privilege === 'sudo',
    });
}

/**
 * Rounded down to whole seconds, the unit in which date +%s answers, so the two can be compared
 * directly.
 */
function nowSeconds(): number {
  return Math.floor(Date.now() / 1_000);
}
