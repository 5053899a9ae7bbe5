import { findAgent, PI_AGENT_ID } from '../../lib/agents.ts';
import { providerAt } from '../../lib/providers/api-key.ts';
import type { ApiStyle } from '../../lib/types/providers/base-url-provider.ts';
import type { Choice } from '../ui/segments.tsx';

export const STYLE_NAMES: Readonly<Record<ApiStyle, string>> = {
  chat: 'Chat completions',
  responses: 'OpenAI Responses',
  anthropic: 'Anthropic Messages',
};

export function stylesOf(harnessId: string): Choice<ApiStyle>[] {
  const only = findAgent(harnessId)?.apiStyle;
  const styles: ApiStyle[] = only ? [only] : ['chat', 'responses', 'anthropic'];
  return styles.map((value) => ({ value, label: STYLE_NAMES[value] }));
}

export function styleNote(harnessId: string, harnessName: string): string {
  const only = findAgent(harnessId)?.apiStyle;
  return only
    ? `${harnessName} speaks only ${STYLE_NAMES[only]}; the provider has to offer it.`
    : `${harnessName} speaks all three; choose what the provider offers.`;
}

/** What examples in documentation go on with, and agents add themselves. */
const ROUTE = /(?<=\/v\d\w*)\/(?:models|(?:chat\/)?completions|responses|messages)\/*(?=$|\?)/;

/** The main process takes any text; a person would rather hear of a slip before a turn fails. */
export function checkedAddress(text: string, harnessId: string): string {
  const address = text.trim().replace(ROUTE, '');
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address))
    throw new Error(
      'The address has to begin with https://, or with http:// in your own network, and name a host. The key has a field of its own.',
    );
  const { username, password, search } = new URL(address);
  if (username || password)
    throw new Error('The address cannot hold a name or a password. Give a key or a header instead.');
  // The provider's list of models would still be found.
  if (search && harnessId !== PI_AGENT_ID)
    throw new Error(
      `${findAgent(harnessId)?.name ?? 'This agent'} adds to the end of the address, so it cannot hold a “?”. Leave out what stands from there on. A provider that needs it works with ${findAgent(PI_AGENT_ID)?.name}.`,
    );
  // Known providers only lead on from there, and the key would have gone to them in the clear.
  return providerAt(address) ? address.replace(/^http:/i, 'https:') : address;
}
