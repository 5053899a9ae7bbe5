import type { ThreadManagerOptions } from './thread-manager.ts';

/** For threads whose changes nobody follows, and which work in their project's folder. */
export const UNFOLLOWED: Omit<ThreadManagerOptions, 'configRoot'> = {
  onChange() {},
  onDraftChange() {},
  onDelete: async () => {},
  onDeleted: async () => {},
  isAwaited: () => false,
  onPutAway() {},
  scopeRoots: { resolveCompatibilityRoot: async () => null },
  storage: { rawSize: async () => null, readRawChunk: async () => null },
};
