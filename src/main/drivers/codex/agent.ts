/*
 * Describes Codex to the rest of the app as data: how to install, update and sign in to it, and
 * where its settings and skills lie.
 */
import type { AgentRecord } from '../agent-record.ts';
import { npm } from '../installation.ts';
import { codexSignIn } from './sign-in.ts';

const PACKAGE = npm('@openai/codex');

export const agent: AgentRecord = {
  // Imported when first asked for, so reading this record does not load the driver. For a separate
  // account, `CODEX_HOME` points to that account's folder.
  driver: async () => (await import('./codex-driver.ts')).CodexDriver,
  signIn: codexSignIn,
  installation: {
    pageUrl: 'https://github.com/openai/codex',
    commands: {
      darwin: { npm: PACKAGE, brew: ['brew', 'install', '--cask', 'codex'] },
      linux: { npm: PACKAGE },
      win32: { npm: PACKAGE },
    },
  },
  update: { args: ['update'] },
  accounts: { environment: (folder) => ({ CODEX_HOME: folder }), driver: 'turns and models' },
  capabilities: {
    globalConfigPaths: ['.codex/config.toml'],
    projectConfigPaths: ['.codex/config.toml'],
    mcpFormat: 'codex-toml',
    globalSkillDirs: ['.codex/skills'],
    projectSkillDirs: ['.codex/skills'],
    skillsNeed: 'description',
  },
  openUsage: { plan: 'codex' },
  holdsSessions: true,
  changesWindowsOf: 'openai',
  writesUnasked: true,
  commandsLackSkills: true,
};
