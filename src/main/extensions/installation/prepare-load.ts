/*
 * Runs a fixed chain of repairs over an extension's folder right before it is loaded. The steps
 * run one after another, each with its failure caught and logged, and share the folder on disk and
 * the record that was passed in. One of them compares the manifest's pages and button with that
 * record and writes back what differs.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { BrowserExtensionRecord } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { compatibilityCode } from '../compatibility-code.ts';
import { ensureInjectionCurrent } from '../copy/compatibility.ts';
import {
  extensionPageFileExists,
  hasButton,
  optionsPathOf,
  popupPathOf,
  readManifestObject,
  stripInstalledManifestPermissions,
} from '../copy/manifest.ts';
import { applySiteRulesToManifest } from '../copy/site-rules.ts';
import { extensionSourceDirectory } from '../copy/store-layout.ts';
import type { BrowserExtensionService } from '../extension-service.ts';
import { restoreInterruptedSource } from './source-swap.ts';

const POPUP_MISSING = 'Its popup page is missing from the installed copy, so it has no popup to open.';

/**
 * Makes an installed copy ready to be loaded, and answers its folder. A step that fails is left out: the engine tells
 * what it cannot load. Only the user's rules for sites have to be in force: without them, it would run where it must not.
 */
export async function prepareCopyForLoad(
  extensions: BrowserExtensionService,
  record: BrowserExtensionRecord,
): Promise<string> {
  const { configRoot } = extensions.environment;
  const folder = extensionSourceDirectory(configRoot, record.id);
  // The steps run in the order written here. The interrupted update comes first because it may
  // move the whole folder back into place, and later steps read the manifest inside it.
  const steps: Record<string, () => Promise<unknown>> = {
    'interrupted update': () => restoreInterruptedSource(configRoot, record.id),
    'compatibility code': async () =>
      record.injected !== 'none' &&
      ensureInjectionCurrent(folder, await readManifestObject(folder), await compatibilityCode()),
    capabilities: () => extensions.refreshCapabilityReport(record),
    pages: () => refreshPages(extensions, folder, record),
    'site rules': () => applySiteRulesToManifest(folder, record),
    permissions: () => stripInstalledManifestPermissions(folder),
  };
  for (const [step, run] of Object.entries(steps)) {
    try {
      await run();
    } catch (error) {
      Logger.dev(`Browser extension could not be prepared (${step}):`, record.id, error);
      // With no host in either list, a failure here is only logged. With one host in either, the
      // error leaves the loop, so the permissions step is not reached and no folder is answered.
      if (step === 'site rules' && record.blockedHosts.length + record.allowedHosts.length > 0)
        throw new Error(`its rules for sites could not be applied: ${errorText(error)}`, { cause: error });
    }
  }
  return folder;
}

/** A copy may have lost its pop-up, or have got it back. */
async function refreshPages(
  extensions: BrowserExtensionService,
  folder: string,
  { id, ...known }: BrowserExtensionRecord,
): Promise<void> {
  const { registry } = extensions;
  const manifest = await readManifestObject(folder);
  const declared = popupPathOf(manifest);
  const popup = declared !== null && (await extensionPageFileExists(folder, declared)) ? declared : null;
  // An options path already on record wins over the one in the manifest.
  const options = known.optionsPath ?? optionsPathOf(manifest);
  // Without a declared pop-up both sides are null, so the manifest alone decides. With one
  // declared but gone from disk, null differs from the path and the button is dropped.
  const button = hasButton(manifest) && popup === declared;
  if (popup === known.popupPath && options === known.optionsPath && button === known.hasButton) return;
  await registry.patch(id, { popupPath: popup, optionsPath: options, hasButton: button });
  // Warns when a recorded pop-up is lost, not when there was none before.
  if (popup === null && known.popupPath !== null) await registry.warn(id, POPUP_MISSING);
  extensions.publish();
}
