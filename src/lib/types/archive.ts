export const ARCHIVE_KINDS = ['project', 'thread', 'assistant'] as const;
export type ArchiveKind = (typeof ARCHIVE_KINDS)[number];

export const ARCHIVE_TABS = ['projects', 'threads', 'chats', 'assistants'] as const;
export type ArchiveTab = (typeof ARCHIVE_TABS)[number];

export const MAX_ARCHIVE_QUERY = 256;

export interface ArchivedItem {
  kind: ArchiveKind;
  id: string;
  name: string;
  /** Null for projects and assistants. */
  projectId: string | null;
  /** The assistant or project of a thread. */
  ownerName?: string;
  archivedAt: number;
}
