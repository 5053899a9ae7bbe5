import { errorText } from '../../../lib/error-text.ts';
import type { VantleConnectionStatus } from '../../../lib/types/vantle.ts';
import {
  isRecord,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
  validateStringList,
} from '../../../lib/validation.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { Logger } from '../../base/logger.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import type { VantlePreview } from '../client/previews/vantle-preview.ts';
import { listVantleFolders } from '../client/vantle-folders.ts';
import type { VantleService } from '../client/vantle-service.ts';
import type { VantleTransfers } from '../client/vantle-transfers.ts';
import {
  validateStartVantleSetup,
  validateVantleAgentRegistration,
  validateVantleAgentScriptRequest,
  validateVantleHarnessId,
} from '../registry/vantle-setup-validation.ts';
import type { VantleRegistry } from '../registry/vantle-registry.ts';
import { validateIdentityPath, validateSaveVantle } from '../registry/vantle-validation.ts';
import type { HostTrust, VantleSsh } from '../ssh/vantle-ssh.ts';
import { VantleAgentService } from './agent/vantle-agent-service.ts';
import { ConnectionTests } from './connection-tests.ts';
import { deviceTimezone, syncVantleTimezone } from './machine/clock.ts';
import { inspectVantleConnection, localVantleConnection, testDraftConnection } from './machine/connection.ts';
import type { VantleSetup } from './start-setup.ts';

const MAX_PATH = 4_096;

type HarnessChange = 'installHarness' | 'updateHarness' | 'uninstallHarness';

interface HandlerParts {
  ipc: TrustedIpcMain;
  vault: SecretsService;
  registry: VantleRegistry;
  trust: HostTrust;
  ssh: VantleSsh;
  service: VantleService;
  transfers: VantleTransfers;
  previews: VantlePreview;
  setup: VantleSetup;
}

const vantleId = (value: unknown): string => validateEntityId(value, 'Vantle ID');
const requestId = (value: unknown): string => validateEntityId(value, 'Request ID');

function remoteId(value: unknown): string {
  const id = vantleId(value);
  if (!isRemoteVantleId(id)) throw new Error('This is about other machines than the Local Vantle.');
  return id;
}

/** What pages ask of single machines. */
export function registerVantleHandlers(parts: HandlerParts): void {
  const { ipc, registry, service, setup, ssh, transfers, previews } = parts;
  const { harnesses, peeks } = setup;

  ipc.handle('vantle:probe', async (_event, id, refresh) => {
    try {
      const probed = remoteId(id);
      const probe = await service.probe(probed, { refresh: refresh === true });
      if (refresh === true) harnesses.invalidate(probed);
      await registry.recordConnectionHealth(probed, {
        state: 'connected',
        checkedAt: Date.now(),
        specs: probe.specs,
      });
      return probe;
    } catch (error) {
      return { vantleProbeError: errorText(error) || 'Could not probe this Vantle.' };
    }
  });
  ipc.handle('vantle:peek', (_event, id, refresh) => peeks.peek(remoteId(id), refresh === true));
  ipc.handle('vantle:peekAll', (_event, ids, refresh) =>
    peeks.peekAll(validateStringList(ids, 'The list of Vantles').map(remoteId), refresh === true),
  );
  ipc.handle('vantle:cached', (_event, id) => peeks.cached(remoteId(id)));
  ipc.handle('vantle:inspect', async (_event, id): Promise<VantleConnectionStatus> => {
    const inspected = vantleId(id);
    if (inspected === LOCAL_VANTLE_ID) return localVantleConnection();
    const status = await inspectVantleConnection(ssh, inspected);
    await registry.recordConnectionHealth(inspected, status);
    return status;
  });

  ipc.handle('vantle:reviewTransfer', (_event, settings) => {
    if (!isRecord(settings)) throw new TypeError('Transfer settings are required.');
    const { sourceRoot, targetRoot, sourceVantleId, targetVantleId } = settings;
    return transfers.review({
      sourceRoot: transferPath(sourceRoot),
      targetRoot: transferPath(targetRoot),
      sourceVantleId: vantleId(sourceVantleId),
      targetVantleId: vantleId(targetVantleId),
    });
  });
  ipc.handle('vantle:executeTransfer', (_event, id) => transfers.execute(validateEntityId(id, 'Review ID')));
  ipc.handle('vantle:listFolders', (_event, id, path) =>
    listVantleFolders(service, remoteId(id), validateBoundedString(path, 'Folder', 1, MAX_PATH)),
  );
  ipc.handle('vantle:openPort', (_event, id, port) =>
    previews.openPort(remoteId(id), validateBoundedInteger(port, 'Port', 1, 65_535)),
  );

  ipc.handle('vantle:harness:inventory', (_event, id, refresh) => {
    const asked = remoteId(id);
    const cached = harnesses.cachedInventory(asked);
    return refresh !== true && cached.length > 0 ? cached : harnesses.getInventory(asked, refresh === true);
  });
  const changeHarness = async (change: HarnessChange, id: unknown, harness: unknown) => {
    const changed = remoteId(id);
    try {
      return await harnesses[change](changed, validateVantleHarnessId(harness));
    } finally {
      peeks.outdate(changed);
    }
  };
  ipc.handle('vantle:harness:install', (_event, ...harness) => changeHarness('installHarness', ...harness));
  ipc.handle('vantle:harness:update', (_event, ...harness) => changeHarness('updateHarness', ...harness));
  ipc.handle('vantle:harness:uninstall', (_event, ...harness) => changeHarness('uninstallHarness', ...harness));

  serveSetups(parts);
  serveConnectionTests(parts);
}

function serveSetups({ ipc, vault, registry, ssh, setup }: HandlerParts): void {
  const { setups, gitIdentity } = setup;
  ipc.handle('vantle:setup:preflight', (_event, id) => setups.preflight(remoteId(id)));
  ipc.handle('vantle:setup:start', async (_event, id, request) => {
    const { id: known } = await registry.require(remoteId(id));
    return setups.startSetup(known, await validateStartVantleSetup(request, vault));
  });
  ipc.handle('vantle:setup:retry', (_event, id) => setups.retrySetup(remoteId(id)));
  ipc.handle('vantle:setup:cancel', (_event, id) => setups.cancelSetup(remoteId(id)));
  ipc.handle('vantle:setup:get', (_event, id) => setups.getOperationForVantle(remoteId(id)));
  ipc.handle('vantle:setup:progress', (_event, id, after) =>
    setups.progress(remoteId(id), typeof after === 'number' ? after : 0),
  );
  ipc.handle('vantle:verifyGitIdentity', async (_event, id) => {
    const verified = remoteId(id);
    return gitIdentity.verify(verified, (await setups.preflight(verified)).report);
  });
  ipc.handle('vantle:timezone:sync', async (_event, id) => {
    const synced = remoteId(id);
    const zone = deviceTimezone();
    if (zone === undefined) throw new Error('This computer does not report a time zone, so there is nothing to match.');
    const { report } = await setups.preflight(synced);
    Logger.info('Vantle timezone sync started', { vantleId: synced, zone });
    const outcome = await syncVantleTimezone(ssh, synced, zone, report);
    const { status, zone: reached } = outcome;
    Logger.info('Vantle timezone sync finished', { vantleId: synced, status, zone: reached });
    return outcome;
  });
}

function serveConnectionTests({ ipc, registry, trust }: HandlerParts): void {
  const agents = new VantleAgentService(registry, trust);
  const tests = new ConnectionTests();
  ipc.handle('vantle:testConnection', ({ sender }, request, value) =>
    tests.run(sender.id, requestId(request), async (signal) => {
      const settings = validateSaveVantle(value);
      const { connection } = settings;
      if (connection.authentication === 'identity')
        connection.identityFile = await validateIdentityPath(connection.identityFile);
      return testDraftConnection(registry, trust, settings, signal);
    }),
  );
  ipc.handle('vantle:cancelTest', ({ sender }, request) => tests.cancel(sender.id, requestId(request)));
  ipc.handle('vantle:agent:script', (_event, request) => agents.script(validateVantleAgentScriptRequest(request)));
  ipc.handle('vantle:agent:preview', (_event, code) =>
    agents.preview(validateBoundedString(code, 'Registration code', 1, 262_144)),
  );
  ipc.handle('vantle:agent:test', ({ sender }, request, registration) =>
    tests.run(sender.id, requestId(request), (signal) =>
      agents.test(validateVantleAgentRegistration(registration), signal),
    ),
  );
  ipc.handle('vantle:agent:register', (_event, registration) =>
    agents.register(validateVantleAgentRegistration(registration)),
  );
}

function transferPath(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_PATH || /[\0\r\n]/.test(value))
    throw new Error('Invalid transfer path.');
  return value;
}
