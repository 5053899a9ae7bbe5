/*
 * Gives the engine one place to reach the functions that track what tools write. The methods keep
 * no state and hand their arguments on, adding `host` for the tool windows and the scan.
 */
import type { AgentMessage, ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ToolSource } from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { EngineUnit } from '../engine-unit.ts';
import {
  absorbTranscriptEvidence,
  reassertTurnToolEvidence,
  recordToolChangeSources,
  scanLivePathsAfterTool,
} from '../changes/tool-write-evidence.ts';
import { closeUnboundedToolWindow, trackUnboundedToolWindow } from '../changes/unbounded-tool-window.ts';

/** What the tools of a running turn are seen to write. */
export class ChatEngineUtilitiesTools extends EngineUnit {
  /**
   * Within the body the bare name is the imported function, not this method, so the call does not
   * recurse. The same holds for the methods below.
   */
  trackUnboundedToolWindow(record: SessionRecord, part: ToolPart): void {
    trackUnboundedToolWindow(this.host, record, part);
  }

  closeUnboundedToolWindow(record: SessionRecord): void {
    closeUnboundedToolWindow(this.host, record);
  }

  recordToolChangeSources(record: SessionRecord, part: ToolPart): string[] {
    return recordToolChangeSources(record, part);
  }

  reassertTurnToolEvidence(record: SessionRecord, messages: readonly AgentMessage[]): void {
    reassertTurnToolEvidence(record, messages);
  }

  absorbTranscriptEvidence(record: SessionRecord, evidence: ReadonlyMap<string, readonly ToolSource[]>): void {
    absorbTranscriptEvidence(record, evidence);
  }

  /**
   * The promise is handed back, so a failed scan rejects at the caller.
   */
  scanLivePathsAfterTool(record: SessionRecord): Promise<void> {
    return scanLivePathsAfterTool(this.host, record);
  }
}
