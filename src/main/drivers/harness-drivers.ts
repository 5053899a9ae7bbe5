import type { AgentDriver } from '../../lib/types/driver.ts';
import { listHarnesses } from '../agents/harness-catalog.ts';
import { ClaudeCodeDriver } from './claude-code/claude-code-driver.ts';

type ClaudeCodeInputs = ConstructorParameters<typeof ClaudeCodeDriver>;

export interface HarnessDriverInputs {
  storage: ClaudeCodeInputs[0];
  baseUrlProviders?: ClaudeCodeInputs[1];
  secretVault?: ClaudeCodeInputs[2];
}

/** Drives a harness over its own home, or over the credentials that the environment points to. Nothing for one that cannot be driven yet. */
export function createHarnessDriver(
  harnessId: string, { storage, baseUrlProviders, secretVault }: HarnessDriverInputs, environment: Record<string, string> = {},
): AgentDriver | undefined {
  switch (harnessId) {
    case 'claude-code': return new ClaudeCodeDriver(storage, baseUrlProviders, secretVault, environment);
    default: return undefined;
  }
}

/** One for each harness, in the order people see them. */
export function createHarnessDrivers(inputs: HarnessDriverInputs): AgentDriver[] {
  return listHarnesses().flatMap(({ id }) => createHarnessDriver(id, inputs) ?? []);
}
