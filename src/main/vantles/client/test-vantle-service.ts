import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { serviceBundle } from '../service-bundle.ts';
import { TestVantles } from '../ssh/test-vantle.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { VantleService } from './vantle-service.ts';

export const VANTLE = 'far';

interface TestVantleService {
  machine: SecondMachine;
  ssh: VantleSsh;
  storage: StorageEngine;
  service: VantleService;
  stop(): Promise<void>;
}

/** A second machine, and the app's way to it. */
export async function startTestVantleService(): Promise<TestVantleService> {
  const machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  const vantles = new TestVantles(machine);
  vantles.add(VANTLE);
  const ssh = new VantleSsh(vantles, { trust: { verifyVantleHost: async () => undefined } });
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'client-')) });
  const service = new VantleService({
    ssh,
    storage,
    bundle: serviceBundle,
    appVersion: '0.0.0',
    releaseIdleRuns: async () => false,
    lendGitIdentity: async () => undefined,
  });
  const stop = async (): Promise<void> => {
    await service.disposeAll();
    await ssh.closeShared(VANTLE);
    await machine.stop();
  };
  return { machine, ssh, storage, service, stop };
}
