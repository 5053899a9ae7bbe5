import { uuidv7 } from '../ids.ts';

/** The refs under which the vault keeps secrets. They stand in users' stores, so their forms never change. */

export const VERDANE_KEY_REF = 'tdl_verdane_api_key';
export const GITHUB_ACCOUNTS_REF = 'github_oauth_accounts';
/** Written before there could be several accounts. */
export const LEGACY_GITHUB_TOKEN_REF = 'github_oauth_token';

export const providerTokenRef = (accountId: string): string => `deployment_provider_${accountId}`;
export const mcpOAuthStateRef = (utilityId: string): string => `mcp_oauth_state_${utilityId}`;
export const mcpOAuthClientRef = (utilityId: string): string => `mcp_oauth_client_${utilityId}`;
export const gitCredentialRef = (projectId: string): string => `git_pat_${projectId}`;
export const mediaProviderTokenRef = (providerId: string): string => `media_provider_token_${providerId}`;
export const agentThreadSecretRef = (threadId: string, environmentVariable: string): string =>
  `agent_secret_${threadId}_${environmentVariable}`;
/** For a value whose owner needs no address it can work out. */
export const generatedSecretRef = (id: string = uuidv7()): string => `secret_${id}`;
