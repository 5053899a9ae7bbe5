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

function normalized(providerId: string): string {
  return providerId.trim().toLocaleLowerCase('en-US');
}
