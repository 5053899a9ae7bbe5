/** The user added none. */
export const NO_ADDED_AGENTS = {
  ensureAcpAgentsLoaded: async () => {},
  currentAcpAgents: () => [],
  findAcpAgent: async () => undefined,
  isAcpAgentId: () => false,
};
