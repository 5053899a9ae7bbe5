/*
 * Gives canned answers for the local AI channels: the engines that were detected, a log without
 * lines, and a probe that finds the server not ready yet.
 */
import type { LocalAiRuntimeInfo } from '../../src/lib/types/local-ai.ts';

/**
 * Fills in what both entries share; `installed` is derived from `path`, so the two can't disagree.
 */
const engine = (
  runtime: LocalAiRuntimeInfo['runtime'],
  path: string,
  version: string,
  detail: string,
): LocalAiRuntimeInfo => ({
  runtime,
  platform: 'linux',
  installed: path !== '',
  path,
  version,
  installer: null,
  installerPath: '',
  updateAvailable: false,
  latestVersion: '',
  detail,
});

/** A machine with a llama.cpp server of its own. */
export const LOCAL_AI_ANSWERS = {
  'localAi:detect': () => [
    engine(
      'llama.cpp',
      '/usr/local/bin/llama-server',
      '0.9.0 (build 12651)',
      'llama-server is installed at /usr/local/bin/llama-server.',
    ),
    engine('mlx', '', '', 'MLX runs on Macs with Apple silicon only.'),
  ],
  'localAi:readLog': () => ({ source: 'file' as const, lines: [], path: '/tmp/server.log' }),
  'localAi:probe': () => ({ ready: false, isTaken: false, models: [], error: 'The server is not answering yet' }),
};
