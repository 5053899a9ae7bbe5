/*
 * Passes download events on to the loaded extensions of the same jar that have declared the
 * downloads permission. The last item of each download is remembered, so that a change can be told
 * as a pair of old and new values. Who listens is worked out anew for each event, so later loads
 * and changes of the registry count without another call.
 */
import { partitionOf } from '../../../lib/browser/partitions.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { ExtensionDownloadEvent, ExtensionDownloadItem } from '../../browser/downloads/extension-downloads.ts';
import type { BrowserExtensionService, ExtensionBridge } from '../extension-service.ts';

/** Tells the extensions of a jar about its downloads, if they have declared that they want to know. */
export function followDownloads(extensions: BrowserExtensionService): void {
  const { downloads } = extensions.environment.browser;
  // By download id, and filled even when nobody listens, so an extension that joins later still
  // gets previous values.
  const known = new Map<number, ExtensionDownloadItem>();
  const watchers = (jar: BrowserJar): ExtensionBridge[] =>
    [...(extensions.loaded.get(partitionOf(jar))?.bridges ?? [])]
      .filter(([id]) => extensions.registry.get(id)?.declaredPermissions.includes('downloads'))
      .map(([, bridge]) => bridge);

  downloads.downloadWatcher = (jar) => watchers(jar).length > 0;
  downloads.extensionObserver = (event) => {
    // Must come before the map is updated, or the previous and the current item would be the same.
    const args = argumentsOf(event, known.get(event.id));
    if (event.name === 'onErased') known.delete(event.id);
    else known.set(event.id, event.item);
    if (!args) return;
    for (const bridge of watchers(event)) void bridge.push({ kind: 'downloads', name: event.name, args });
  };
}

/** As the extensions' interface has them: a change names what has changed, with both values. */
function argumentsOf(
  { name, id, item }: ExtensionDownloadEvent,
  before: ExtensionDownloadItem | undefined,
): unknown[] | undefined {
  if (name === 'onErased') return [id];
  if (name !== 'onChanged') return [item];
  // A value that goes from 1 to 2 becomes { previous: 1, current: 2 } under its key; equal values
  // are left out. With no earlier item, previous is undefined.
  const changes = Object.entries(item)
    .map(([key, current]) => [key, { previous: before?.[key as keyof ExtensionDownloadItem], current }] as const)
    .filter(([, { previous, current }]) => previous !== current);
  return changes.length > 0 ? [{ id, ...Object.fromEntries(changes) }] : undefined;
}
