import { execFile } from 'node:child_process';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { whenMissing } from '../lib/error-code.ts';
import { desktopEntry } from './desktop-entry.ts';

const run = promisify(execFile);

interface LoginItem {
  /** As people read it. */
  readonly name: string;
  /** As the system names it, like `com.example.app`. */
  readonly id: string;
  readonly command: readonly string[];
}

/** How the lists of Linux desktops note what their user has switched off there. */
const SWITCHED_OFF = /^(?:Hidden=true|X-\w+-Autostart-enabled=false)\s*$/im;

interface LoginItemOptions {
  readonly home: string;
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
  /** The user has just asked for it. Otherwise it stays as they have left it in their desktop's own list: off, or removed. */
  readonly isNews?: boolean;
}

/** Has the program start, or no longer start, when its user signs in to the computer. Answers false when they have removed it. */
export async function setLoginItem(
  item: LoginItem,
  enabled: boolean,
  { home, env = process.env, platform = process.platform, isNews = true }: LoginItemOptions,
): Promise<boolean> {
  if (platform === 'win32') {
    const key = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`;
    const command = item.command.map((part) => `"${part}"`).join(' ');
    const change = run(
      'reg',
      enabled
        ? ['add', key, '/v', item.name, '/t', 'REG_SZ', '/d', command, '/f']
        : ['delete', key, '/v', item.name, '/f'],
      { env },
    );
    // What was never there can't be taken away.
    await (enabled ? change : change.catch(() => {}));
    return true;
  }
  const [path, text] =
    platform === 'darwin'
      ? [join(home, 'Library/LaunchAgents', `${item.id}.plist`), launchAgent(item)]
      : [join(env.XDG_CONFIG_HOME || join(home, '.config'), 'autostart', `${item.id}.desktop`), desktopEntry(item)];
  if (!enabled) {
    await rm(path, { force: true });
    return true;
  }
  if (!isNews) {
    const current = await readFile(path, 'utf8').catch(whenMissing(undefined));
    if (current === undefined) return false;
    if (SWITCHED_OFF.test(current)) return true;
  }
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  return true;
}

function launchAgent({ id, command }: LoginItem): string {
  const text = (value: string): string => `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key>${text(id)}
<key>ProgramArguments</key><array>${command.map(text).join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
