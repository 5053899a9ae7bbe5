import type { BrowserExtensionRecord } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { compatibilityCode } from '../compatibility-code.ts';
import { ensureInjectionCurrent } from '../copy/compatibility.ts';
import { readManifestObject } from '../copy/manifest.ts';

/** Right before a copy is loaded, while none of it runs. A failure leaves it as it is. */
export async function refreshInstalledPreamble(
  folder: string,
  { id, injected }: Pick<BrowserExtensionRecord, 'id' | 'injected'>,
): Promise<void> {
  if (injected === 'none') return;
  try {
    await ensureInjectionCurrent(folder, await readManifestObject(folder), await compatibilityCode());
  } catch (error) {
    Logger.dev('Browser extension preamble could not be refreshed:', id, error);
  }
}
