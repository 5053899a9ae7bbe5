import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { Log } from '../../base/logger.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { DriverOptions } from '../driver-table.ts';
import type { ProjectPrograms } from '../project-programs.ts';
import type { ReadPressure } from './hosts/pi-host-supervisor.ts';
import type { PiElsewhere } from './pi-elsewhere.ts';
import type { PiModelCatalog } from './pi-model-catalog.ts';
import type { PiRpcSessions } from './pi-rpc-sessions.ts';
import type { PiTdlRuntimeFiles } from './pi-runtime-files.ts';
import type { PiSubagentStreams } from './pi-subagent-streams.ts';
import type { PiTurnLifecycle } from './pi-turn-lifecycle.ts';
import type { PiUiRequestBoard } from './pi-ui-requests.ts';
import type { PiUsageTracker } from './pi-usage-tracker.ts';
import type { PiNativeSessions } from './transcripts/pi-native-sessions.ts';

export const PI_ID = 'pi';
export const PI_NAME = 'TDL Pi';

export interface PiUnits {
  rpcSessions: PiRpcSessions;
  turns: PiTurnLifecycle;
  tdlFiles: PiTdlRuntimeFiles;
  uiRequests: PiUiRequestBoard;
  subagentStreams: PiSubagentStreams;
  nativeSessions: PiNativeSessions;
  catalog: PiModelCatalog;
  usage: PiUsageTracker;
}

/** The driver as its units see it. */
export interface PiUnitHost {
  readonly units: PiUnits;
  readonly log: Log;
  readonly storage: DriverOptions['storage'];
  readonly projectPrograms: ProjectPrograms;
  /** Points Pi at a managed account; empty for the user's own. */
  readonly accountEnvironment: Readonly<Record<string, string>>;
  /** Holds the account's credentials, providers and transcripts. */
  readonly agentDirectory: string;
  readonly baseUrlProviders: DriverOptions['baseUrlProviders'];
  readonly secretVault: DriverOptions['secretVault'];
  readonly readPressure: ReadPressure | undefined;
  /** Absent where Pi runs on this machine. */
  readonly elsewhere: PiElsewhere | undefined;
  cachedSession(sessionId: string): CliSessionRecord | undefined;
  persistSession(session: CliSessionRecord): Promise<void>;
  mergeMessages(session: CliSessionRecord, messages: readonly AgentMessage[]): void;
  /** Into the messages first, then out to the engine. */
  publish(messages: AgentMessage[], event: AgentEvent): void;
  emitEvent(event: AgentEvent): void;
  isTitleSession(sessionId: string): boolean;
  /** A process that sessions share has none. */
  observeProcess(sessionId: string | undefined, pid: number | undefined, cwd: string): void;
}
