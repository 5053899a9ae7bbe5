/*
 * Connects the page's display channels with the service, the record of requests and the input
 * permission. What the page sends arrives as unknown values, so the arguments are checked here
 * before they are passed on. A wrong shape throws a `TypeError`, mostly through the `require…`
 * helpers, which build new objects and so drop surplus fields.
 */
import {
  DISPLAY_SOURCE_KINDS,
  type DisplayDemand,
  type DisplaySessionRequest,
  isDisplayControlAction,
  isDisplayInputGesture,
  isDisplaySourceKind,
} from '../../lib/types/display.ts';
import { assertEnum, isRecord, requireString } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { DisplayService } from './display-service.ts';
import type { InputPermission } from './ios/input-permission.ts';
import { type DisplayRequests, keyOf } from './requests/display-requests.ts';

interface DisplayHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  service: DisplayService;
  requests: DisplayRequests;
  inputPermission: InputPermission;
}

export function registerDisplayIpc({ ipc, service, requests, inputPermission }: DisplayHandlerContext): void {
  ipc.handle('display:listSources', async (_event, kind) => {
    const listing = await service.listSources(assertEnum(kind, DISPLAY_SOURCE_KINDS, 'Display source kind'));
    // Noted only after the listing has come, and before the page gets it, so `requests` knows the
    // sources by the time the page can choose one.
    requests.noteListed(listing);
    return listing;
  });
  ipc.handle('display:start', (_event, request) => service.start(requireRequest(request)));
  ipc.handle('display:demand', (_event, sessionId, demand) =>
    service.setDemand(requireSessionId(sessionId), requireDemand(demand)),
  );
  ipc.handle('display:stop', (_event, sessionId) => service.stop(requireSessionId(sessionId)));
  ipc.handle('display:control', (_event, sessionId, action) => {
    // Only the form of the action is checked here. Whether this kind of target has such a button
    // is decided by the service, which knows the session.
    if (!isDisplayControlAction(action)) throw new TypeError('That is no button of a device');
    return service.control(requireSessionId(sessionId), action);
  });
  ipc.handle('display:input', (_event, sessionId, gesture) => {
    if (!isDisplayInputGesture(gesture)) throw new TypeError('That is no input for a device');
    return service.input(requireSessionId(sessionId), gesture);
  });
  ipc.handle('display:inputPermission', () => inputPermission.read());
  ipc.handle('display:requestInputPermission', () => inputPermission.request());
  ipc.handle('display:openInputSettings', () => inputPermission.openSettings());
  ipc.handle('display:notePanel', (_event, target) => {
    // Null is a valid message, meaning that no target is mirrored; it clears both the target and
    // the thread. Undefined is not, and fails at the next check.
    if (target === null) return requests.noteMirrored(null, null);
    if (!isRecord(target)) throw new TypeError('A mirrored target must be an object or null');
    const { kind, sourceId, threadId } = target;
    if (!isDisplaySourceKind(kind)) throw new TypeError('A mirrored target must have a known kind');
    if (!isName(sourceId)) throw new TypeError('A mirrored target must name its source');
    // The thread is optional: a missing or empty id becomes null and the target is still noted,
    // whereas a missing source is refused above.
    requests.noteMirrored(keyOf({ kind, sourceId }), isName(threadId) ? threadId : null);
  });
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';

const requireSessionId = (value: unknown): string => requireString(value, 'Display session id');

function requireRequest(value: unknown): DisplaySessionRequest {
  if (!isRecord(value)) throw new TypeError('A display session request must be an object');
  const { kind, tabId, sourceId, sessionId } = value;
  if (!isDisplaySourceKind(kind)) throw new TypeError('A display session request must have a known kind');
  if (!isName(tabId)) throw new TypeError('A display session request must name the tab it belongs to');
  if (!isName(sourceId)) throw new TypeError('A display session request must name a source');
  return { sessionId: requireSessionId(sessionId), tabId, kind, sourceId };
}

function requireDemand(value: unknown): DisplayDemand {
  if (!isRecord(value)) throw new TypeError('A display demand must be an object');
  const { maxDimension, streamMaxDimension, visible } = value;
  // Finite is all that is asked for here, so zero and negative sizes pass. The service quantizes
  // the number later.
  if (!isFinite(maxDimension)) throw new TypeError('A display demand must carry a finite maxDimension');
  if (typeof visible !== 'boolean') throw new TypeError('A display demand must carry a visible flag');
  // A stream size that is missing, not finite or not above zero falls back to the size for stills.
  // With `maxDimension` 640 and `streamMaxDimension` 0, both become 640.
  const isGiven = isFinite(streamMaxDimension) && streamMaxDimension > 0;
  return { maxDimension, streamMaxDimension: isGiven ? streamMaxDimension : maxDimension, visible };
}

/**
 * Replaces the global function of that name within this module. The global one converts its
 * argument first, so the string "5" would pass there; here it does not.
 */
const isFinite = (value: unknown): value is number => Number.isFinite(value);
