import type { Utilities } from '../agent-tools/install.ts';
import { PromptAssembler } from '../chat/prompt-assembler/prompt-assembler.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { AuxiliaryUsage } from './auxiliary-usage.ts';
import type { Memory } from './memory.ts';

export interface InstalledMemory {
  /** What agents should keep applying, and the service that helps to find it. Loaded with the first turn. */
  readonly memory: FirstUse<Memory>;
  readonly usage: AuxiliaryUsage;
}

export function installMemory(core: Core, utilities: Utilities | undefined): InstalledMemory {
  const { chatEngine } = core;
  const usage = new AuxiliaryUsage();
  const memory = core.atFirstUse('memory', ['memory:', 'verdane:'], async () =>
    (await import('./memory.ts')).startMemory(core, utilities, usage),
  );
  chatEngine.state.memoryService = usage;
  chatEngine.state.promptAssembler = new PromptAssembler(memory.standIn((it) => it.memory, ['formatCurrent']));
  chatEngine.addUnits({
    memory: memory.standIn((it) => it.unit, ['responseInstruction', 'proposeMemoryFromCompletedTurn']),
  });
  // Needs just the path rule and storage, so removing a folder does not itself start the memory.
  const forget = async (projectId: string, threadId?: string): Promise<void> => {
    const { memoryDirectory } = await import('./memory-files.ts');
    await core.storage.remove(memoryDirectory(projectId, threadId));
  };
  // The removal of the folder is awaited first; if it fails, the call to forgetThread is not
  // reached.
  core.hooks.threadDeleted.add(async (projectId, threadId) => {
    await forget(projectId, threadId);
    await (await memory.get()).unit.forgetThread(projectId, threadId);
  });
  chatEngine.messagesDeleted.add(async (thread, messages) =>
    (await memory.get()).unit.forgetMessages(thread, new Set(messages.map(({ id }) => id))),
  );
  // Thread folders lie below their project's folder, so one path covers both.
  core.hooks.projectDeleted.add((projectId) => forget(projectId));
  core.hooks.assistantDeleted.add(async (assistantId) => (await memory.get()).memory.forgetAssistant(assistantId));
  return { memory, usage };
}
