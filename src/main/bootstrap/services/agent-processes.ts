/*
 * Sets up the service that keeps track of agent processes. It notes them in a journal in this
 * instance's profile, looks up the journals of other profiles when asked, and tells each open
 * window when a thread's processes change.
 */
import { join } from 'node:path';
import type { Shell } from '../../../shell/index.ts';
import { AgentProcessService } from '../../drivers/agent-process-service.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import {
  findOwnedProcessJournals,
  OWNED_PROCESSES_FILE,
  OwnedProcessJournal,
} from '../../base/owned-process-journal.ts';

/** What agents start, noted in this instance's profile, where a later launch finds what a crash left running. */
export function createAgentProcesses(
  { app, windows }: Pick<Shell, 'app' | 'windows'>,
  configRoot: string,
): AgentProcessService {
  const ownPath = join(app.paths.profile, OWNED_PROCESSES_FILE);
  const journal = new OwnedProcessJournal(ownPath);
  return new AgentProcessService({
    journal,
    findJournals: async () => {
      // The search may turn up this instance's journal too. Without the filter, two objects would
      // stand for the same file.
      const others = (await findOwnedProcessJournals(configRoot)).filter((path) => path !== ownPath);
      return [journal, ...others.map((path) => new OwnedProcessJournal(path))];
    },
    onThreadProcessesChanged: (projectId, threadId) => {
      for (const { contents } of windows.all()) sendToRenderer(contents, 'agent:processesChanged', projectId, threadId);
    },
  });
}
