/*
 * Describes OpenCode to the app as one record: how it is installed, updated and removed, how
 * accounts get folders of their own, and where its settings and skills lie. The driver, the
 * sign-in and the account variables are worked out when asked for; the other entries are settled
 * when the module loads. The install commands serve twice, for a first install and again to
 * reinstall a version below 2.
 */
import type { AgentRecord } from '../agent-record.ts';
import { type Commands, npm, piped, unix } from '../installation.ts';
import { openCodeSignIn } from './account/sign-in.ts';

/** Also brings the first generation to the second, which its own upgrade command never does. */
const INSTALLER = piped('https://opencode.ai/v2/install', 'bash');
const PACKAGE = npm('@opencode/cli');
const UNIX: Commands = { native: INSTALLER, npm: PACKAGE, brew: ['brew', 'install', 'anomalyco/tap/opencode-v2'] };

/** The first generation takes the user's sessions, sign-ins and settings along, unless it is told not to. */
const UNINSTALL = `PATH="$PATH:$HOME/.opencode/bin"
if opencode uninstall --help 2>&1 | grep -q -e --keep-data
then opencode uninstall --keep-config --keep-data
else opencode uninstall
fi`;

export const agent: AgentRecord = {
  // Imported at the call, so that reading this record doesn't load the driver's module.
  driver: async () => (await import('./installed-driver.ts')).loadOpenCodeDriver(),
  get signIn() {
    return openCodeSignIn();
  },
  installation: {
    pageUrl: 'https://opencode.ai/docs',
    commands: { ...unix(UNIX), win32: { npm: PACKAGE } },
    uninstall: {
      // Its two generations go by different names.
      npm: ['npm', 'uninstall', '-g', '@opencode/cli', 'opencode-ai'],
      brew: ['brew', 'uninstall', 'opencode-v2'],
      native: ['sh', '-c', UNINSTALL],
    },
  },
  update: {
    args: ['upgrade'],
    reinstall: { below: 2, command: process.platform === 'win32' ? PACKAGE : INSTALLER },
  },
  accounts: {
    // With /a as the folder, XDG_CONFIG_HOME and OPENCODE_CONFIG_DIR both lead to
    // /a/config/opencode, and must go on naming the same place.
    environment: (folder) => ({
      XDG_CONFIG_HOME: `${folder}/config`,
      XDG_DATA_HOME: `${folder}/data`,
      XDG_STATE_HOME: `${folder}/state`,
      XDG_CACHE_HOME: `${folder}/cache`,
      OPENCODE_CONFIG_DIR: `${folder}/config/opencode`,
    }),
    driver: 'turns and models',
  },
  capabilities: {
    globalConfigPaths: ['.config/opencode/opencode.json', '.config/opencode/opencode.jsonc'],
    projectConfigPaths: ['opencode.json', 'opencode.jsonc'],
    mcpFormat: 'opencode',
    globalSkillDirs: ['.config/opencode/skills'],
    projectSkillDirs: ['.opencode/skills'],
    skillsNeed: 'name',
  },
  brainstormAgent: 'tdl-brainstorm',
  openUsage: { providers: { 'zai-coding-plan': 'zai', 'kimi-for-coding': 'kimi' } },
};
