import type { AcpAgent, HarnessAuthStatus } from '../harness.ts';

/** What the page submits for an agent. An absent field keeps what is stored; `null` clears it. */
export interface AcpAgentInput {
  /** Names the agent to change; without one the name decides. */
  id?: string;
  name: string;
  command: string;
  args?: string[];
  updateCommand?: string | null;
  icon?: string | null;
  iconDark?: string | null;
  enabled?: boolean;
}

/** An agent as the page shows it: its variables may be secret and stay behind. */
export interface AcpAgentStatus extends Pick<
  AcpAgent,
  'id' | 'name' | 'command' | 'args' | 'updateCommand' | 'icon' | 'iconDark' | 'enabled'
> {
  /** Where the command lies; otherwise `detail` says that it was not found. */
  resolvedPath?: string;
  detail?: string;
}

/** An agent the editor offers as a starting point. */
export interface KnownAcpAgent {
  name: string;
  command: string;
  args: string[];
  updateCommand?: string;
}

export interface AcpAgentSettings {
  agents: AcpAgentStatus[];
  knownAgents: KnownAcpAgent[];
}

/** A way to sign in that the agent offers and carries out itself. */
export interface AcpAuthMethod {
  id: string;
  name: string;
  description?: string;
}

export interface AcpAuthStatus extends HarnessAuthStatus {
  methods: AcpAuthMethod[];
}
