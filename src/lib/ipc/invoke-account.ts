/*
 * Declares the requests about the product account, local usage and remembered entries, each as a
 * name with the arguments and the answer of its call. Signing in and out answer with the same
 * status that can be asked for, so a page can show the new state without a second request.
 * Proposals run from creation through the pending list to approval, which may give an entry, or to
 * rejection. An import takes two requests: the first gives a preview or null, and the page hands
 * that preview back to have it applied.
 */
import type { ProductAccountSignIn, ProductAccountStatus } from '../types/product-account.ts';
import type {
  MemoryEntry,
  MemoryExportKind,
  MemoryImportPreview,
  MemoryImportResult,
  MemoryProposal,
  MemorySearch,
  MemorySource,
  NewMemory,
} from '../types/memory.ts';
import type { PromptLayer } from '../types/prompt-layer.ts';
import type { LocalUsage, UsageRange, UsageStore } from '../types/providers/usage-report.ts';
import { channel } from './channel.ts';

/**
 * Arguments go by position, and the optional ids stand in the order project, thread. A thread
 * therefore cannot be named without filling the project's place, and the `from` of
 * 'memory:saveEntries' comes after both, so a caller without ids has to pass undefined twice to
 * reach it.
 */
export const invokeAccountContract = {
  'reroruvAccount:status': channel<() => ProductAccountStatus>(),
  'reroruvAccount:signIn': channel<(options: ProductAccountSignIn) => ProductAccountStatus>(),
  'reroruvAccount:signOut': channel<() => ProductAccountStatus>(),
  'account:getLocalUsage': channel<(range: UsageRange) => LocalUsage>(),
  'account:clearLocalUsage':
    channel<(options: { store: UsageStore; range: UsageRange }) => { agentResponses: number; utilities: number }>(),
  'memory:getLayers': channel<(projectId: string, threadId: string) => PromptLayer[]>(),
  // Without ids the memory that several containers share is meant.
  'memory:getRaw': channel<(projectId?: string, threadId?: string) => string>(),
  /** Names the text that the writer began with, and answers the one that stands there now. */
  'memory:saveRaw': channel<(markdown: string, from: string, projectId?: string, threadId?: string) => string>(),
  'memory:getEntries': channel<(projectId?: string, threadId?: string) => MemoryEntry[]>(),
  'memory:saveEntries':
    channel<(entries: MemoryEntry[], projectId?: string, threadId?: string, from?: MemoryEntry[]) => void>(),
  'memory:getMergedEntries': channel<(projectId: string) => MemoryEntry[]>(),
  'memory:addEntry':
    channel<(label: string, content: string, options?: NewMemory & { source?: MemorySource }) => MemoryEntry>(),
  'memory:removeEntry': channel<(entryId: string, projectId?: string, threadId?: string) => boolean>(),
  'memory:searchEntries': channel<(query: string, options?: MemorySearch) => MemoryEntry[]>(),
  'memory:getPendingProposals': channel<(projectId?: string) => MemoryProposal[]>(),
  'memory:approveProposal': channel<(proposalId: string, projectId?: string) => MemoryEntry | null>(),
  'memory:rejectProposal': channel<(proposalId: string, projectId?: string) => boolean>(),
  'memory:createProposal': channel<(label: string, content: string, options?: NewMemory) => MemoryProposal>(),
  /** The path that was written; null when the user cancelled. */
  'memory:export': channel<(kind: MemoryExportKind, projectId?: string) => string | null>(),
  'memory:import': channel<() => MemoryImportPreview | null>(),
  'memory:importApply':
    channel<(preview: MemoryImportPreview, kind: MemoryExportKind, projectId?: string) => MemoryImportResult>(),
};
