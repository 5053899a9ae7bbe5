import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseJsonc } from '../../../../lib/formats/jsonc.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { fieldsOf } from '../wire.ts';

const CONFIG_FILES = ['config.json', 'opencode.json', 'opencode.jsonc'];

export interface Connections {
  /** The providers with a credential or an entry in the user's configuration: id to name. */
  names: Map<string, string>;
  /** Changes with them and their models, and holds no key. */
  fingerprint: string;
}

const configFolder = ({ HOME = homedir(), XDG_CONFIG_HOME }: Readonly<Record<string, string>>): string =>
  join(XDG_CONFIG_HOME || join(HOME, '.config'), 'opencode');

/** Changes with the user's configuration and with the variables that OpenCode is started with. */
export async function stampOfConfiguration(environment: Readonly<Record<string, string>>): Promise<string> {
  const folder = configFolder(environment);
  const stamps = CONFIG_FILES.map(async (name) => {
    const file = await stat(join(folder, name)).catch(() => undefined);
    return file && [file.ino, file.size, file.mtimeMs];
  });
  const facts = JSON.stringify([await Promise.all(stamps), environment]);
  return createHash('sha256').update(facts).digest('hex');
}

/** Read from OpenCode's files, without running it. Undefined when one of them is there and can't be read. */
export async function readConnections(environment: Readonly<Record<string, string>>): Promise<Connections | undefined> {
  const home = environment['HOME'] ?? homedir();
  const folder = configFolder(environment);
  const authPaths = [join(environment['XDG_DATA_HOME'] || join(home, '.local/share'), 'opencode/auth.json')];
  try {
    const stores = await Promise.all(authPaths.map(readDocument));
    const configs = await Promise.all(CONFIG_FILES.map((name) => readDocument(join(folder, name))));
    const names = new Map(Object.keys(fieldsOf(stores.find((store) => store !== undefined))).map((id) => [id, id]));
    const providers = configs.flatMap((config) =>
      Object.entries({ ...fieldsOf(config, 'provider'), ...fieldsOf(config, 'providers') }),
    );
    for (const [id, provider] of providers) names.set(id, textOf(fieldsOf(provider), 'name') ?? id);
    const models = providers.map(([id, provider]) => `${id}=${Object.keys(fieldsOf(provider, 'models')).join()}`);
    return { names, fingerprint: JSON.stringify([[...names.keys()].sort(), models.sort().join('|')]) };
  } catch {
    return undefined;
  }
}

/** Undefined when there is no such file. */
async function readDocument(path: string): Promise<unknown> {
  const text = await readFile(path, 'utf8').catch((error: unknown) => {
    if (isRecord(error) && error['code'] === 'ENOENT') return undefined;
    throw error;
  });
  if (text === undefined) return undefined;
  const parsed = parseJsonc(text);
  if (!parsed) throw new Error(`${path} is no JSON`);
  return parsed.value ?? {};
}
