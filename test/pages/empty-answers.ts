import type { Handlers } from './stand-in.ts';

/** Nobody has added a tool, a memory, a secret, an account or a heartbeat yet. */
export const EMPTY_ANSWERS = {
  'capabilities:listContext': () => ({
    harnessId: 'claude-code',
    harnessName: 'Claude Code',
    loadsOwnServers: false,
    mcp: [],
    skill: [],
  }),
  'memory:getEntries': () => [],
  'memory:getMergedEntries': () => [],
  'memory:getPendingProposals': () => [],
  'memory:getLayers': () => [],
  'project:listEnv': () => [],
  'project:listThreadEnv': () => [],
  'project:previewLaunchEnv': () => ({ entries: [], skipped: [] }),
  'cloudDeploy:listAccounts': () => ({ accounts: [] }),
  'heartbeat:list': () => [],
} satisfies Handlers;
