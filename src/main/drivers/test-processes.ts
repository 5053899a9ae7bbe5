import { AgentProcessService, type AgentProcessServiceOptions } from './agent-process-service.ts';
import type { ProcessJournal } from './process-reaper.ts';

const NO_JOURNAL: ProcessJournal = {
  register() {},
  unregister() {},
  load: async () => [],
  clear() {},
  flush: async () => {},
};

/** Nobody follows the processes, and no later launch looks for them unless a journal is given. */
export function testProcesses(options: Partial<AgentProcessServiceOptions> = {}): AgentProcessService {
  const { journal = NO_JOURNAL } = options;
  return new AgentProcessService({
    journal,
    findJournals: async () => [journal],
    onThreadProcessesChanged() {},
    ...options,
  });
}
