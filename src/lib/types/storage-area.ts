export const STORAGE_AREA_IDS = [
  'database',
  'models',
  'recordings',
  'caches',
  'logs',
  'workspaces',
  'projects',
  'app-data',
] as const;
export type StorageAreaId = (typeof STORAGE_AREA_IDS)[number];

/** `delete` empties the area, `vacuum` compacts the database, `cleanup` removes what went stale. */
export type StorageAreaAction = 'delete' | 'vacuum' | 'cleanup';

export interface StorageAreaUsage {
  id: StorageAreaId;
  label: string;
  detail: string;
  bytes: number;
  files: number;
  /** Null, as its label, for an area that is only shown. */
  action: StorageAreaAction | null;
  actionLabel: string | null;
}

export interface StorageFolder {
  path: string;
  /** What the app keeps there. */
  detail: string;
  bytes: number;
}

/** What the app's own folder holds. */
export interface StorageUsage {
  totalBytes: number;
  /** Of the areas that can be emptied. */
  reclaimableBytes: number;
  areas: StorageAreaUsage[];
  /** That folder, and every other that the app uses. */
  folders: StorageFolder[];
  measuredAt: number;
  /** Areas that are being emptied now. */
  clearing: StorageAreaId[];
  /** Of the database; absent while backups are made as they should be. */
  missingBackup?: MissingBackup;
}

export interface MissingBackup {
  since: number;
  reason: string;
}

export interface StorageClearance {
  target: StorageAreaId;
  freedBytes: number;
  removedFiles: number;
  /** Why some of it is still there. */
  error?: string;
}

export interface DatabaseCompaction {
  ok: boolean;
  freedBytes: number;
  error?: string;
}
