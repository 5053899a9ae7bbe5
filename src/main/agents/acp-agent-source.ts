import type { AcpAgent } from '../../lib/types/harness.ts';

/** The agents the user added. */
export interface AcpAgentSource {
  /** Empty until the store is loaded. */
  currentAcpAgents(): readonly AcpAgent[];
  findAcpAgent(id: string): Promise<AcpAgent | undefined>;
  isAcpAgentId(id: string): boolean;
}
