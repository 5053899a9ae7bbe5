import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseJsonc } from '../../../lib/formats/jsonc.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

export const AGENT_DIR_VARIABLE = 'PI_CODING_AGENT_DIR';

/** Of a managed account, else the one where the user's own Pi keeps its files. */
export function piAgentDirectory(accountEnvironment: Readonly<Record<string, string>>): string {
  const named = accountEnvironment[AGENT_DIR_VARIABLE]?.trim() || process.env[AGENT_DIR_VARIABLE]?.trim();
  return named || join(homedir(), '.pi/agent');
}

/** Empty for a file that is not there; fails for one that cannot be read. It may hold keys. */
export async function readAgentFile(agentDirectory: string, name: string): Promise<UnknownRecord> {
  const text = await readFile(join(agentDirectory, name), 'utf8').catch((error: unknown) => {
    if (isRecord(error) && error['code'] === 'ENOENT') return '{}';
    throw error;
  });
  const value = parseJsonc(text.trim() || '{}')?.value;
  if (!isRecord(value)) throw new Error(`Pi's ${name} is not a JSON object`);
  return value;
}

const VARIABLE_ALONE = /^\$(?:[A-Z][A-Z\d_]*|\{\w+\})$/;

/** A key as Pi's files hold it. Pi runs what begins with "!", and takes what follows a "$" for the name of a variable. */
export function keyForPiFile(key: string): string {
  return VARIABLE_ALONE.test(key) ? key : key.replaceAll('$', '$$$$').replace(/^!/, '$!');
}

/** The key that Pi finds by such a text; undefined where only a command knows it. */
export function keyFromPiFile(text: string): string | undefined {
  if (text.startsWith('!')) return undefined;
  const key = text.replace(
    /\$(?:([$!])|\{([a-z_]\w*)\}|([a-z_]\w*))/gi,
    (_, sign?: string, braced?: string, plain?: string) => sign ?? process.env[braced ?? plain ?? ''] ?? '',
  );
  return key || undefined;
}
