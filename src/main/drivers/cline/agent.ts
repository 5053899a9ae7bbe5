/*
 * Describes Cline to the app as one static record, tying its driver and sign-in to its
 * installation, updates and settings paths.
 */
import type { AgentRecord } from '../agent-record.ts';
import { everywhere, npm } from '../installation.ts';
import { clineSignIn } from './sign-in.ts';

export const agent: AgentRecord = {
  // The driver's module loads only when this is called.
  driver: async () => (await import('./cline-driver.ts')).ClineDriver,
  signIn: clineSignIn,
  installation: { pageUrl: 'https://cline.bot', commands: everywhere({ npm: npm('cline') }) },
  update: { args: ['update'], byNpm: true },
  capabilities: {
    globalConfigPaths: ['.cline/data/settings/cline_mcp_settings.json'],
    mcpFormat: 'cline',
    projectSkillDirs: ['.cline/skills'],
  },
  loadsAppServersOnly: true,
};
