/*
 * Binds the plugin channels of the IPC layer to one AgentPluginService, built once per
 * registration and shared by the handlers. Arguments count as unknown: a handler checks them first
 * and hands the service typed values, and what oneOf or between refuses throws before the service
 * is reached. What the service returns is the answer as it stands.
 */
import { MAX_PLUGIN_PAGE, PLUGIN_PLATFORMS, PLUGIN_VIEWS } from '../../../lib/types/tools/plugin.ts';
import { assertRecord, validateBoolean, validateBoundedString } from '../../../lib/validation.ts';
import type { Core } from '../../core/core.ts';
import type { MarketRegistry } from '../market-registry.ts';
import { webReader } from '../web-reader.ts';
import { AgentPluginService } from './agent-plugin-service.ts';

const MAX_OFFSET = 100_000;

export function registerPluginHandlers(
  { ipc, storage, vault }: Pick<Core, 'ipc' | 'storage' | 'vault'>,
  registry: MarketRegistry,
): void {
  const plugins = new AgentPluginService({ storage, registry, vault, read: webReader() });
  const pluginId = (id: unknown) => validateBoundedString(id, 'Plugin ID', 1, 300);

  ipc.handle('plugins:listMarketplaces', () => plugins.listMarketplaces());
  ipc.handle('plugins:addMarketplace', (_event, value) => {
    const request = assertRecord(value, 'Marketplace request');
    const platform = oneOf(PLUGIN_PLATFORMS, request['platform'], 'Plugin platform is invalid');
    return plugins.addMarketplace({
      platform,
      url: validateBoundedString(request['url'], 'Marketplace URL', 3, 2_000),
    });
  });
  ipc.handle('plugins:removeMarketplace', (_event, id) =>
    plugins.removeMarketplace(validateBoundedString(id, 'Marketplace ID', 1, 300)),
  );
  // The defaults stand in for undefined alone; a null offset reaches between and is refused. With
  // no arguments, this asks for the first 40 entries of the discover view.
  ipc.handle('plugins:list', (_event, query = '', offset = 0, limit = 40, view = 'discover') =>
    plugins.listEntries(
      validateBoundedString(query, 'Plugin search', 0, 200),
      between(offset, 0, MAX_OFFSET, 'Plugin result offset is invalid'),
      between(limit, 1, MAX_PLUGIN_PAGE, 'Plugin result limit is invalid'),
      oneOf(PLUGIN_VIEWS, view, 'Plugin marketplace view is invalid'),
    ),
  );
  ipc.handle('plugins:getIcon', (_event, id) => plugins.getIcon(pluginId(id)));
  ipc.handle('plugins:getDetail', (_event, id) => plugins.getDetail(pluginId(id)));
  ipc.handle('plugins:setBookmarked', (_event, id, bookmarked) =>
    plugins.setBookmarked(pluginId(id), validateBoolean(bookmarked, 'Bookmarked')),
  );
  ipc.handle('plugins:listInstalled', () => plugins.listInstalled());
  ipc.handle('plugins:install', (_event, id) => plugins.install(pluginId(id)));
  ipc.handle('plugins:update', (_event, id) => plugins.update(pluginId(id)));
  ipc.handle('plugins:uninstall', (_event, id) => plugins.uninstall(pluginId(id)));
}

/**
 * Answers with the list's own entry, so the result has type T without a cast. The comparison is
 * strict: a value in another letter case is refused.
 */
function oneOf<T>(allowed: readonly T[], value: unknown, refusal: string): T {
  const match = allowed.find((each) => each === value);
  if (match === undefined) throw new TypeError(refusal);
  return match;
}

/**
 * Both ends are allowed: an offset of 0 or 100000 passes, -1 or 100001 throws. Number.isInteger
 * also refuses NaN, Infinity and 1.5, and the string '40' fails the type test.
 */
function between(value: unknown, least: number, most: number, refusal: string): number {
  if (typeof value !== 'number' || !Number.isInteger(value) || value < least || value > most)
    throw new TypeError(refusal);
  return value;
}
