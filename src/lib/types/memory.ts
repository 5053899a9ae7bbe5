/** Who an entry is for: threads of projects, chats, or tasks of assistants. */
export const MEMORY_AUDIENCES = ['projects', 'chat', 'assistant'] as const;
export type MemoryAudience = (typeof MEMORY_AUDIENCES)[number];

/** The one place an entry belongs to; `scope` is a scope of a project, `routine` an assistant and `task` one of its tasks. */
export const MEMORY_PLACES = ['project', 'scope', 'thread', 'routine', 'task'] as const;
export type MemoryPlace = (typeof MEMORY_PLACES)[number];

/** Either some audiences, where none means every one, or exactly one place. */
export type MemoryScope = MemoryAudience | MemoryPlace;

export const MEMORY_CATEGORIES = ['behavioral', 'project-rule', 'identity', 'preference', 'models'] as const;
export type MemoryCategory = (typeof MEMORY_CATEGORIES)[number];

export const MEMORY_PRIORITIES = ['critical', 'high', 'medium', 'low'] as const;
export type MemoryPriority = (typeof MEMORY_PRIORITIES)[number];

/** `auto-detected` was found in a conversation and kept by the user. */
export const MEMORY_SOURCES = ['manual', 'auto-detected'] as const;
export type MemorySource = (typeof MEMORY_SOURCES)[number];

export const MEMORY_PROPOSAL_STATUSES = ['pending', 'approved', 'rejected'] as const;
export type MemoryProposalStatus = (typeof MEMORY_PROPOSAL_STATUSES)[number];

export const MEMORY_LIMITS = {
  /** Of one file, as are `maxAggregateCharacters`. */
  maxEntries: 200,
  maxLabelCharacters: 120,
  maxEntryCharacters: 4_096,
  maxAggregateCharacters: 64_000,
  maxProposals: 50,
  proposalExpiryMs: 604_800_000,
} as const;

/** Stands on its own line before every entry of a memory file, and in none. */
export const MEMORY_ENTRY_MARKER = '<!-- reroruv:memory -->';

/** What the scopes of an entry refer to. */
export interface MemoryOwners {
  projectId?: string;
  scopeBucketId?: string;
  threadId?: string;
  assistantId?: string;
}

/** What every agent should keep applying. */
export interface MemoryEntry extends MemoryOwners {
  id: string;
  label: string;
  content: string;
  /** A disabled entry reaches no agent. */
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  category: MemoryCategory;
  priority: MemoryPriority;
  scopes: MemoryScope[];
  source: MemorySource;
  frequency: number;
  lastReinforced: number;
  /** Of a `models` entry: the models it is for. */
  modelKeys?: string[];
}

/** A memory that waits for the user's word. */
export interface MemoryProposal extends MemoryOwners {
  id: string;
  label: string;
  content: string;
  category: MemoryCategory;
  priority: MemoryPriority;
  scopes: MemoryScope[];
  modelKeys?: string[];
  createdAt: number;
  expiresAt: number;
  status: MemoryProposalStatus;
  /** The conversation in which it was said, and which offers it. */
  learnedIn?: string;
  /** The user's message there that said it. */
  learnedFrom?: string;
}

/** What the makers of an entry or a proposal may leave out. */
export interface NewMemory extends MemoryOwners {
  category?: MemoryCategory;
  priority?: MemoryPriority;
  scopes?: MemoryScope[];
  modelKeys?: string[];
}

export interface MemorySearch {
  category?: MemoryCategory;
  priority?: MemoryPriority;
  projectId?: string;
}

export const MEMORY_EXPORT_KINDS = ['projects', 'chats', 'assistant', 'both', 'project'] as const;
/** `both` is everything; `project` is one project. */
export type MemoryExportKind = (typeof MEMORY_EXPORT_KINDS)[number];

export interface MemoryExport {
  format: 'reroruv-memory';
  version: 1;
  kind: MemoryExportKind;
  /** Of a `project` export. */
  projectId?: string;
  entries: MemoryEntry[];
}

/** What a chosen file holds; nothing of it is stored yet. */
export interface MemoryImportPreview extends MemoryExport {
  entryCount: number;
}

export interface MemoryImportResult {
  added: number;
  skipped: number;
}

/** The notice of a new proposal; the conversation that shows the offer takes it away. */
export const MEMORY_PROPOSAL_NOTICE = 'memory-proposal';
