/*
 * Builds one capability spec for each entry of AGENTS when the module loads, and finds a spec by
 * its harness id.
 */
import { AGENTS } from '../../lib/agents.ts';
import type { CapabilityFiles } from '../drivers/agent-record.ts';
import { agentRecord } from '../drivers/agent-records.ts';

export interface HarnessCapabilitySpec extends CapabilityFiles {
  id: string;
}

export const DEFAULT_SPEC: HarnessCapabilitySpec = {
  id: '',
  globalConfigPaths: [],
  projectConfigPaths: [],
  mcpFormat: 'mcpServers',
  globalSkillDirs: [],
  projectSkillDirs: [],
};

/**
 * The order of the spreads matters: an agent's own capabilities replace the empty defaults, and
 * the id comes last so that neither can change it.
 */
export const HARNESS_SPECS: readonly HarnessCapabilitySpec[] = AGENTS.map(({ id }) => ({
  ...DEFAULT_SPEC,
  ...agentRecord(id)?.capabilities,
  id,
}));

export function harnessSpec(harnessId: string): HarnessCapabilitySpec | undefined {
  return HARNESS_SPECS.find(({ id }) => id === harnessId);
}
