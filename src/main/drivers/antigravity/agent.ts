/*
 * Describes Antigravity to the main process: how it is installed, updated, signed in to and run
 * for an account. Its driver is imported only when `driver` is called, while the sign-in and
 * keychain code loads along with this record.
 */
import type { AgentRecord } from '../agent-record.ts';
import { piped, siteOf, unix, windowsPiped } from '../installation.ts';
import { linkMacosLoginKeychain } from './login-keychain.ts';
import { antigravitySignIn } from './sign-in.ts';

const SITE = siteOf(process.env['RERORUV_ANTIGRAVITY_URL']) ?? 'https://antigravity.google';

/** It takes its servers from the home alone, so a project names no programs for it. */
export const agent: AgentRecord = {
  driver: async () => (await import('./antigravity-driver.ts')).AntigravityDriver,
  signIn: antigravitySignIn,
  installation: {
    pageUrl: SITE,
    commands: {
      ...unix({ native: piped(`${SITE}/cli/install.sh`, 'bash') }),
      win32: { native: windowsPiped(`${SITE}/cli/install.ps1`) },
    },
  },
  update: { args: ['update'], source: { kind: 'installer', url: `${SITE}/cli/install.sh` } },
  accounts: {
    // Both variables name the account's folder, since programs look for the home under HOME on
    // Unix and under USERPROFILE on Windows.
    environment: (folder) => ({ HOME: folder, USERPROFILE: folder }),
    driver: 'turns',
    prepare: (folder, platform) => linkMacosLoginKeychain(folder, undefined, platform),
  },
  capabilities: {
    globalConfigPaths: ['.gemini/config/mcp_config.json'],
    mcpFormat: 'antigravity',
    globalSkillDirs: ['.gemini/antigravity/skills'],
  },
  openUsage: { plan: 'antigravity' },
};
