import type { InstallMethod } from '../../lib/types/harness.ts';

/** What a maker documents for a system. */
export interface InstallChannel {
  method: InstallMethod;
  pageUrl?: string;
  /** Absent when the user has to follow the page. */
  command?: string;
  args?: string[];
}

type Command = readonly [command: string, ...args: string[]];
type Commands = Partial<Record<InstallMethod, Command>>;
type ByPlatform<T> = Partial<Record<string, T>>;

const npm = (name: string): Command => ['npm', 'install', '-g', name];
const piped = (address: string, shell: string): Command => ['sh', '-lc', `curl -fsSL ${address} | ${shell}`];
const unix = <T>(value: T): ByPlatform<T> => ({ darwin: value, linux: value });
const everywhere = <T>(value: T): ByPlatform<T> => ({ darwin: value, linux: value, win32: value });

const windowsPiped = (address: string): Command => ['powershell', '-NoProfile', '-Command', `irm ${address} | iex`];

/** The address goes into a shell's command line, and what it serves is run. */
function siteOf(setting: string | undefined): string | undefined {
  const site = setting?.replace(/\/+$/, '') ?? '';
  return /^(https:\/\/[\w.-]+|http:\/\/(127\.0\.0\.1|localhost))(:\d+)?(\/[\w./-]*)?$/.test(site) ? site : undefined;
}

export const ANTIGRAVITY_SITE = siteOf(process.env['RERORUV_ANTIGRAVITY_URL']) ?? 'https://antigravity.google';
/** Without it Zado Code cannot be installed from the app. */
const ZADO_CODE_SITE = siteOf(process.env['RERORUV_ZADO_CODE_URL']);

/** Also brings OpenCode's first generation to the second, which its own upgrade command never does. */
export const OPENCODE_INSTALLER: Command = piped('https://opencode.ai/v2/install', 'bash');
export const OPENCODE_NPM_INSTALL: Command = npm('@opencode/cli');

/** The methods a maker documents, in the maker's order. */
const INSTALL_METHODS: Readonly<Record<string, ByPlatform<readonly InstallMethod[]>>> = {
  opencode: { darwin: ['native', 'npm', 'brew'], linux: ['native', 'npm', 'brew'], win32: ['npm'] },
  codex: { darwin: ['npm', 'brew'], linux: ['npm'], win32: ['npm'] },
  'claude-code': { darwin: ['npm', 'brew'], linux: ['npm'], win32: ['winget', 'npm'] },
  pi: everywhere(['npm']),
  cline: everywhere(['npm']),
  antigravity: everywhere(['native']),
  muse: everywhere(ZADO_CODE_SITE ? ['native'] : []),
};

/** Those of Linux serve every system without a page of its own. */
const INSTALL_PAGES: Readonly<Record<string, ByPlatform<string>>> = {
  opencode: { linux: 'https://opencode.ai/docs' },
  codex: { linux: 'https://github.com/openai/codex' },
  'claude-code': { linux: 'https://github.com/anthropics/claude-code' },
  pi: { linux: 'https://github.com/earendil-works/pi' },
  cline: { linux: 'https://cline.bot' },
  antigravity: { linux: ANTIGRAVITY_SITE },
  muse: { linux: ZADO_CODE_SITE },
};

const INSTALL_COMMANDS: Readonly<Record<string, ByPlatform<Commands>>> = {
  opencode: {
    ...unix({
      npm: OPENCODE_NPM_INSTALL,
      brew: ['brew', 'install', 'anomalyco/tap/opencode-v2'],
      native: OPENCODE_INSTALLER,
    }),
    win32: { npm: OPENCODE_NPM_INSTALL },
  },
  codex: {
    ...unix({ npm: npm('@openai/codex'), brew: ['brew', 'install', '--cask', 'codex'] }),
    win32: { npm: npm('@openai/codex') },
  },
  'claude-code': {
    darwin: { npm: npm('@anthropic-ai/claude-code'), brew: ['brew', 'install', '--cask', 'claude-code'] },
    linux: { npm: npm('@anthropic-ai/claude-code') },
    win32: { winget: ['winget', 'install', 'Anthropic.ClaudeCode'], npm: npm('@anthropic-ai/claude-code') },
  },
  pi: everywhere({ npm: npm('@earendil-works/pi-coding-agent') }),
  cline: everywhere({ npm: npm('cline') }),
  antigravity: {
    ...unix({ native: piped(`${ANTIGRAVITY_SITE}/cli/install.sh`, 'bash') }),
    win32: { native: windowsPiped(`${ANTIGRAVITY_SITE}/cli/install.ps1`) },
  },
  ...(ZADO_CODE_SITE && {
    muse: {
      ...unix({ native: piped(`${ZADO_CODE_SITE}/install.sh`, 'sh') }),
      win32: { native: windowsPiped(`${ZADO_CODE_SITE}/install.ps1`) },
    },
  }),
};

/** On Windows npm comes last, since it needs Node.js. */
const METHOD_PREFERENCE: ByPlatform<readonly InstallMethod[]> = {
  win32: ['winget', 'native', 'npm'],
  darwin: ['brew', 'npm'],
  linux: ['npm'],
};

const UNINSTALL_COMMANDS: Readonly<Record<string, Commands>> = {
  // Its two generations go by different names.
  opencode: {
    npm: ['npm', 'uninstall', '-g', '@opencode/cli', 'opencode-ai'],
    brew: ['brew', 'uninstall', 'opencode-v2'],
    native: ['opencode', 'uninstall'],
  },
  codex: { npm: ['npm', 'uninstall', '-g', '@openai/codex'], brew: ['brew', 'uninstall', '--cask', 'codex'] },
  'claude-code': {
    npm: ['npm', 'uninstall', '-g', '@anthropic-ai/claude-code'],
    brew: ['brew', 'uninstall', '--cask', 'claude-code'],
    winget: ['winget', 'uninstall', 'Anthropic.ClaudeCode'],
  },
  pi: { npm: ['npm', 'uninstall', '-g', '@earendil-works/pi-coding-agent'] },
  cline: { npm: ['npm', 'uninstall', '-g', 'cline'] },
};

export function documentedInstallMethods(harnessId: string, platform: string): readonly InstallMethod[] {
  return INSTALL_METHODS[harnessId]?.[platform] ?? [];
}

export function installPage(harnessId: string, platform: string): string | undefined {
  return INSTALL_PAGES[harnessId]?.[platform] ?? INSTALL_PAGES[harnessId]?.['linux'];
}

export function npmPackageOf(harnessId: string): string | undefined {
  return INSTALL_COMMANDS[harnessId]?.['linux']?.npm?.at(-1);
}

/** Every way to install the harness there, the best first; nothing when its maker documents none. */
export function harnessInstallChannels(harnessId: string, platform: string): InstallChannel[] | undefined {
  const documented = documentedInstallMethods(harnessId, platform);
  if (documented.length === 0) return undefined;
  const preferred = (METHOD_PREFERENCE[platform] ?? ['npm']).filter((method) => documented.includes(method));
  const pageUrl = installPage(harnessId, platform);
  return [...preferred, ...documented.filter((method) => !preferred.includes(method))].flatMap(
    (method): InstallChannel[] => {
      const [command, ...args] = INSTALL_COMMANDS[harnessId]?.[platform]?.[method] ?? [];
      if (command === undefined && method !== 'native' && pageUrl === undefined) return [];
      return [{ method, ...(pageUrl !== undefined && { pageUrl }), ...(command !== undefined && { command, args }) }];
    },
  );
}

/** The one to take when nobody is there to choose. */
export function preferredHarnessInstallChannel(harnessId: string, platform: string): InstallChannel | undefined {
  const channels = harnessInstallChannels(harnessId, platform);
  return channels?.find(({ command }) => command !== undefined) ?? channels?.[0];
}

export function harnessUninstallCommand(
  harnessId: string,
  method: InstallMethod,
): { command: string; args: string[] } | undefined {
  const [command, ...args] = UNINSTALL_COMMANDS[harnessId]?.[method] ?? [];
  return command === undefined ? undefined : { command, args };
}
