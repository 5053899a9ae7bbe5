/*
 * Builds the commands that set a Vantle's clock or time zone, without running them. The platform,
 * method and privilege select the commands; the result is either a list to run in order or a
 * reason why there is none. Each command comes both as a quoted shell line and as separate words,
 * with a flag that tells whether it must go through sudo.
 */
import { powershellLiteral } from '../../../../lib/commands/shell-words.ts';
import type { TimezoneMethod, VantlePrivilege } from '../../../../lib/types/vantle-setup.ts';
import { sshQuote } from '../../ssh/remote-words.ts';
import { windowsEncodedCommand } from '../../ssh/vantle-remote-shell.ts';
import { windowsTimeZoneFor } from './windows-time-zones.ts';

/** One command, as a line for the Vantle's shell and as the words that sudo takes. */
export interface ClockCommand {
  line: string;
  elevatedArgv: string[];
  /** Through sudo, that is. */
  elevated: boolean;
}

/** Or why there is no way. */
type Commands = { commands: ClockCommand[] } | { reason: string };

interface ClockTarget {
  platform: string;
  method: TimezoneMethod;
  privilege: VantlePrivilege;
}

/** The id becomes a path below the zone folder, and a word in scripts. */
const ZONE_ID = /^[A-Za-z][\w+-]*(?:\/[A-Za-z][\w+-]*){0,2}$/;
/**
 * The closing `|| true` makes the step succeed even where `timedatectl` is absent or refuses, so
 * it cannot stop the commands around it.
 */
const WITHOUT_SYNCHRONISATION = (on: boolean): string =>
  `command -v timedatectl >/dev/null 2>&1 && timedatectl set-ntp ${on} >/dev/null 2>&1 || true`;

export function clockSetCommands({
  platform,
  method,
  privilege,
  epochSeconds,
}: ClockTarget & { epochSeconds: number }): Commands {
  // Rejects NaN, fractions, zero and negative numbers before the value gets into a command.
  if (!Number.isSafeInteger(epochSeconds) || epochSeconds <= 0)
    return { reason: 'This computer did not report a usable clock.' };
  const asRoot = (...argv: string[]) => rootCommand(privilege, argv);
  if (platform === 'darwin') return { commands: [asRoot('date', '-u', bsdStamp(epochSeconds))] };
  if (platform !== 'linux') return { reason: 'This Vantle has no supported way to set its clock.' };
  // The time client would take the correction back at once.
  const isSynchronised = method === 'timedatectl';
  // The order is: synchronisation off, set the clock, copy it to the hardware clock,
  // synchronisation on. Only the `date` step can report a failure, since the others end in `||
  // true`.
  return {
    commands: [
      ...(isSynchronised ? [asRoot('sh', '-c', WITHOUT_SYNCHRONISATION(false))] : []),
      asRoot('date', '-u', '-s', `@${epochSeconds}`),
      asRoot('sh', '-c', 'command -v hwclock >/dev/null 2>&1 && hwclock --systohc >/dev/null 2>&1 || true'),
      ...(isSynchronised ? [asRoot('sh', '-c', WITHOUT_SYNCHRONISATION(true))] : []),
    ],
  };
}

export function timezoneSetCommands({ platform, method, privilege, zone }: ClockTarget & { zone: string }): Commands {
  // Comes first because the zone is later placed in a path and between single quotes. One to three
  // parts pass, such as `America/Argentina/Buenos_Aires`; a quote, a space or a `..` part does
  // not.
  if (!ZONE_ID.test(zone)) return { reason: 'That is not a valid time zone id.' };
  const asRoot = (...argv: string[]) => rootCommand(privilege, argv);
  if (platform === 'linux' && method === 'timedatectl')
    return { commands: [asRoot('timedatectl', 'set-timezone', zone)] };
  if (platform === 'darwin' && method === 'systemsetup')
    return { commands: [asRoot('/usr/sbin/systemsetup', '-settimezone', zone)] };
  // `-n` replaces an existing link itself instead of following it to a directory. `/etc/timezone`
  // is rewritten only where it already exists.
  if ((platform === 'linux' || platform === 'darwin') && method === 'zoneinfo')
    return {
      commands: [
        asRoot('ln', '-sfn', `/usr/share/zoneinfo/${zone}`, '/etc/localtime'),
        asRoot('sh', '-c', `if [ -e /etc/timezone ]; then printf '%s\\n' '${zone}' > /etc/timezone; fi`),
      ],
    };
  // There is no sudo route here, so the session itself must already have administrator rights.
  if (platform === 'win32' && method === 'powershell')
    return privilege === 'root'
      ? { commands: [windowsTimezoneCommand(zone)] }
      : { reason: 'Changing the clock zone on Windows needs an administrator SSH session on the Vantle.' };
  return { reason: 'This Vantle has no supported way to change its clock zone.' };
}

/** The Vantle finds its own name for a zone that the table lacks. Prints the zone it ended on. */
export function windowsTimezoneCommand(zone: string): ClockCommand {
  const known = windowsTimeZoneFor(zone);
  const unknown = `This Windows Vantle does not know the time zone ${zone}. Set its clock zone by hand.`;
  // With `Stop`, a failing cmdlet ends the script instead of letting it go on to print the old
  // zone. For a zone outside the table, PowerShell 6 or later tries the conversion first; after
  // that, a Windows zone whose id equals the given text is accepted.
  const line = windowsEncodedCommand(
    [
      "$ErrorActionPreference = 'Stop'",
      ...(known === undefined
        ? [
            `$iana = ${powershellLiteral(zone)}`,
            '$target = $null',
            'if ($PSVersionTable.PSVersion.Major -ge 6) { $found = $null; if ([TimeZoneInfo]::TryConvertIanaIdToWindowsId($iana, [ref]$found)) { $target = $found } }',
            'if (-not $target) { $target = (Get-TimeZone -ListAvailable | Where-Object { $_.Id -eq $iana } | Select-Object -First 1).Id }',
            `if (-not $target) { throw ${powershellLiteral(unknown)} }`,
          ]
        : [`$target = ${powershellLiteral(known)}`]),
      'Set-TimeZone -Id $target',
      '(Get-TimeZone).Id',
    ].join('\n'),
  );
  // Splitting at spaces relies on a line in which no single word contains one.
  return { line, elevatedArgv: line.split(' '), elevated: false };
}

function rootCommand(privilege: VantlePrivilege, argv: string[]): ClockCommand {
  // The line is quoted word by word for the shell, while the words for sudo stay unquoted. Neither
  // form contains sudo itself; `elevated` tells the caller to add it.
  return { line: argv.map(sshQuote).join(' '), elevatedArgv: argv, elevated: privilege !== 'root' };
}

/** As the `date` of macOS takes it: month, day, hour, minute, year, and the seconds behind a dot. */
function bsdStamp(epochSeconds: number): string {
  // The ISO form is in UTC, which matches the `-u` given to `date`. For 90061 the parts are 1970,
  // 01, 02, 01, 01, 01, and the result is `010201011970.01`; the milliseconds behind them are
  // ignored.
  const [year = '', month = '', day = '', hour = '', minute = '', second = ''] = new Date(epochSeconds * 1_000)
    .toISOString()
    .split(/\D/);
  return `${month}${day}${hour}${minute}${year}.${second}`;
}
