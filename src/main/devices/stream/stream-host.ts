import { isRecord } from '../../../lib/validation.ts';

/** To the process beside a device. */
export interface DisplayStreamStart {
  type: 'start';
  kind: 'android';
  serial: string;
  adb: string;
  serverPath: string;
  maxSize: number;
}

/** From it. */
export type StreamHostMessage =
  /** Where the page can connect, once. */
  | { type: 'port'; address: string }
  | { type: 'left'; remotePath: string; port: number }
  | { type: 'live' }
  | { type: 'ended'; detail: string | null; wasLive: boolean };

/** It ends by itself after this time, whatever its device does. */
export const STOP_LIMIT_MS = 1_400;

export function isStreamStart(value: unknown): value is DisplayStreamStart {
  return (
    isRecord(value) &&
    value.type === 'start' &&
    value.kind === 'android' &&
    [value.serial, value.adb, value.serverPath].every((each) => typeof each === 'string') &&
    typeof value.maxSize === 'number'
  );
}
