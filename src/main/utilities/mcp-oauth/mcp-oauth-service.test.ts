/*
 * Checks the service against a test registry and vault: how a refused token changes the reported
 * state, and how a grant is cleaned up after its server was deleted. Both tests write the stored
 * grant straight through the state store, so no browser flow runs.
 */
import { expect, test, vi } from 'vitest';
import { TestRegistry } from '../registry/test-registry.ts';
import { McpOAuthService } from './mcp-oauth-service.ts';
import { VaultMcpOAuthStateStore } from './oauth-state.ts';

test('a sign-in that the server no longer takes, and that cannot be renewed, has run out', async () => {
  using place = new TestRegistry();
  const { registry, vault } = place;
  const config = { transport: 'http', url: 'https://tracker.test/mcp', oauth: { enabled: true } };
  const { id } = await registry.create({ kind: 'mcp', name: 'Tracker', description: '', config });
  const tokens = { access_token: 'a', token_type: 'bearer' };
  await new VaultMcpOAuthStateStore(vault, id).save({ serverOrigin: 'https://tracker.test', tokens });
  const oauth = new McpOAuthService({ vault, registry, broadcast: () => {} });
  // Connected, because the stored token has no expiry and no refusal has been noted yet.
  expect(await oauth.status(id)).toMatchObject({ state: 'connected' });
  // Without its token the server would ask for a sign-in that there is.
  place.keychain.locked = true;
  const utility = (await registry.get(id))!;
  // The vault's error has to reach the caller; the service turns only failed renewals into null.
  await expect(oauth.accessToken(utility)).rejects.toThrow('keychain is missing or locked');
  expect(await oauth.status(id)).toMatchObject({ secureStorageAvailable: false });
  place.keychain.locked = false;
  expect(await oauth.accessToken(utility)).toBe('a');
  // With no refresh token stored, one noted refusal is enough to turn connected into expired.
  await oauth.noteChallenge(id, 'Bearer resource_metadata="https://tracker.test/about"');
  expect(await oauth.status(id)).toMatchObject({ state: 'expired' });
});

test('the grant of a server that the registry no longer has is revoked all the same', async () => {
  using place = new TestRegistry();
  const { registry, vault } = place;
  const config = { transport: 'http', url: 'https://tracker.test/mcp', oauth: { enabled: true } };
  const utility = await registry.create({ kind: 'mcp', name: 'Tracker', description: '', config });
  const endpoints = { authorization_endpoint: 'https://tracker.test/a', token_endpoint: 'https://tracker.test/t' };
  await new VaultMcpOAuthStateStore(vault, utility.id).save({
    serverOrigin: 'https://tracker.test',
    tokens: { access_token: 'a', token_type: 'bearer' },
    discovery: {
      authorizationServerUrl: 'https://tracker.test',
      authorizationServerMetadata: {
        issuer: 'https://tracker.test',
        response_types_supported: ['code'],
        revocation_endpoint: 'https://tracker.test/revoke',
        ...endpoints,
      },
    },
  });
  await registry.delete(utility.id);
  // An empty Response has status 200, so the revocation counts as accepted.
  const fetching = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response());
  // The registry can no longer supply the server, so its last known copy is passed in.
  await new McpOAuthService({ vault, registry, broadcast: () => {} }).forget(utility.id, utility);
  // A failed revocation is only logged by the service, so the call itself has to be checked.
  expect(fetching).toHaveBeenCalledWith('https://tracker.test/revoke', expect.anything());
  expect(await place.secretRefs()).toEqual([]);
  fetching.mockRestore();
});
