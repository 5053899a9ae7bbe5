/*
 * Describes Claude Code as one record of data: how its driver is loaded, how the user signs in,
 * how it is installed and updated, how accounts are kept apart, and where its configuration and
 * skills lie.
 */
import type { AgentRecord } from '../agent-record.ts';
import { npm } from '../installation.ts';
import { claudeSignIn } from './sign-in.ts';

const PACKAGE = npm('@anthropic-ai/claude-code');

export const agent: AgentRecord = {
  // Imported when called, so that reading this record does not load the driver.
  driver: async () => (await import('./claude-code-driver.ts')).ClaudeCodeDriver,
  signIn: claudeSignIn,
  installation: {
    pageUrl: 'https://github.com/anthropics/claude-code',
    commands: {
      darwin: { npm: PACKAGE, brew: ['brew', 'install', '--cask', 'claude-code'] },
      linux: { npm: PACKAGE },
      win32: { winget: ['winget', 'install', 'Anthropic.ClaudeCode'], npm: PACKAGE },
    },
  },
  update: { args: ['update'] },
  accounts: {
    // The driver takes CLAUDE_CONFIG_DIR from its environment as the folder of its account.
    environment: (folder) => ({
      CLAUDE_CONFIG_DIR: folder,
      // It prefers these to what it finds in the folder, so that every account would be the one of the user's shell.
      ANTHROPIC_API_KEY: '',
      ANTHROPIC_AUTH_TOKEN: '',
      CLAUDE_CODE_OAUTH_TOKEN: '',
    }),
    driver: 'turns and models',
  },
  capabilities: {
    globalConfigPaths: ['.claude.json'],
    projectConfigPaths: ['.mcp.json'],
    mcpFormat: 'claude',
    globalSkillDirs: ['.claude/skills'],
    projectSkillDirs: ['.claude/skills'],
    ignoresSharedLayer: true,
  },
  loadsAppServersOnly: true,
  openUsage: { plan: 'claude' },
  commandsLackSkills: true,
};
