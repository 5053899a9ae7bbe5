import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { HarnessAccountRegistry } from '../../accounts/harness-account-registry.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { OrchestrationDispatchRepo } from '../../database/repositories/orchestration-dispatch-repo.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { AgentSecretService } from '../../utilities/agent-secret-service.ts';
import type { AssistantManager } from '../assistant-manager.ts';
import type { OwedReports } from './dispatch-reports.ts';

export interface VantleName {
  id: string;
  name: string;
}

/** The other machines that threads can work on. */
export type ListVantles = () => Promise<readonly VantleName[]>;

/** What the tools of orchestrating agents act on. */
export interface OrchestrationServices {
  chatEngine: ChatEngine;
  projectManager: Pick<ProjectManager, 'getProject' | 'listProjects'>;
  accounts: Pick<HarnessAccountRegistry, 'list'>;
  secrets: Pick<AgentSecretService, 'resolveThreadSecret'>;
  assistants: Pick<AssistantManager, 'getAssistant' | 'listAssistants'>;
  ledger: Pick<OrchestrationDispatchRepo, 'record' | 'listByInitiator' | 'countForInitiator'>;
  /** Tells the pages how many threads a conversation has started. */
  announceDispatched: (initiator: { threadId: string; count: number }) => void;
  owedReports: OwedReports;
  /** Absent while there is no machine but this one. */
  listVantles?: ListVantles | undefined;
}

const THIS_COMPUTER = 'this computer';

export async function vantleNamed(listVantles: ListVantles | undefined, id = LOCAL_VANTLE_ID): Promise<VantleName> {
  const listed = id === LOCAL_VANTLE_ID ? undefined : (await listVantles?.())?.find((vantle) => vantle.id === id);
  return { id, name: listed?.name ?? THIS_COMPUTER };
}

/** Trimmed; undefined when it is no text or blank. */
export function givenText(input: UnknownRecord, field: string): string | undefined {
  const value = input[field];
  return typeof value === 'string' ? value.trim() || undefined : undefined;
}

export function requiredText(input: UnknownRecord, field: string): string {
  const text = givenText(input, field);
  if (!text) throw new Error(`\`${field}\` is required.`);
  return text;
}
