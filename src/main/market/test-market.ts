/*
 * Builds a disposable setting for market tests: storage, a real utility registry and a web reader
 * pointed at a local market server, all over folders from one `repositories()` call. Disposing
 * stops the server before the folders it was started on.
 */
import { repositories, TestRepository } from '../../../test/support/git-repository.ts';
import { MarketServer } from '../../../test/support/market-server.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';
import type { MarketRegistry } from './market-registry.ts';
import { webReader } from './web-reader.ts';

/** A home, a project and a registry, with a market of their own. */
export async function testMarket() {
  const folders = repositories();
  const server = await MarketServer.start(folders.at('github'));
  const storage = new StorageEngine({ root: folders.at('config') });
  const service = new UtilityRegistryService(storage);
  // `Object.assign` adds `remove` to the service instance itself, so registry and service are one
  // object and `remove` is its `delete`.
  const registry = Object.assign(service, { remove: (id: string) => service.delete(id) }) satisfies MarketRegistry;
  return {
    server,
    storage,
    registry,
    read: webReader(server.environment),
    home: new TestRepository(folders.at('home')),
    project: folders.repo,
    installed: async () => (await registry.list()).filter(({ appOwned }) => !appOwned),
    [Symbol.dispose]() {
      server[Symbol.dispose]();
      folders[Symbol.dispose]();
    },
  };
}
