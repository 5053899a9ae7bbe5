/*
 * Registers the IPC handlers for heartbeats and checks what comes in before it reaches the
 * scheduler. Inputs are rebuilt from named fields and checked settings instead of being passed on
 * as they are, and a failed check throws before the scheduler is called. Creating takes a full
 * description and a patch just the fields to change, with the same field checks behind both.
 */
import type { HeartbeatInput, HeartbeatPatch } from '../../../lib/types/heartbeat.ts';
import { isRecord, type UnknownRecord, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { optional } from '../../ipc/validation/fields.ts';
import { validateModelRuntimeSettings, validateThinkingLevel } from '../../../lib/settings/checks.ts';

import type { HeartbeatSchedulerService } from './heartbeat-scheduler-service.ts';

/**
 * Hours need two digits, from 00 to 23: '08:00' passes, '8:00' and '24:00' do not. The scheduler
 * skips times of another form, so they are refused here.
 */
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;
const MAX_ACCOUNT_ID_LENGTH = 256;

export function serveHeartbeats(ipc: Pick<TrustedIpcMain, 'handle'>, heartbeats: HeartbeatSchedulerService): void {
  const heartbeatId = (id: unknown) => validateBoundedString(id, 'Heartbeat ID', 1, 200);
  ipc.handle('heartbeat:list', () => heartbeats.list());
  ipc.handle('heartbeat:create', (_event, input) => heartbeats.create(validateHeartbeatCreateInput(input)));
  ipc.handle('heartbeat:update', (_event, id, patch) =>
    heartbeats.update(heartbeatId(id), validateHeartbeatPatchInput(patch)),
  );
  // Takes the same way as a patch, so the scheduler's rule for switching on applies: it begins
  // with the next time and not with one that has passed.
  ipc.handle('heartbeat:toggle', (_event, id, enabled) =>
    heartbeats.update(heartbeatId(id), { enabled: validateEnabled(enabled) }),
  );
  ipc.handle('heartbeat:delete', (_event, id) => heartbeats.delete(heartbeatId(id)));
}

function validateHeartbeatCreateInput(value: unknown): HeartbeatInput {
  if (!isRecord(value)) throw new TypeError('Invalid heartbeat input');
  // On creation a missing or non-boolean flag means switched on, whereas a patch with a flag such
  // as 'yes' is refused.
  const { enabled } = value;
  return {
    name: NAME(value.name),
    harnessId: HARNESS(value.harnessId),
    providerId: PROVIDER(value.providerId),
    modelId: MODEL(value.modelId),
    ...shared(value),
    ...validateModelRuntimeSettings(value, 'Heartbeat'),
    times: validateHeartbeatTimes(value.times),
    enabled: typeof enabled === 'boolean' ? enabled : true,
  };
}

function validateHeartbeatPatchInput(value: unknown): HeartbeatPatch {
  if (!isRecord(value)) throw new TypeError('Invalid heartbeat patch');
  const { contextWindow, ...others } = value;
  // Null or an empty text asks to clear the window. The field is then withheld from the settings
  // check and set to null after it, which the scheduler's update takes as removal. A patch with
  // contextWindow '' thus comes out with contextWindow null, and one without the field leaves the
  // stored window as it is.
  const clearsWindow = contextWindow === null || contextWindow === '';
  return {
    ...optional(value, 'name', NAME),
    ...optional(value, 'harnessId', HARNESS),
    ...optional(value, 'providerId', PROVIDER),
    ...optional(value, 'modelId', MODEL),
    ...shared(value),
    ...validateModelRuntimeSettings(clearsWindow ? others : value, 'Heartbeat'),
    ...(clearsWindow && { contextWindow: null }),
    ...optional(value, 'times', validateHeartbeatTimes),
    ...optional(value, 'enabled', validateEnabled),
  };
}

const NAME = (value: unknown) => validateBoundedString(value, 'Heartbeat name', 1, 100);
const HARNESS = (value: unknown) => validateBoundedString(value, 'Heartbeat harness ID', 1, 100);
const PROVIDER = (value: unknown) => validateBoundedString(value, 'Heartbeat provider ID', 1, 100);
const MODEL = (value: unknown) => validateBoundedString(value, 'Heartbeat model ID', 1, 200);

/**
 * The fields that creation and patches treat alike. The account ID is bounded in length before its
 * form is checked.
 */
function shared(value: UnknownRecord): Pick<HeartbeatInput, 'accountId' | 'thinkingLevel'> {
  return {
    ...optional(value, 'accountId', (id) =>
      validateEntityId(
        validateBoundedString(id, 'Heartbeat account ID', 1, MAX_ACCOUNT_ID_LENGTH),
        'Heartbeat account ID',
      ),
    ),
    ...optional(value, 'thinkingLevel', (level) => validateThinkingLevel(level, 'Heartbeat thinking level')),
  };
}

/** In the order they came, each once. */
function validateHeartbeatTimes(value: unknown): string[] {
  if (!Array.isArray(value) || value.length === 0)
    throw new TypeError('Heartbeat must have at least one scheduled time');
  // One bad time refuses the whole list; the shorter length tells that something was filtered out.
  // A Set keeps the order of first insertion, so '20:00', '08:00', '20:00' becomes '20:00',
  // '08:00'.
  const times = value.filter((time): time is string => typeof time === 'string' && TIME.test(time));
  if (times.length < value.length) throw new TypeError('Heartbeat times must be 24h HH:mm strings');
  return [...new Set(times)];
}

function validateEnabled(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new TypeError('Heartbeat enabled flag must be a boolean');
  return value;
}
