import { channel } from './channel.ts';

export const invokeLocalAiContract = {
  'localAi:detect': channel(),
  'localAi:readLog': channel(),
  'localAi:probe': channel(),
  'localAi:stopServer': channel(),
  'localAi:locateModel': channel(),
  'localAi:pickModel': channel(),
  'localAi:revealModel': channel(),
  'localAi:adoptModel': channel(),
  'localAi:adoptCachedModelPath': channel(),
  'localAi:inspectRepo': channel(),
};
