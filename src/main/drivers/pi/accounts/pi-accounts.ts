/*
 * Joins Pi's registry, which knows the providers and their sign-in flows, to the file that holds
 * the credentials. Listing reads the registry alone, and setting or removing a key touches the
 * file alone. A login needs both: the flow runs to its end first, and only then is its result
 * written. Nothing is kept between calls, since each change builds its own PiAuthConfigService
 * from the environment it is given.
 */
import { readRecord, readText } from '../../../../lib/formats/payload.ts';
import type { OfferedProvider } from '../../../../lib/types/providers/provider-account.ts';
import { piAgentDirectory } from '../pi-agent-files.ts';
import type { AccountEnvironment, LoginDialog } from '../../sign-in.ts';
import { importPiAiProvidersRegistry, needsOnlyKey } from './pi-ai-registry.ts';
import { PiAuthConfigService } from './pi-auth-config.ts';
import { runPiLogin } from './pi-login.ts';

/** Pi's own credentials and sign-in flows, which run inside the app. */
export interface PiAccounts {
  listProviders(): Promise<Omit<OfferedProvider, 'authenticated'>[]>;
  setApiKey(providerId: string, apiKey: string, environment: AccountEnvironment): Promise<void>;
  removeCredential(providerId: string, environment: AccountEnvironment): Promise<void>;
  /** Settles once the credential is stored. */
  login(providerId: string, environment: AccountEnvironment, dialog: LoginDialog): Promise<void>;
}

/** Pi's registry is large, and is loaded when somebody needs it. */
export const piAccounts: PiAccounts = {
  async listProviders() {
    const registry = await importPiAiProvidersRegistry('The list of Pi providers');
    // A provider for which both `oauth` and `apiKey` come out false may still be set up through
    // `login`, whose questions cover what a key alone leaves out.
    return Promise.all(
      registry.builtinProviders().map(async ({ id, name, auth }) => ({
        id,
        name: name || id,
        modelCount: registry.getBuiltinModels(id).length,
        oauth: auth?.oauth !== undefined,
        apiKey: await needsOnlyKey(registry, id),
      })),
    );
  },

  setApiKey: (providerId, apiKey, environment) => new PiAuthConfigService(environment).setApiKey(providerId, apiKey),

  removeCredential: (providerId, environment) => new PiAuthConfigService(environment).removeCredential(providerId),

  async login(providerId, environment, dialog) {
    const registry = await importPiAiProvidersRegistry('Pi sign-in');
    const credential = await runPiLogin(registry, providerId, dialog, piAgentDirectory(environment));
    // A flow can still return after the dialog was cancelled. Without this check its credential
    // would be stored all the same.
    dialog.signal.throwIfAborted();
    const store = new PiAuthConfigService(environment);
    // An OAuth credential is kept with all its fields. Of a key credential only `key` and `env` go
    // on, `env` being where runPiLogin puts an Azure address.
    await (credential['type'] === 'oauth'
      ? store.setOAuthCredential(providerId, credential)
      : store.setApiKey(providerId, readText(credential, 'key'), readRecord(credential, 'env') ?? {}));
  },
};
