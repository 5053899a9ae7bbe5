/*
 * Builds the memory service, the Verdane decision service and the chat engine's memory unit, and
 * registers the handlers that serve the two services. Both services must exist before the handlers
 * and the unit, which work on the same instances that are returned to the caller.
 */
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import type { AuxiliaryUsage } from './auxiliary-usage.ts';
import { ChatEngineMemory } from './chat-engine-memory.ts';
import { registerMemoryHandlers } from './memory-handlers.ts';
import { MemoryService } from './memory-service.ts';
import { VerdaneAuditLog } from './verdane/verdane-audit-log.ts';
import { VerdaneDecisionService, verdaneAddress } from './verdane/verdane-decision-service.ts';
import { registerVerdaneIpc } from './verdane/verdane-ipc.ts';
import { VerdaneKeyResolver } from './verdane/verdane-key-resolver.ts';

export interface Memory {
  readonly memory: MemoryService;
  readonly verdane: VerdaneDecisionService;
  readonly unit: ChatEngineMemory;
}

export function startMemory(core: Core, utilities: Utilities | undefined, usage: AuxiliaryUsage): Memory {
  const { storage, vault, agentSecrets, chatEngine, toasts } = core;
  const log = Logger;
  const memory = new MemoryService(storage, log);
  // `utilities` may be undefined; the key resolver is then built without a registry.
  const verdane = new VerdaneDecisionService({
    address: verdaneAddress(process.env['RERORUV_VERDANE_URL'], log),
    keys: new VerdaneKeyResolver({ vault, agentSecrets, utilities: utilities?.registry, log }),
    audit: new VerdaneAuditLog(storage, log),
    log,
  });
  // `memory` stands after the spread, so this instance wins over a member of that name in `core`.
  registerMemoryHandlers({ ...core, memory });
  registerVerdaneIpc(core, verdane);
  return { memory, verdane, unit: new ChatEngineMemory(chatEngine, { memory, verdane, usage, toasts }) };
}
