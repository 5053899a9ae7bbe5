import { createConnection } from 'node:net';
import { Logger } from '../base/logger.ts';

/** Set by a program that starts the app and shows a picture until the app's own window is there. */
const NATIVE_SPLASH_ENDPOINT_ENV = 'RERORUV_NATIVE_SPLASH_ENDPOINT';
const HANDOFF_TIMEOUT_MS = 1_000;

/** Tells that program that its picture can go. Does nothing without one, and nothing the second time. */
export function signalNativeSplashReady(environment: NodeJS.ProcessEnv = process.env): void {
  const endpoint = environment[NATIVE_SPLASH_ENDPOINT_ENV];
  // No program that the app starts may take it for its own.
  delete environment[NATIVE_SPLASH_ENDPOINT_ENV];
  if (!endpoint) return;
  const connection = createConnection(endpoint, () => connection.end('ready'));
  const timer = setTimeout(() => connection.destroy(), HANDOFF_TIMEOUT_MS).unref();
  connection.unref();
  connection.on('error', (error) => Logger.error('Native splash handoff failed', error));
  connection.on('close', () => clearTimeout(timer));
}
