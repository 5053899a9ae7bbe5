import type { UnloadOption } from '../types/app-config.ts';

const MINUTE_MS = 60_000;
const WINDOWS: Readonly<Record<UnloadOption, number | undefined>> = {
  '5m': 5 * MINUTE_MS,
  '15m': 15 * MINUTE_MS,
  '30m': 30 * MINUTE_MS,
  '1h': 60 * MINUTE_MS,
  '4h': 240 * MINUTE_MS,
  keep: undefined,
};

/** How long a model that nobody uses stays loaded; undefined keeps it. */
export function unloadWindowMs(option: UnloadOption): number | undefined {
  return WINDOWS[option];
}
