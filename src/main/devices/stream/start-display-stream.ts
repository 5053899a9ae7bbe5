/*
 * Forks a worker process for each display stream and follows it from the start message to its
 * exit. The worker's messages pass its address on to the window, record what it left on the device
 * and report when it is live or has ended. `isSettled` is shared by these handlers and `stop`: it
 * lets `onEnded` run at most once, and not at all after a stop.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { DISPLAY_STREAM_CHANNEL, type StreamAnnouncement } from '../../../lib/windows/display-stream.ts';
import type { AppWindow, UtilityProcesses } from '../../../shell/index.ts';
import type { Log } from '../../base/logger.ts';
import { entryUrl } from '../../entry-url.ts';
import { type DeviceTraces, removeTraces } from './device-traces.ts';
import type { DisplayStreamStart, StreamHostMessage } from './stream-host.ts';
import { fileURLToPath } from 'node:url';

const MAX_ERROR_LENGTH = 1_000;
/**
 * A little more than STOP_LIMIT_MS: the worker gives up clearing after 1400 ms, which leaves it
 * 100 ms to exit with its own code before it is killed.
 */
const KILL_MS = 1_500;

interface DisplayStreamOptions {
  window: AppWindow;
  sessionId: string;
  adb: string;
  serial: string;
  serverPath: string;
  /** The longest side of the video, in pixels. */
  maxSize: number;
  onLive(): void;
  /** Not called for a stream that was told to stop. */
  onEnded(detail: string | undefined, wasLive: boolean): void;
}

export interface DisplayStream {
  /** Settles when its process has ended. */
  stop(): Promise<void>;
}

export type StartDisplayStream = (options: DisplayStreamOptions) => DisplayStream;

/** Starts the process that brings a device's video to the page. */
export function streamStarter(processes: UtilityProcesses, log: Log): StartDisplayStream {
  return ({ window, sessionId, adb, serial, serverPath, maxSize, onLive, onEnded }) => {
    let errors = '';
    let isSettled = false;
    let wasLive = false;
    // Nothing to remove until the worker reports with a `left` message; an empty path and port 0
    // make `removeTraces` skip both steps.
    let traces: DeviceTraces = { adb, serial, remotePath: '', port: 0 };
    const ended = Promise.withResolvers<void>();
    const host = processes.fork(fileURLToPath(entryUrl('devices/stream/device-stream-worker.ts')), [], {
      serviceName: 'Reroruv device stream',
      onErrorText(text) {
        // The end of the output is kept, since it serves as the detail when the process fails
        // without an `ended` message.
        errors = (errors + text).slice(-MAX_ERROR_LENGTH);
        log.dev(`Display stream process: ${text.trim().slice(-200)}`);
      },
    });
    const settle = (detail?: string | null): void => {
      if (isSettled) return;
      isSettled = true;
      onEnded(detail ?? undefined, wasLive);
    };
    host.onMessage((value) => {
      const message = value as StreamHostMessage;
      if (message.type === 'port') {
        const announcement: StreamAnnouncement = { sessionId };
        window.contents.send(DISPLAY_STREAM_CHANNEL, announcement, message.address);
      }
      if (message.type === 'left') traces = { ...traces, ...message };
      if (message.type === 'live' && !isSettled) {
        wasLive = true;
        onLive();
      }
      if (message.type === 'ended') settle(message.detail);
    });
    // After a code other than 0 the traces are removed here, and `ended` resolves only when that
    // is done. The call to `settle` covers a process that exits without having said `ended`;
    // otherwise it does nothing.
    host.onExit((code) => {
      // One that ends in order has removed them itself.
      ended.resolve(code === 0 ? undefined : removeTraces(traces));
      const detail = code === 0 ? undefined : errors.trim() || `The stream process exited with code ${code}`;
      if (!isSettled) log.dev(`Display stream process exited: ${detail ?? 'clean exit'}`);
      settle(detail);
    });
    const start: DisplayStreamStart = { type: 'start', kind: 'android', serial, adb, serverPath, maxSize };
    host.postMessage(start);
    log.dev(`Display stream started for ${serial} at ${maxSize}px`);
    return {
      async stop() {
        // Set before the message goes out, so that the `ended` or the exit it brings about is not
        // reported to `onEnded`.
        isSettled = true;
        host.postMessage({ type: 'stop' });
        const timer = new AbortController();
        // Waits for the exit, and any removal after it, but no longer than KILL_MS. Aborting the
        // timer rejects `pause`, which goes unnoticed because the race already handles that
        // promise.
        await Promise.race([ended.promise, pause(KILL_MS, undefined, { signal: timer.signal, ref: false })]);
        timer.abort();
        host.kill();
      },
    };
  };
}
