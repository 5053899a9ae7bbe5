import { readFile } from 'node:fs/promises';
import { Logger } from '../../../base/logger.ts';
import { importPiAiProvidersRegistry } from './pi-ai-registry.ts';

export const PROVIDER_NAMES_FILE = 'pi-provider-names.json';

type Names = Readonly<Record<string, string | undefined>>;
let known: Promise<Names> | undefined;

/**
 * The names of the providers that Pi knows, by id. Its registry has them and is large, so the build writes them down. Without
 * them, ids have to do.
 */
export function piProviderNames(): Promise<Names> {
  known ??= (import.meta.url.endsWith('.ts') ? namesInRegistry() : shippedNames()).catch((error: unknown) => {
    Logger.error('The names of Pi providers could not be read:', error);
    return {};
  });
  return known;
}

export async function namesInRegistry(): Promise<Names> {
  const registry = await importPiAiProvidersRegistry('The list of provider names');
  return Object.fromEntries(registry.builtinProviders().map(({ id, name }) => [id, name || id]));
}

const shippedNames = async (): Promise<Names> =>
  JSON.parse(await readFile(new URL(PROVIDER_NAMES_FILE, import.meta.url), 'utf8'));
