import type { BrowserExtensionView, ExtensionUpdatePatch } from '../../../lib/types/extension.ts';
import { DARK_READER_EXTENSION_ID } from '../activity/dark-reader-tabs.ts';
import type { BrowserExtensionService } from '../extension-service.ts';

/** As many as the toolbar has room for. */
export const MAX_PINNED_EXTENSIONS = 5;

/** What the user chooses about an installed extension. */
export class ExtensionSettings {
  readonly #extensions: BrowserExtensionService;

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  async update(extensionId: string, patch: ExtensionUpdatePatch): Promise<BrowserExtensionView> {
    const { registry, runtime, installation, darkReader } = this.#extensions;
    const record = this.#extensions.installed(extensionId);
    if (installation.busyIds.has(extensionId)) throw new Error('That extension is being updated');
    if (patch.pinned === true && !record.pinned) {
      if (!record.hasButton) throw new Error('That extension declares no popup to open from a pin');
      if (registry.list().filter(({ pinned }) => pinned).length >= MAX_PINNED_EXTENSIONS)
        throw new Error(`Only ${MAX_PINNED_EXTENSIONS} extensions can be pinned at once`);
    }
    const changesSites = patch.blockedHosts !== undefined || patch.allowedHosts !== undefined;
    const reloads = changesSites || patch.enabled !== undefined || patch.boxes !== undefined;
    const isDarkReader = extensionId === DARK_READER_EXTENSION_ID && reloads;
    if (isDarkReader) await darkReader.power(false);
    const patched = await registry.patch(extensionId, patch);
    if (!patched) throw new Error('That extension is not installed');
    // At once: to load it takes a moment, in which the user may change more.
    this.#extensions.publish();
    // Its manifest carries the sites, and is read only when it is loaded.
    if (changesSites) await runtime?.unloadEverywhere(extensionId);
    if (reloads) await runtime?.reconcileLiveJars();
    if (isDarkReader && patched.enabled) await darkReader.power(true);
    this.#extensions.publish();
    return this.#extensions.toView(registry.get(extensionId) ?? patched);
  }
}
