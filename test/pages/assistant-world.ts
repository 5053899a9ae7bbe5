import type { Assistant, AssistantKnowledgeRevision, SkippedAssistantRun } from '../../src/lib/types/assistant.ts';
import type { Utility } from '../../src/lib/types/utility.ts';

/** What the main process keeps of assistants. */
export interface AssistantWorld {
  list: Assistant[];
  skipped: SkippedAssistantRun[];
  /** By assistant, the newest first, with their texts. */
  revisions: Record<string, (AssistantKnowledgeRevision & { knowledge: string })[]>;
  /** What each run answered, by its thread. */
  answers: Record<string, string>;
  /** What the interviews agreed, by assistant. */
  checkpoints: Record<string, string>;
  /** Installed for all agents. */
  utilities: Utility[];
}

export const noAssistants = (): AssistantWorld => ({
  list: [],
  skipped: [],
  revisions: {},
  answers: {},
  checkpoints: {},
  utilities: [],
});
