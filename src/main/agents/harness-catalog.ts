import { OPENCODE_COMMAND_ALIASES } from '../../lib/opencode-version.ts';
import type { HarnessBehavior, HarnessDescriptor, HarnessManifest } from '../../lib/types/harness.ts';

export const HARNESS_BEHAVIORS: readonly HarnessBehavior[] = ['loadsAgentsMd', 'manualCompaction', 'multipleAccounts'];

type Entry = Pick<HarnessDescriptor, 'id' | 'name' | 'command' | 'commandAliases' | 'supportsCustomProviders'> & {
  behaviors: readonly HarnessBehavior[];
};

/** Some ids differ from their commands; accounts and threads are stored under the ids. */
const ENTRIES: readonly Entry[] = [
  {
    id: 'pi',
    name: 'TDL Pi',
    command: 'pi',
    supportsCustomProviders: true,
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
  },
  {
    id: 'opencode',
    name: 'OpenCode',
    command: 'opencode',
    commandAliases: OPENCODE_COMMAND_ALIASES,
    supportsCustomProviders: true,
    behaviors: HARNESS_BEHAVIORS,
  },
  {
    id: 'codex',
    name: 'Codex CLI',
    command: 'codex',
    supportsCustomProviders: true,
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
  },
  {
    id: 'claude-code',
    name: 'Claude Code',
    command: 'claude',
    supportsCustomProviders: true,
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
  },
  { id: 'cline', name: 'Cline', command: 'cline', supportsCustomProviders: true, behaviors: ['loadsAgentsMd'] },
  {
    id: 'antigravity',
    name: 'Antigravity',
    command: 'agy',
    supportsCustomProviders: false,
    behaviors: ['loadsAgentsMd'],
  },
  {
    id: 'muse',
    name: 'Zado Code',
    command: 'muse',
    supportsCustomProviders: false,
    behaviors: ['loadsAgentsMd', 'manualCompaction'],
  },
];

const HARNESSES: readonly HarnessDescriptor[] = ENTRIES.map(({ behaviors, ...entry }) => ({
  ...entry,
  versionArgs: ['--version'],
  integration: 'ready',
  manifest: {
    schemaVersion: 1,
    behaviors: {
      loadsAgentsMd: behaviors.includes('loadsAgentsMd'),
      manualCompaction: behaviors.includes('manualCompaction'),
      multipleAccounts: behaviors.includes('multipleAccounts'),
    },
  },
}));

/** Every coding agent the app knows how to drive, in the order people see them. */
export function listHarnesses(): readonly HarnessDescriptor[] {
  return HARNESSES;
}

export function findHarness(id: string): HarnessDescriptor | undefined {
  return HARNESSES.find((harness) => harness.id === id);
}

export function harnessManifestFor(id: string): HarnessManifest | undefined {
  return findHarness(id)?.manifest;
}

/** False for an id outside the catalog: such an agent is never assumed to do more than speak its protocol. */
export function harnessDeclares(id: string, behavior: HarnessBehavior): boolean {
  return harnessManifestFor(id)?.behaviors[behavior] ?? false;
}

export const harnessSupportsManualCompaction = (id: string): boolean => harnessDeclares(id, 'manualCompaction');
export const harnessSupportsMultipleAccounts = (id: string): boolean => harnessDeclares(id, 'multipleAccounts');
