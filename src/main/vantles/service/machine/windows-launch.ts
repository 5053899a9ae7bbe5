import { constants } from 'node:fs';
import { access, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';

export interface Launch {
  command: string;
  args: string[];
  /** The arguments are a finished Windows command line. */
  verbatimArguments: boolean;
}

const MAX_SHIM_BYTES = 65_536;
const NATIVE_TARGET = /^\s*"%dp0%[\\/]([^"\r\n]+\.exe)"\s+%\*\s*$/i;
const SCRIPT_TARGET =
  /^\s*(?:endLocal & goto #_undefined_# 2>NUL \|\| title %COMSPEC% & )?"%_prog%"\s+"%dp0%[\\/]([^"\r\n]+)"\s+%\*\s*$/i;
const NODE_PROGRAM = /\bSET\s+"?_prog=node(?:\.exe)?"?/i;

/** What npm puts on the search path of Windows, which can't be started as a program. */
export function isWindowsShim(path: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === 'win32' && /\.(cmd|bat)$/i.test(path);
}

/** Quoted so that a Windows program finds the argument as it was. */
export function windowsArgument(argument: string): string {
  if (argument !== '' && !/[\s"]/.test(argument)) return argument;
  return `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;
}

export function launchSpec(
  path: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): Launch {
  if (!isWindowsShim(path, platform)) return { command: path, args: [...args], verbatimArguments: false };
  const shim = /^[^\s"]*[()%!^<>&|,;=][^\s"]*$/.test(path) ? `"${path}"` : windowsArgument(path);
  const line = [shim, ...args.map((argument) => forInterpreter(windowsArgument(argument)))].join(' ');
  return {
    command: process.env['ComSpec'] ?? process.env['COMSPEC'] ?? 'cmd.exe',
    args: ['/d', '/s', '/c', `"${line}"`],
    verbatimArguments: true,
  };
}

/** The interpreter reads what is special to it twice: itself, and once more when the shim passes its arguments on. */
function forInterpreter(argument: string): string {
  if (!/[()%!^<>&|]|\\"/.test(argument)) return argument;
  const escape = (text: string): string => text.replace(/[()%!^"<>&|]/g, '^$&');
  return escape(escape(argument));
}

/**
 * For a run whose prompt is among its arguments. The interpreter cuts them at a line's end, so what the shim would
 * start is started in its place.
 */
export async function harnessLaunchSpec(
  path: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): Promise<Launch> {
  if (!isWindowsShim(path, platform)) return launchSpec(path, args, platform);
  const text = await readStart(path);
  const folder = dirname(path);
  for (const line of text.split(/\r?\n/)) {
    const native = NATIVE_TARGET.exec(line)?.[1];
    if (native !== undefined)
      return { command: await existing(folder, native), args: [...args], verbatimArguments: false };
    const script = NODE_PROGRAM.test(text) ? SCRIPT_TARGET.exec(line)?.[1] : undefined;
    if (script === undefined) continue;
    const target = await existing(folder, script);
    const runtime = await existing(folder, 'node.exe').catch(() => process.execPath);
    return { command: runtime, args: [target, ...args], verbatimArguments: false };
  }
  if (args.some((argument) => /[\r\n]/.test(argument)))
    throw new Error(
      'This Windows harness shim cannot safely receive multiline prompts. Install a native executable or a standard npm shim.',
    );
  return launchSpec(path, args, platform);
}

async function existing(folder: string, relative: string): Promise<string> {
  const path = join(folder, ...relative.split(/[\\/]/));
  await access(path, constants.F_OK);
  return path;
}

async function readStart(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_SHIM_BYTES), 0, MAX_SHIM_BYTES, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
