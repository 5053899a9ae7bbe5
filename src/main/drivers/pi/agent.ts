/*
 * Describes Pi to the app in one record: how to load its driver, sign in, install and update it,
 * and which variable points it at an account's folder.
 */
import type { AgentRecord } from '../agent-record.ts';
import { everywhere, npm } from '../installation.ts';
import { AGENT_DIR_VARIABLE } from './pi-agent-files.ts';
import { piSignIn } from './accounts/sign-in.ts';

export const agent: AgentRecord = {
  // Imported when called, so that reading the record does not load the driver.
  driver: async () => (await import('./pi-driver.ts')).PiDriver,
  signIn: piSignIn(),
  installation: {
    pageUrl: 'https://github.com/earendil-works/pi',
    commands: everywhere({ npm: npm('@earendil-works/pi-coding-agent') }),
  },
  update: { args: ['update'] },
  accounts: { environment: (folder) => ({ [AGENT_DIR_VARIABLE]: folder }), driver: 'turns and models' },
  openUsage: {
    providers: { 'openai-codex': 'codex', 'kimi-coding': 'kimi', 'google-antigravity': 'antigravity' },
  },
};
