/*
 * Ties the terminal service to the chat engine, the IPC channel and the shutdown pipeline. The
 * native module is loaded first; if that fails, handlers for unavailable terminals are registered
 * and the caller gets null.
 */
import { createRequire } from 'node:module';
import { errorText } from '../../lib/error-text.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { Logger } from '../base/logger.ts';
import { PtyService, type PtyServiceOptions } from '../terminals/pty-service.ts';
import type { SpawnPty } from '../terminals/pty-session.ts';
import { registerUnavailablePtyHandlers } from '../terminals/unavailable-pty.ts';
import type { ShutdownPipeline } from './shutdown.ts';

interface TerminalServiceOptions extends Pick<PtyServiceOptions, 'projects' | 'scopeRoots' | 'acpAgents'> {
  ipc: Pick<TrustedIpcMain, 'handle' | 'on'>;
  chatEngine: ChatEngine;
  pipeline: ShutdownPipeline;
}

/** Nothing where this machine can't load what terminals need. */
export function startTerminals({ ipc, chatEngine, pipeline, ...options }: TerminalServiceOptions): PtyService | null {
  let spawn: SpawnPty;
  try {
    ({ spawn } = loadPty());
  } catch (error) {
    Logger.error('Terminals are unavailable:', error);
    registerUnavailablePtyHandlers(ipc, errorText(error));
    return null;
  }
  const terminals = new PtyService({
    ...options,
    spawn,
    trackProcess: (...process) => chatEngine.trackPtyProcess(...process),
    recordUserInput: (...input) => chatEngine.recordUserTerminalInput(...input),
  });
  // The two need each other: the terminals take the engine's callbacks when built, so the engine
  // can get this one only afterwards.
  chatEngine.units.processes.setPtyStopAnnouncer((pid) => terminals.announceStop(pid));
  terminals.register(ipc);
  pipeline.add('sessions', 'terminals', () => terminals.destroyAll());
  return terminals;
}

/** Compiled for one system and processor: loading it can fail on a machine of another kind. */
function loadPty(): typeof import('@lydell/node-pty') {
  // An ES module has no require of its own. This one loads synchronously and only when called, so
  // a failure lands in the try block of startTerminals instead of breaking the import of this
  // module.
  return createRequire(import.meta.url)('@lydell/node-pty');
}
