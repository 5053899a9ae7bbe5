import { parentPort } from 'node:worker_threads';
import { followProxySettings } from '../base/proxy-settings.ts';
import { IdeRequests } from './ide-requests.ts';
import type { IdeWorkerRequest } from './ide-service.ts';

/** Runs the language servers, so that nothing they send holds up the main thread. */
const port = parentPort;
if (port) {
  followProxySettings();
  const requests = new IdeRequests((message) => port.postMessage(message));
  port.on('message', (message: IdeWorkerRequest) => void requests.take(message));
}
