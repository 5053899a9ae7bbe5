/*
 * Divides the data root into the areas that the user sees, each with its texts, its action and the
 * paths it owns. Most of that is a fixed table; for each call `storageAreas` adds the cache
 * folders of the browser profiles, whose names depend on what lies on the disk. Measuring,
 * clearing and revealing all start from this list, so a path added here is at once sized, deleted
 * or shown with its area.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { StorageAreaAction, StorageAreaId } from '../../lib/types/storage-area.ts';

export interface StorageArea {
  id: StorageAreaId;
  label: string;
  detail: string;
  /**
   * Only an area with `delete` can be cleared and counts as reclaimable. With `null` there is
   * nothing to press, so `actionLabel` is null too.
   */
  action: StorageAreaAction | null;
  actionLabel: string | null;
  /** Files and folders relative to the data root. What lies in none of any area's belongs to `app-data`. */
  paths: readonly string[];
}

/** The areas whose folders are always the same; the caches of browser profiles are found on the disk. */
const AREAS: readonly StorageArea[] = [
  {
    id: 'database',
    label: 'Database',
    action: 'vacuum',
    actionLabel: 'Compact',
    detail: 'Threads, messages, projects and settings. Compacting hands free pages back to disk.',
    paths: ['reroruv.db', 'reroruv.db-wal', 'reroruv.db-shm', 'backups'],
  },
  {
    id: 'models',
    label: 'Local models',
    action: 'delete',
    actionLabel: 'Delete models',
    detail: 'Speech, search, video and local AI models downloaded onto this machine.',
    paths: ['local-models', 'speech/models', 'search/models', 'video/models'],
  },
  {
    id: 'recordings',
    label: 'Recordings',
    action: 'delete',
    actionLabel: 'Delete recordings',
    detail: 'The sound of your last dictations, as many as Speech keeps. Their texts stay when it is deleted.',
    paths: ['speech/recordings'],
  },
  {
    id: 'caches',
    label: 'Caches',
    action: 'delete',
    actionLabel: 'Clear caches',
    detail: 'Browser caches, the search index, prepared playback copies and build scratch. All of it rebuilds itself.',
    // Not `speech/staging`: recordings lie there until they are whole, also those that a crash has cut off.
    paths: ['build-cache', 'search/index', 'search/staging', 'speech/playback'],
  },
  {
    id: 'logs',
    label: 'Logs',
    action: 'delete',
    actionLabel: 'Delete logs',
    detail: 'Durable diagnostics the app writes per day, one folder per day.',
    paths: ['logs', 'local-ai/logs'],
  },
  {
    id: 'workspaces',
    label: 'Conversation workspaces',
    action: 'cleanup',
    actionLabel: 'Clean up',
    detail:
      'Files and scratch the app keeps per chat, assistant and browser tab. TDL Cleanup removes what went stale instead of everything.',
    paths: [
      'eph-cwd',
      'chats-cwd',
      'assistant-cwd',
      'browser-cwd',
      'chat-artifacts',
      'chats-artifacts',
      'chats',
      'scratch',
    ],
  },
  {
    id: 'projects',
    label: 'Project data',
    action: null,
    actionLabel: null,
    detail:
      'Earlier versions of changed files for Undo, design history and attachments. Deleting a thread removes the versions that only it needs, removing a project all of its data.',
    paths: ['projects', 'projects-gh', 'assistants'],
  },
  {
    id: 'app-data',
    label: 'App data',
    action: null,
    actionLabel: null,
    detail:
      'Browser profiles, downloaded harness runtimes, extensions, secrets and saved window state. The app needs these as they are.',
    paths: [],
  },
];

/**
 * Relative to the data root, like the paths of the areas.
 */
const BROWSER_PROFILES = ['electron', 'dev-browser-profile'];
const EXTRA_PROFILES = 'electron-instances';

/** The browser makes these anew when they are missing. */
const BROWSER_CACHES = [
  'Cache',
  'Code Cache',
  'GPUCache',
  'GPUPersistentCache',
  'DawnGraphiteCache',
  'DawnWebGPUCache',
  'GrShaderCache',
  'GraphiteDawnCache',
  'ShaderCache',
];

/**
 * Asks the disk anew each time, since profiles and partitions come and go while the app runs.
 */
export async function storageAreas(root: string): Promise<StorageArea[]> {
  const caches = await browserCaches(root);
  // The area is copied, because `AREAS` is shared by all calls: adding to its own list would pile
  // up the same caches with each call.
  return AREAS.map((area) => (area.id === 'caches' ? { ...area, paths: [...caches, ...area.paths] } : area));
}

async function browserCaches(root: string): Promise<string[]> {
  // Other folders beside the slots are not taken for profiles, so their content stays with
  // `app-data`.
  const extra = (await folderNames(join(root, EXTRA_PROFILES))).filter((name) => name.startsWith('slot-'));
  const profiles = [...BROWSER_PROFILES, ...extra.map((name) => `${EXTRA_PROFILES}/${name}`)];
  // A profile keeps caches in itself, in `Default`, and in both places again for each partition.
  // `electron` with the one partition `shop` gives 4 folders, and with 9 cache names 36 paths.
  const sessions = await Promise.all(
    profiles.map(async (profile) => [
      profile,
      `${profile}/Default`,
      ...(await folderNames(join(root, profile, 'Partitions'))).flatMap((name) => [
        `${profile}/Partitions/${name}`,
        `${profile}/Partitions/${name}/Default`,
      ]),
    ]),
  );
  // Nobody has looked whether these exist: whoever uses the paths has to put up with missing ones.
  return sessions.flat().flatMap((folder) => BROWSER_CACHES.map((cache) => `${folder}/${cache}`));
}

/**
 * A folder that is missing or can't be read has no names. Links are left out, as an entry read
 * with its type is a directory only when it is one itself.
 */
async function folderNames(path: string): Promise<string[]> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}
