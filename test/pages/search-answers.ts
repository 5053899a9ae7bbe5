/*
 * Canned replies for two search channels, typed as the app's own state so that the type check
 * notices a field that changes. Both handlers give the same value at each call, and the state is
 * one shared object: spread it, don't change it.
 */
import type { SearchState } from '../../src/lib/types/search-model.ts';
import { searchModelsForRuntime } from '../../src/main/search/models/model-catalog.ts';

const STATE: SearchState = {
  status: {
    active: false,
    runtimeAvailable: true,
    runtimeSupported: true,
    runtimeBuild: 99_999,
    modelReady: false,
    activeModelId: null,
    indexedThreads: 0,
    pendingThreads: 0,
    totalThreads: 0,
    indexing: false,
    dimensions: 0,
    lastIndexedAt: null,
    error: null,
    progress: null,
  },
  settings: { enabled: false, activeModelId: null, contextTokens: 2048 },
  models: [],
  catalog: searchModelsForRuntime('linux', 'x64'),
  downloads: {},
};

/** A machine that has a llama.cpp server and no model yet. */
export const SEARCH_ANSWERS = { 'search:getState': () => STATE, 'search:warm': () => false };
