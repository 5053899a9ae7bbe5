import { homedir } from 'node:os';
import { join } from 'node:path';
import { editJsonc, parseJsonc } from '../../../../lib/formats/jsonc.ts';
import { readList, readString } from '../../../../lib/formats/payload.ts';
import { readHarnessHomeFile, writeHarnessHomeFile } from '../../harness-runtime.ts';
import type { AccountEnvironment } from '../../sign-in.ts';
import { isIsolatedAccount } from './credential-stores.ts';
import { isOpenCodeV2Installed, resolvedOpenCodeCommand } from '../installations.ts';
import { changeJsonc, tryReadJsoncObject } from '../../../storage/jsonc-file.ts';

// The providers that OpenCode offers no models of, for all of its accounts.

const CONFIG_FILE = '.config/opencode/opencode.json';
const POLICIES = ['experimental', 'policies'];

export function disabledProviderIds(config: unknown): string[] {
  return [...new Set(readList(config, 'disabled_providers').filter((id) => typeof id === 'string'))];
}

export async function readHiddenProviders(): Promise<string[]> {
  const inLinux = await readHarnessHomeFile(resolvedOpenCodeCommand(), CONFIG_FILE);
  if (inLinux !== undefined) return hiddenIn(parseJsonc(inLinux ?? '')?.value);
  return hiddenIn(await tryReadJsoncObject(join(homedir(), CONFIG_FILE)));
}

/** An account that the app keeps does not read the user's file, in which they stand. */
export async function withoutHidden<Provider extends { id: string }>(
  providers: Provider[],
  environment: AccountEnvironment,
): Promise<Provider[]> {
  if (!isIsolatedAccount(environment)) return providers;
  const hidden = await readHiddenProviders();
  return providers.filter(({ id }) => !hidden.includes(id));
}

export async function setProviderHidden(providerId: string, hidden: boolean): Promise<string[]> {
  const command = resolvedOpenCodeCommand();
  const change = (text: string, config: unknown) => withProviderHidden(text, config, providerId, hidden);
  const inLinux = await readHarnessHomeFile(command, CONFIG_FILE);
  if (inLinux === undefined) await changeJsonc(join(homedir(), CONFIG_FILE), change);
  else {
    // From outside, a file that is missing there looks like one that could not be read.
    const parsed = inLinux !== null && parseJsonc(inLinux);
    if (!parsed) throw new Error("OpenCode's configuration in WSL could not be read.");
    await writeHarnessHomeFile(command, CONFIG_FILE, change(inLinux, parsed.value));
  }
  return readHiddenProviders();
}

function hiddenIn(config: unknown): string[] {
  const denied = isOpenCodeV2Installed() ? readList(config, ...POLICIES).flatMap((one) => deniedBy(one) ?? []) : [];
  // The second generation heeds the list of the first, too.
  return [...new Set([...disabledProviderIds(config), ...denied])];
}

function deniedBy(statement: unknown): string | undefined {
  const denies = readString(statement, 'action') === 'provider.use' && readString(statement, 'effect') === 'deny';
  return (denies && readString(statement, 'resource')?.trim()) || undefined;
}

/** The last statement that matches holds, so the new one goes to the end and the user's own keep their order. */
function withProviderHidden(text: string, config: unknown, providerId: string, hidden: boolean): string {
  const listed = disabledProviderIds(config);
  const others = listed.filter((id) => id !== providerId);
  if (!isOpenCodeV2Installed())
    return editJsonc(text, ['disabled_providers'], hidden ? [...others, providerId] : others);
  const policies = readList(config, ...POLICIES).filter((statement) => deniedBy(statement) !== providerId);
  if (hidden) policies.push({ action: 'provider.use', resource: providerId, effect: 'deny' });
  const unlisted = listed.includes(providerId) ? editJsonc(text, ['disabled_providers'], others) : text;
  return editJsonc(unlisted, POLICIES, policies.length > 0 ? policies : undefined);
}
