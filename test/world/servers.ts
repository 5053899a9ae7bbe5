/*
 * Has agents start servers, and compares those the journal lists with those still running.
 */
import { processExists } from '../../src/main/base/process-exists.ts';
import { toldTo } from './sending.ts';
import type { World } from './world.ts';

// Servers that agents leave running.

export const SERVER_DEEDS = {
  'has an agent start a server': toldTo(3, 'server'),
};

export const SERVER_TRUTHS = {
  *'a server that an agent started ends with its thread or its app, and with nothing else'({ workspace }: World) {
    for (const { pid, command, threadId, app, isNoted } of computer.journal.servers) {
      const isRunning = computer.servers.has(pid);
      if (isRunning && isNoted && !processExists(app)) yield `"${command}" runs on without its app`;
      // An early end counts only while both app and thread are there; once either is gone, the
      // server may end.
      if (!isRunning && processExists(app) && workspace.threads.get(threadId)) yield `"${command}" has ended`;
    }
  },
};
