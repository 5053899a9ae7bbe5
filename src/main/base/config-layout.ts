/**
 * Names of files and folders below the configuration root that belong to the storage layer itself.
 * Other areas name their own files beside the code that owns them.
 */

/** Created at every start. */
export const CONFIG_ROOT_FOLDERS = [
  'projects',
  'projects-gh',
  'workflows',
  'blobs',
  'logs',
  'chats-cwd',
  'assistant-cwd',
  'window-state',
  'scheduler',
  'memory',
] as const;

export const CONFIG_FILE = 'config.json';
export const PI_FILE_POLICY_FILE = 'bundled-pi-file-policy.json';
export const PROVIDERS_FILE = 'providers.json';
export const WORKER_NAMES_FILE = 'wrk-names.json';
export const CUSTOM_WORKER_NAMES_FILE = 'wrk-names-custom.json';
export const VISION_MODELS_FILE = 'vision-models.json';
export const STORAGE_MIGRATIONS_FILE = 'storage-migrations.json';
export const PROMPTS_FOLDER = 'prompts';
export const LOCKS_FOLDER = 'locks';

/** An installed build carries this file beside its main program; without it the launch is a development launch. */
export const INSTALL_MARKER = 'installed';
