/*
 * Translates between Pi's sign-in flows, which speak in loose records, and the app's typed login
 * dialog. runPiLogin picks the flow and hands it callbacks; the flow then decides what is asked
 * and when. Questions pass through `ask` and normalizePrompt, notices through normalizeEvent. When
 * the flow is done its credential is checked, completed with an address if the provider lacks one,
 * and returned. Storing it is left to the caller.
 */
import { createHash } from 'node:crypto';
import { hostname } from 'node:os';
import { oneOf, readList, readString, readText } from '../../../../lib/formats/payload.ts';
import { readApiKey } from '../../../../lib/providers/api-key.ts';
import type { LoginNotice, LoginPrompt } from '../../../../lib/types/providers/provider-account.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import type { LoginDialog } from '../../sign-in.ts';
import { lacksAddress, type PiAiRegistry } from './pi-ai-registry.ts';

const PROMPT_TYPES = ['text', 'secret', 'select', 'manual_code'] as const;

/** Runs a provider's own sign-in to its end, and answers the credential to store. `hostSeed` names the account. */
export async function runPiLogin(
  registry: PiAiRegistry,
  providerId: string,
  dialog: LoginDialog,
  hostSeed: string,
): Promise<UnknownRecord> {
  const auth = registry.builtinProviders().find(({ id }) => id === providerId)?.auth;
  // OAuth wins where a provider has both flows; the key flow is used only without it.
  const flow = auth?.oauth ?? auth?.apiKey;
  if (!flow?.login) throw new Error(`"${providerId}" does not expose a sign-in flow in this Pi version.`);
  const credential = await flow.login(
    {
      signal: dialog.signal,
      prompt: async (raw) => {
        const answer = await ask(dialog, raw);
        // A secret that an OAuth flow asks for need not be an API key, so it is passed on as
        // typed. In a key flow it is read as one: ' azure-key ' becomes 'azure-key'.
        return raw['type'] === 'secret' && !auth?.oauth ? readApiKey(answer, providerId) : answer;
      },
      notify: (raw) => dialog.notify(normalizeEvent(raw)),
    },
    { getDeviceId: () => deviceIdOf(hostSeed) },
  );
  // The caller stores whatever is not 'oauth' as a key, so any other type has to stop here.
  if (!oneOf(['api_key', 'oauth'], credential['type']))
    throw new Error(`"${providerId}"'s sign-in returned an unrecognized credential.`);
  if (!lacksAddress(registry, providerId)) return credential;
  // This `env` replaces one that the flow may have returned; the two are not merged.
  return { ...credential, env: { AZURE_OPENAI_BASE_URL: await askAzureAddress(dialog) } };
}

/** Its pages show longer addresses, of one model each. */
async function askAzureAddress(dialog: LoginDialog): Promise<string> {
  const placeholder = 'https://name.openai.azure.com';
  // The loop has no condition: it ends with an https address, or when `dialog.ask` rejects. From
  // the second round on, the message shows the expected form.
  for (let message = 'Enter the address of your Azure resource'; ; message = `It has to look like ${placeholder}`) {
    const url = URL.parse((await dialog.ask({ type: 'text', message, placeholder })).trim());
    if (url?.protocol === 'https:') return url.hostname.endsWith('.azure.com') ? url.origin : url.href;
  }
}

/** A flow takes its question back when the browser has answered first. */
function ask(dialog: LoginDialog, raw: UnknownRecord): Promise<string> {
  const { signal } = raw;
  return new Promise((resolve, reject) => {
    // Whichever comes first settles the promise; an answer that the dialog gives after the abort
    // changes nothing.
    if (signal instanceof AbortSignal) signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    dialog.ask(normalizePrompt(raw)).then(resolve, reject);
  });
}

/**
 * A question of an unknown type is asked as plain text, and one without a message is titled
 * 'Sign-in', so the flow can go on.
 */
function normalizePrompt(raw: UnknownRecord): LoginPrompt {
  const options = readList(raw, 'options').map((one) => ({ id: readText(one, 'id'), label: readText(one, 'label') }));
  return withoutAbsent({
    type: oneOf(PROMPT_TYPES, raw['type']) ?? 'text',
    message: readString(raw, 'message') ?? 'Sign-in',
    placeholder: readString(raw, 'placeholder') ?? undefined,
    options: options.length > 0 ? options : undefined,
  });
}

function normalizeEvent(raw: UnknownRecord): LoginNotice {
  const { type } = raw;
  if (type === 'auth_url') {
    const instructions = readString(raw, 'instructions');
    return { type, url: readText(raw, 'url'), ...(instructions && { instructions }) };
  }
  if (type === 'device_code')
    return { type, userCode: readText(raw, 'userCode'), verificationUri: readText(raw, 'verificationUri') };
  // Types not handled above are shown as 'info' rather than dropped.
  return { type: type === 'progress' ? type : 'info', message: readText(raw, 'message') };
}

/** Providers ask for a UUID that stays the same, and differs from machine to machine. */
function deviceIdOf(seed: string): string {
  const digest = createHash('sha256').update(`${hostname()}\n${seed}`).digest('hex');
  // Gives the digest the form of a version 4 UUID. Hex digits 13 and 17 are replaced by the fixed
  // 4 and 8, which mark version and variant, and of the 64 digits those after the 32nd are cut
  // off.
  return digest.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5');
}
