/*
 * Keeps, for each workspace, the list of agents' claims on tabs: asked for once at the start, then
 * replaced whole by each change event.
 */
import type { AgentTabClaim } from '../../../lib/types/browser/browser-agent.ts';
import { perWorkspace } from '../../state/per-workspace.ts';
import { Store } from '../../state/store.ts';

/** Which conversation's agent last worked on which tab. */
export const claimsOf = perWorkspace(({ api, notices }) => {
  const claims = new Store<readonly AgentTabClaim[]>([]);
  api.on('browser:agentTabClaimsChanged', (list) => claims.set(list));
  void notices.attempt(async () => claims.set(await api.invoke('browser:listAgentTabClaims')));
  return claims;
});

/**
 * Stands here so that the key can be tested without loading handed-tabs.ts.
 */
export const HANDED_TABS_KEY = 'browser-handed-tabs';
