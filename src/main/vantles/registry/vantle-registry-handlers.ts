import { isDeepStrictEqual } from 'node:util';
import { AGENTS } from '../../../lib/agents.ts';
import { validateEntityId, validateStringList } from '../../../lib/validation.ts';
import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import { legacyHarnessAccountId } from '../../../lib/workspace/thread-account.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { VantleAccounts } from '../client/vantle-accounts.ts';
import type { VantleService } from '../client/vantle-service.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import type { VantleRegistry } from './vantle-registry.ts';
import { validateIdentityPath, validateSaveVantle } from './vantle-validation.ts';

const SECRETS = ['privateKey', 'passphrase', 'publicKey', 'password'] as const;

const vantleId = (value: unknown): string => validateEntityId(value, 'Vantle ID');

/** The pages' list of machines. */
export function registerVantleRegistryHandlers(
  ipc: TrustedIpcMain,
  registry: VantleRegistry,
  ssh: Pick<VantleSsh, 'applySettings' | 'closeShared'>,
  service: Pick<VantleService, 'disposeChannel' | 'warm'> & { forgetSetup(vantleId: string): Promise<void> },
  accounts: Pick<VantleAccounts, 'copied' | 'forget'> & { list(): Promise<HarnessAccount[]> },
): void {
  ipc.handle('vantle:save', async (_event, value) => {
    const settings = validateSaveVantle(value);
    const { connection } = settings;
    if (connection.authentication === 'identity')
      connection.identityFile = await validateIdentityPath(connection.identityFile);
    const previous = settings.id === undefined ? undefined : await registry.require(settings.id);
    const saved = await registry.save(settings);
    const hasNewSecret = SECRETS.some((field) => settings[field] !== undefined);
    // A shared connection would go on with the login that the user has just replaced.
    if (previous && (hasNewSecret || !isDeepStrictEqual(previous.connection, saved.connection))) {
      service.disposeChannel(saved.id);
      await ssh.applySettings(saved.id);
    }
    return saved;
  });
  ipc.handle('vantle:setDefault', async (_event, id) => {
    const state = await registry.setDefault(vantleId(id));
    // The next thread will want it. Whatever stands in the way is told when it does.
    if (state.defaultVantleId !== LOCAL_VANTLE_ID) service.warm(state.defaultVantleId).catch(() => undefined);
    return state;
  });
  ipc.handle('vantle:reorder', (_event, ids) => registry.reorder(validateStringList(ids, 'The order of Vantles')));
  ipc.handle('vantle:copiedAccounts', async (_event, id) => {
    const { accounts: copied, hasGitKey } = await accounts.copied(vantleId(id));
    const known = new Map([
      // These are on record only once somebody has looked at them.
      ...AGENTS.map((agent) => [legacyHarnessAccountId(agent.id), agent.id] as const),
      ...(await accounts.list()).map((account) => [account.id, account.harnessId] as const),
    ]);
    return { harnessIds: [...new Set(copied.map((each) => known.get(each) ?? null))], hasGitKey };
  });
  ipc.handle('vantle:remove', async (_event, id, deleteAccounts) => {
    const removed = vantleId(id);
    // Afterwards nobody could reach them.
    if (deleteAccounts === true) await accounts.forget(removed);
    service.disposeChannel(removed);
    // It may be gone already, which the registry allows.
    await ssh.closeShared(removed).catch(() => undefined);
    await service.forgetSetup(removed);
    return registry.remove(removed);
  });
}
