import { slugOf } from '../slug.ts';

const RERORUV_CUSTOM_PROVIDER_PREFIX = 'tdl-';

/** Providers the user added by their address. The second prefix is an older one. */
const PREFIX = /^tdls?-/;

/** Such a provider never signs in: its key lives with its record. */
export function isReroruvCustomProviderId(providerId: string): boolean {
  return PREFIX.test(normalized(providerId));
}

/** The name under which an outside service may know the provider. */
export function underlyingProviderId(providerId: string): string | undefined {
  const id = normalized(providerId);
  return PREFIX.test(id) ? id.replace(PREFIX, '').trim() || undefined : undefined;
}

/** An id made of the name, numbered when it is taken. */
export function deriveProviderId(name: string, taken: ReadonlySet<string>): string {
  const plain = RERORUV_CUSTOM_PROVIDER_PREFIX + (slugOf(name) || 'provider');
  let id = plain;
  for (let number = 2; taken.has(id); number++) id = `${plain}-${number}`;
  return id;
}

/** What is left of the name of an added provider or agent that is deleted. Other ids are answered as they are. */
export function nameInId(id: string): string {
  const words = /^(?:tdls?|acp)-(.+)$/.exec(id)?.[1]?.replaceAll('-', ' ');
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : id;
}

/** Two ids never share a variable, or one provider would be sent the other's key. */
export function apiKeyEnvVarFor(providerId: string): string {
  const name = providerId.replace(/[^a-z0-9]/g, (character, at: number) =>
    character === '-' && /[a-z0-9]/.test(providerId[at + 1] ?? '')
      ? '_'
      : `__${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return `TDL_PROVIDER_${name.toUpperCase()}_API_KEY`;
}

function normalized(providerId: string): string {
  return providerId.trim().toLocaleLowerCase('en-US');
}
