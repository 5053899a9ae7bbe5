import { createReadStream } from 'node:fs';
import { access } from 'node:fs/promises';
import { findPackageJSON } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readString } from '../../../../lib/formats/payload.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';

export interface PiLoginFlow {
  login?(
    interaction: { signal: AbortSignal; prompt(raw: UnknownRecord): Promise<string>; notify(raw: UnknownRecord): void },
    options: { getDeviceId(): string },
  ): Promise<UnknownRecord>;
}

interface PiKeyFlow extends PiLoginFlow {
  /** Undefined where the credential lacks something. */
  resolve(given: {
    ctx: { env(name: string): Promise<string | undefined>; fileExists(path: string): Promise<boolean> };
    credential: UnknownRecord;
    signal: AbortSignal;
  }): Promise<unknown>;
}

/** Pi's own list of the providers it knows, with their sign-ins. */
export interface PiAiRegistry {
  getBuiltinProviders(): string[];
  getBuiltinModels(providerId: string): unknown[];
  builtinProviders(): { id: string; name?: string; auth?: { oauth?: PiLoginFlow; apiKey?: PiKeyFlow } }[];
}

/** Each customer of some providers has an address of their own, which Pi's sign-in doesn't ask for. */
export const lacksAddress = (registry: PiAiRegistry, providerId: string): boolean =>
  registry.getBuiltinModels(providerId).some((model) => readString(model, 'baseUrl') === '');

/** Others want the id of an account, too. */
export async function needsOnlyKey(registry: PiAiRegistry, providerId: string): Promise<boolean> {
  const flow = registry.builtinProviders().find(({ id }) => id === providerId)?.auth?.apiKey;
  if (!flow || lacksAddress(registry, providerId)) return false;
  const ctx = { env: async (name: string) => process.env[name], fileExists: async () => false };
  const { signal } = new AbortController();
  return (await flow.resolve({ ctx, credential: { type: 'api_key', key: 'key' }, signal })) !== undefined;
}

/** `scope` says what it is needed for. */
export async function importPiAiProvidersRegistry(scope: string): Promise<PiAiRegistry> {
  const path = await locateRegistry().catch(() => undefined);
  if (!path) throw new Error(`${scope} is unavailable: the Pi provider registry could not be located.`);
  try {
    return await import(pathToFileURL(path).href);
  } catch (error) {
    Logger.error(`[pi-ai] Failed to load the Pi provider registry from ${path}:`, error);
    throw error;
  }
}

/** When the Pi that the app ships was published, which its lists are as old as. */
export async function piPublishedAt(): Promise<number | undefined> {
  const agent = findPackageJSON('@earendil-works/pi-coding-agent', import.meta.url);
  if (!agent) return undefined;
  await using changes = createReadStream(join(dirname(agent), 'CHANGELOG.md'), { encoding: 'utf8', end: 4_095 });
  const [, day] = /^## \[.+\] - (\d{4}-\d\d-\d\d)$/m.exec((await changes.toArray()).join('')) ?? [];
  return day === undefined ? undefined : Date.parse(day);
}

/** The library comes with the Pi that the app ships, so it is looked for from there. */
async function locateRegistry(): Promise<string | undefined> {
  const agent = findPackageJSON('@earendil-works/pi-coding-agent', import.meta.url);
  const library = agent && findPackageJSON('@earendil-works/pi-ai', agent);
  const path = library && join(dirname(library), 'dist/providers/all.js');
  if (path) await access(path);
  return path;
}
