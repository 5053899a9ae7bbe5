/*
 * Connects the page's utility channels to the registry, the editor and the OAuth service. Ids,
 * bundles and credentials are checked before a service sees them. The editor lands its own changes
 * in the running turns, whereas authorizing and disconnecting go straight to the OAuth service, so
 * those two handlers call changed themselves.
 */
import { assertRecord } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { McpOAuthService } from '../utilities/mcp-oauth/mcp-oauth-service.ts';
import { parseMcpOAuthAuthorizeRequest } from '../utilities/registry/utility-config.ts';
import type { UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';
import type { UtilityEditor } from './utility-editor.ts';
import {
  validateBundleInstallRequest,
  validateCredential,
  validateCredentialId,
  validateUtilityId,
} from './utility-input.ts';

/**
 * The registry is only read through here. Writes go through the editor, which keeps the vault in
 * step with it.
 */
interface UtilityServices {
  registry: UtilityRegistryService;
  editor: UtilityEditor;
  oauth: McpOAuthService;
  /** Lands a change in the turns that run. */
  changed: (utilityId: string) => Promise<void>;
}

/** The values of credentials only ever travel from a page to here; answers hold references. */
export function registerUtilityIpc(ipc: TrustedIpcMain, { registry, editor, oauth, changed }: UtilityServices): void {
  ipc.handle('utilities:list', () => registry.list());
  // An unknown utility is answered with null, not with an error.
  ipc.handle('utilities:get', async (_, id) => (await registry.get(validateUtilityId(id))) ?? null);
  ipc.handle('utilities:search', (_, options) => registry.search(options ?? {}));

  ipc.handle('utilities:installBundle', (_, bundle) => editor.installBundle(validateBundleInstallRequest(bundle)));
  // The patch goes on unchecked; the editor refuses one that has a credentials field.
  ipc.handle('utilities:update', (_, id, patch) => editor.update(validateUtilityId(id), patch));
  ipc.handle('utilities:delete', (_, id) => editor.delete(validateUtilityId(id)));
  ipc.handle('utilities:setCredential', (_, id, credential) => {
    // validateCredential reads fields straight away, so the value has to be a record first.
    const input = assertRecord(credential, 'Credential input');
    return editor.setCredential(validateUtilityId(id), validateCredential(input));
  });
  ipc.handle('utilities:removeCredential', (_, id, credentialId) =>
    editor.removeCredential(validateUtilityId(id), validateCredentialId(credentialId)),
  );

  ipc.handle('utilities:oauthStatus', (_, id) => oauth.status(validateUtilityId(id)));
  ipc.handle('utilities:oauthAuthorize', async (_, id, request) => {
    const status = await oauth.authorize(validateUtilityId(id), parseMcpOAuthAuthorizeRequest(request));
    // Reached only once authorize has resolved; a refused or failed authorization leaves the
    // running turns alone.
    await changed(status.utilityId);
    return status;
  });
  // Unlike authorizing and disconnecting, this does not call changed.
  ipc.handle('utilities:oauthCancel', (_, id) => oauth.cancel(validateUtilityId(id)));
  ipc.handle('utilities:oauthDisconnect', async (_, id) => {
    const status = await oauth.disconnect(validateUtilityId(id));
    await changed(status.utilityId);
    return status;
  });
}
