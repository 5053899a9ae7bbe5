/** What an installation of OpenCode's second generation offers. It holds none of the settings, where keys stand. */
export interface OpenCodeCatalog {
  server: { version: string; pid: number; urls: string[] };
  providers: OpenCodeProviderEntry[];
  models: OpenCodeModelEntry[];
  agents: OpenCodeAgentEntry[];
  /** Epoch milliseconds. */
  fetchedAt: number;
}

export interface OpenCodeProviderEntry {
  id: string;
  name: string;
  activation: 'auto' | 'enabled' | 'disabled';
  package: string;
  integrationId?: string;
}

export interface OpenCodeModelEntry {
  id: string;
  name: string;
  /** As its provider calls it. */
  modelId: string;
  providerId: string;
  family?: string;
  status: 'active' | 'alpha' | 'beta' | 'deprecated';
  enabled: boolean;
  /** In tokens; 0 when unknown. */
  contextLimit: number;
  outputLimit: number;
  tools: boolean;
  inputs: string[];
  outputs: string[];
}

export interface OpenCodeAgentEntry {
  id: string;
  name: string;
  description?: string;
  mode: 'primary' | 'subagent' | 'all';
  hidden: boolean;
}

export type OpenCodeDiscovery =
  | { ok: true; catalog: OpenCodeCatalog }
  | { ok: false; reason: 'not-installed' | 'unreachable' | 'unsupported-version'; detail: string };
