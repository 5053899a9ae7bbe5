/*
 * Supplies the extension as text, whether the app runs from its sources or from a finished build.
 */
import { readFile } from 'node:fs/promises';
import { lazy } from '../../../../lib/async/lazy.ts';
import { piExtensionPath } from '../../../drivers/pi/pi-runtime-files.ts';
import { bundleForVantles } from '../../service-bundle.ts';

/** The app's code inside Pi as one file. */
export const piExtensionBundle = lazy(async (): Promise<string> => {
  const path = piExtensionPath();
  // A .ts path is source and must be bundled first; another file is read as it stands.
  return path.endsWith('.ts') ? bundleForVantles(path) : readFile(path, 'utf8');
});
