import type {
  LlamaRuntimeStatus,
  LocalAiEngine,
  LocalAiLog,
  LocalAiModelLocation,
  LocalAiProbeResult,
  LocalAiRepoDecision,
  LocalAiRuntimeInfo,
} from '../types/local-ai.ts';
import { channel } from './channel.ts';

export const invokeLocalAiContract = {
  'localAi:detect': channel<() => LocalAiRuntimeInfo[]>(),
  /** The llama.cpp server that the app uses for itself. */
  'localAi:getRuntime': channel<() => LlamaRuntimeStatus>(),
  /** Answers once it is installed; `localAi:installProgress` tells how it goes. */
  'localAi:installRuntime': channel<() => LlamaRuntimeStatus>(),
  'localAi:cancelInstall': channel<() => boolean>(),
  /** What a followed log gains arrives as output of the row's terminal (`localAiPtyId`). */
  'localAi:readLog': channel<(entryId: string, follow?: boolean) => LocalAiLog>(),
  'localAi:probe': channel<(host: string, port: number, runtime: LocalAiEngine) => LocalAiProbeResult>(),
  /** Answers whether an engine held the port and was told to end. */
  'localAi:stopServer': channel<(port: number, runtime: LocalAiEngine) => boolean>(),
  'localAi:locateModel':
    channel<(reference: string, host: string, port: number, runtime: LocalAiEngine) => LocalAiModelLocation | null>(),
  'localAi:pickModel': channel<(runtime: LocalAiEngine) => string | null>(),
  'localAi:revealModel': channel<(path: string) => boolean>(),
  /** Moves a finished download out of its cache; answers its new path, or null when it stays where it is. */
  'localAi:adoptModel': channel<(reference: string, path: string) => string | null>(),
  'localAi:adoptCachedModelPath': channel<(path: string) => string | null>(),
  'localAi:inspectRepo': channel<(repository: string) => LocalAiRepoDecision>(),
};
