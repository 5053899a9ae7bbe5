import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { McpOAuthAuthorizeRequest, McpOAuthStatus } from '../../lib/types/utility.ts';

/** Every window hears of the address, so only the one that asked opens it. Rejects with the reason of a failure. */
export function signInThroughBrowser(
  api: PageApi,
  utilityId: string,
  request?: McpOAuthAuthorizeRequest,
): Promise<McpOAuthStatus> {
  const stop = api.on('utilities:oauthEvent', (event) => {
    if (event.utilityId === utilityId && event.kind === 'authorize' && /^https?:/i.test(event.authUrl))
      window.open(event.authUrl, '_blank', 'noreferrer');
  });
  return api.invoke('utilities:oauthAuthorize', utilityId, request).finally(stop);
}
