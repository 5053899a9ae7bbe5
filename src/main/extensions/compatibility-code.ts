import { pageBundle } from '../base/page-bundles.ts';
import type { CompatibilityCode } from './copy/compatibility.ts';

const preamble = pageBundle('extension-preamble');
const bridge = pageBundle('extension-bridge');

/** As this version of the app brings it. */
export const compatibilityCode = async (): Promise<CompatibilityCode> => ({
  preamble: await preamble(),
  bridge: await bridge(),
});
