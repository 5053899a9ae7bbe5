/*
 * Writes each decision as one line of JSON to a daily log through the storage it is given. A
 * failed write ends in the developer log, so auditing cannot break the decision it records.
 */
import type { VerdaneOutcome, VerdaneUsage } from '../../../lib/types/verdane.ts';
import type { Log } from '../../base/logger.ts';
import { dailyLogRelativePath } from '../../base/log-paths.ts';
import type { VerdaneAnswers, VerdaneQuestion } from './verdane-protocol.ts';

/** How sure an answer must be. */
export interface VerdaneThresholds {
  noul: number;
  confidence: number;
}

/** Enough to judge a past decision again from the log alone. */
export interface VerdaneAuditRecord {
  at: number;
  seam: string;
  threadId?: string;
  status: VerdaneOutcome;
  model?: string;
  requestId?: string;
  latencyMs: number;
  /**
   * Keeps the type of each question by its ID, not the wording.
   */
  questions: Record<string, VerdaneQuestion['type']>;
  answers?: VerdaneAnswers;
  thresholds: VerdaneThresholds;
  /** The questions whose answers were not sure enough. */
  failed?: string[];
  usage?: VerdaneUsage;
  costUsd?: number;
  detail?: string;
}

export class VerdaneAuditLog {
  readonly #storage: { appendRaw(relativePath: string, text: string): Promise<void> };
  readonly #log: Log;

  constructor(storage: { appendRaw(relativePath: string, text: string): Promise<void> }, log: Log) {
    this.#storage = storage;
    this.#log = log;
  }

  /** Never rejects. */
  async append(record: VerdaneAuditRecord): Promise<void> {
    try {
      // Serializing stands inside the `try` as well, so a record that cannot become JSON is caught
      // too. Optional fields that are undefined do not appear in the line.
      await this.#storage.appendRaw(dailyLogRelativePath('verdane-decisions.jsonl'), `${JSON.stringify(record)}\n`);
    } catch (error) {
      this.#log.dev('Verdane decision could not be audited:', error);
    }
  }
}
