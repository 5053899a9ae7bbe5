/*
 * Asks Claude Code outside the turns whether the user is signed in, how much of the plan is used,
 * and which models and skills there are. Sign-in checks go to the gate that the turns use as well,
 * the rest through one ClaudeQuestions. Listing the models also starts a reading of the usage,
 * kept by project folder until usage() takes it or its time is up. Failed lookups of usage, models
 * and skills are logged and answered with null, a fallback catalog or an empty list, while a
 * failed sign-in check reaches the caller.
 */
import type { HarnessCommand } from '../../../lib/types/driver.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { Log } from '../../base/logger.ts';
import { OneShotSpawnGate } from '../persistent-cli-process.ts';
import { anthropicCatalog, discoverClaudeModels, fallbackCatalog } from './claude-models.ts';
import { ClaudeQuestions, type ClaudeQuestionsOptions } from './claude-questions.ts';
import { discoverClaudeSkills } from './claude-skills.ts';
import { CLAUDE_USAGE_TIMEOUT_MS, planAnswer } from './claude-usage-probe.ts';
import { mapAccountUsage } from './claude-usage.ts';

const PROBE_SLOTS = 2;
/** A page that has the models asks for the limits a few seconds later. */
const USAGE_KEPT_MS = 15_000;

export interface ClaudeAccountOptions extends ClaudeQuestionsOptions {
  log: Log;
}

/** What the user's own sign-in offers, asked of short-lived processes beside the turns. */
export class ClaudeAccount {
  readonly #options: ClaudeAccountOptions;
  readonly #questions: ClaudeQuestions;
  readonly #spawnGate = new OneShotSpawnGate(PROBE_SLOTS);
  /** Read by the process that listed the models, for the next to ask there. */
  readonly #usageAhead = new Map<string, Promise<AccountUsageReading | null>>();

  constructor(options: ClaudeAccountOptions) {
    this.#options = options;
    this.#questions = new ClaudeQuestions(options);
  }

  /**
   * Does not take the gate's start-up slot itself. warmSession may hold that slot around this
   * call, and a second wait for it from inside would never end.
   */
  async requireSignIn(projectPath: string, forMs?: number): Promise<void> {
    const release = await this.#spawnGate.acquire();
    try {
      if (!(await this.#options.gate.probeFirstPartyAuthentication(projectPath, forMs)))
        throw new Error('Claude Code sign-in required. Sign in, then retry this message.');
    } finally {
      release();
    }
  }

  async status(projectPath: string): Promise<HarnessAuthStatus> {
    const { gate } = this.#options;
    const authenticated = await gate.runAuthSerialized(() => gate.probeFirstPartyAuthentication(projectPath));
    return authenticated
      ? {
          state: 'authenticated',
          accounts: [{ id: 'anthropic', providerId: 'anthropic', label: 'Anthropic', method: 'oauth', active: true }],
        }
      : {
          state: 'unauthenticated',
          accounts: [],
          detail: 'Claude Code could not authenticate with the stored credential.',
        };
  }

  usage(projectPath: string): Promise<AccountUsageReading | null> {
    // A reading made ahead is handed out once; whoever asks next starts a new one.
    const reading = this.#usageAhead.get(projectPath) ?? this.#readUsage(projectPath);
    this.#usageAhead.delete(projectPath);
    return reading;
  }

  async #readUsage(projectPath: string): Promise<AccountUsageReading | null> {
    try {
      const answer = await this.#questions.ask(projectPath, {
        requestId: 'usage',
        request: { subtype: 'get_usage' },
        timeoutMs: CLAUDE_USAGE_TIMEOUT_MS,
      });
      return mapAccountUsage(answer === undefined ? null : { rateLimits: planAnswer(answer), context: null }, null);
    } catch (error) {
      this.#options.log.dev('Claude on-demand account usage refresh unavailable:', error);
      return null;
    }
  }

  async models(projectPath: string): Promise<ProviderCatalog> {
    try {
      const models = await discoverClaudeModels((question) => {
        // #readUsage turns its failures into null, so a reading that nobody collects cannot become
        // an unhandled rejection.
        this.#usageAhead.set(projectPath, this.#readUsage(projectPath));
        // Without unref the timer would keep the process alive for up to 15 s.
        setTimeout(() => this.#usageAhead.delete(projectPath), USAGE_KEPT_MS).unref();
        return this.#questions.ask(projectPath, question);
      });
      // Thrown into the catch below, so that an empty list ends in the same fallback as a failed
      // question.
      if (models.length === 0) throw new Error('Claude Code returned no account-selectable models');
      return anthropicCatalog(models);
    } catch (error) {
      this.#options.log.info(
        'Claude Code model discovery fell back to the account default',
        error instanceof Error ? error.message : error,
      );
      return fallbackCatalog();
    }
  }

  async skills(projectPath: string, mayLoadProject: Promise<boolean>): Promise<HarnessCommand[]> {
    try {
      // The permission is awaited inside the try, so that a failed check also ends in an empty
      // list.
      return await discoverClaudeSkills(projectPath, await mayLoadProject, this.#questions);
    } catch (error) {
      this.#options.log.dev('Claude Code skills could not be listed:', error);
      return [];
    }
  }
}
