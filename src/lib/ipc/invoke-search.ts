import { channel } from './channel.ts';

export const invokeSearchContract = {
  'search:getState': channel(),
  'search:warm': channel(),
  'search:downloadArtifact': channel(),
  'search:cancelDownload': channel(),
  'search:deleteModel': channel(),
  'search:pickModelFile': channel(),
  'search:importModel': channel(),
  'search:validateModelPath': channel(),
  'search:setContextTokens': channel(),
  'search:setEnabled': channel(),
  'search:setActiveModel': channel(),
  'search:rebuildIndex': channel(),
};
