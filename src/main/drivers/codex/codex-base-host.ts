/*
 * Types alone, with nothing left at run time: the contract between a driver and the units that do
 * parts of its work. A unit is built with an object of this shape as its `base` and goes through
 * it for session records, stored files, the log and the events sent out. State stays on the
 * driver's side, so units that are handed the same base work on the same session records.
 */
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { DriverCapabilities, ModelCandidate, TitleRequest, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { PreparedUtilityRuntime } from '../../../lib/types/utility.ts';
import type { Log } from '../../base/logger.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { HarnessProcess } from '../harness-process.ts';
import type { DriverStorage } from '../cli-session-store.ts';

/** What the units use of the driver they belong to; the `super` members reach past the driver's own versions. */
export interface CodexBaseHost {
  readonly id: string;
  readonly name: string;
  readonly capabilities: DriverCapabilities;
  readonly storage: DriverStorage;
  readonly log: Log;
  readonly sessionCache: Map<string, CliSessionRecord>;
  appendUserMessage(session: CliSessionRecord, options: TurnSendOptions): void;
  /**
   * Changes the session record, while `emit` sends the event outward.
   * `CodexDriverDriver.applyToSession` calls the two in that order for each event.
   */
  applyEventToSession(session: CliSessionRecord, event: AgentEvent): void;
  emit(event: AgentEvent): void;
  generateTitleWithCandidates(
    projectPath: string,
    options: TitleRequest,
    candidates: readonly ModelCandidate[],
  ): Promise<string | null>;
  mergeMessages(session: CliSessionRecord, messages: readonly AgentMessage[]): void;
  nativeSessionId(projectPath: string, sessionId: string): Promise<string | undefined>;
  observeHarnessProcess(sessionId: string | undefined, child: HarnessProcess, command: string, cwd: string): void;
  persistSession(session: CliSessionRecord): Promise<void>;
  /**
   * `CodexDriverCommands.run` awaits this before it appends the user's message, so a rejection
   * leaves the transcript as it was.
   */
  requireSession(projectPath: string, sessionId: string): Promise<CliSessionRecord>;
  sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void>;
  steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void>;
  setTurnProvenance(sessionId: string, providerId?: string, modelId?: string, thinkingLevel?: string): void;
  utilityRuntime(sessionId: string): PreparedUtilityRuntime | undefined;
  superDeleteSession(projectPath: string, sessionId: string): Promise<void>;
  superDispose(): void;
  /**
   * A rejection is part of the contract: `CodexDriverMessages` reads the error's text to decide
   * whether to ask Codex for the thread.
   */
  superLoadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]>;
  superLoadMessagesSince(projectPath: string, sessionId: string, messageId: string): Promise<AgentMessage[]>;
  superReleaseProjectResources(projectPath: string): void;
  superRestartRuntime(): Promise<void>;
}
