import type { InstalledSearchModel, SearchModelPathCheck, SearchState } from '../types/search-model.ts';
import { channel } from './channel.ts';

export const invokeSearchContract = {
  'search:getState': channel<() => SearchState>(),
  /** Whether searches find threads by meaning now. Whoever asks is about to search, so the model is loaded; `untilLoaded` waits for that. */
  'search:warm': channel<(untilLoaded?: boolean) => boolean>(),
  /** Answers once the model is installed; `search:progress` tells how it goes. */
  'search:downloadArtifact': channel<(artifactId: string, mode?: 'resume' | 'restart') => void>(),
  'search:cancelDownload': channel<(artifactId: string) => boolean>(),
  'search:deleteModel': channel<(modelId: string) => void>(),
  'search:pickModelFile': channel<() => string | null>(),
  'search:importModel': channel<(path: string) => InstalledSearchModel>(),
  'search:validateModelPath': channel<(path: string) => SearchModelPathCheck>(),
  'search:setContextTokens': channel<(tokens: number) => void>(),
  'search:setEnabled': channel<(enabled: boolean) => void>(),
  'search:setActiveModel': channel<(modelId: string | null) => void>(),
  'search:rebuildIndex': channel<() => void>(),
};
