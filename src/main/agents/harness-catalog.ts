import { AGENTS } from '../../lib/agents.ts';
import type { HarnessBehavior, HarnessDescriptor, HarnessManifest } from '../../lib/types/harness.ts';

export const HARNESS_BEHAVIORS: readonly HarnessBehavior[] = ['loadsAgentsMd', 'manualCompaction', 'multipleAccounts'];

const HARNESSES: readonly HarnessDescriptor[] = AGENTS.map(
  ({ id, name, command, commandAliases, supportsCustomProviders = false, behaviors = [] }) => ({
    id,
    name,
    command,
    ...(commandAliases && { commandAliases }),
    supportsCustomProviders,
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
  }),
);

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
