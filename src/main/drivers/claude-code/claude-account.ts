import type { HarnessCommand } from '../../../lib/types/driver.ts';
import type { HarnessAuthStatus } from '../../../lib/types/harness.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { Log } from '../../base/logger.ts';
import type { HarnessProcess } from '../harness-process.ts';
import { OneShotSpawnGate } from '../persistent-cli-process.ts';
import type { ClaudeSignInGate } from './claude-auth.ts';
import { askClaudeProcess } from './claude-control.ts';
import { buildClaudeEnvironment } from './claude-environment.ts';
import { anthropicCatalog, discoverClaudeModels, fallbackCatalog } from './claude-models.ts';
import { discoverClaudeSkills } from './claude-skills.ts';
import { CLAUDE_USAGE_TIMEOUT_MS, planAnswer } from './claude-usage-probe.ts';
import { mapAccountUsage } from './claude-usage.ts';

const PROBE_SLOTS = 2;

export interface ClaudeAccountOptions {
  gate: ClaudeSignInGate;
  environment: Readonly<Record<string, string>>;
  log: Log;
  /** Told of each process that is started for a question. */
  onStart(child: HarnessProcess, projectPath: string): void;
}

/** What the user's own sign-in offers, asked of short-lived processes beside the turns. */
export class ClaudeAccount {
  readonly #options: ClaudeAccountOptions;
  readonly #spawnGate = new OneShotSpawnGate(PROBE_SLOTS);

  constructor(options: ClaudeAccountOptions) {
    this.#options = options;
  }

  async requireSignIn(projectPath: string): Promise<void> {
    const release = await this.#spawnGate.acquire();
    try {
      if (!(await this.#options.gate.probeFirstPartyAuthentication(projectPath)))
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

  async usage(projectPath: string): Promise<AccountUsageReading | null> {
    const { gate, environment, log, onStart } = this.#options;
    try {
      const env = await buildClaudeEnvironment(environment);
      const answer = await gate.runAuthSerialized(() =>
        askClaudeProcess({
          projectPath,
          env,
          requestId: 'usage',
          request: { subtype: 'get_usage' },
          timeoutMs: CLAUDE_USAGE_TIMEOUT_MS,
          onStart: (child) => onStart(child, projectPath),
        }),
      );
      return mapAccountUsage(answer === undefined ? null : { rateLimits: planAnswer(answer), context: null }, null);
    } catch (error) {
      log.dev('Claude on-demand account usage refresh unavailable:', error);
      return null;
    }
  }

  async models(projectPath: string): Promise<ProviderCatalog> {
    const { gate, environment, log, onStart } = this.#options;
    try {
      const models = await gate.runAuthSerialized(() =>
        discoverClaudeModels(projectPath, environment, (child) => onStart(child, projectPath)),
      );
      if (models.length === 0) throw new Error('Claude Code returned no account-selectable models');
      return anthropicCatalog(models);
    } catch (error) {
      log.info(
        'Claude Code model discovery fell back to the account default',
        error instanceof Error ? error.message : error,
      );
      return fallbackCatalog();
    }
  }

  async skills(projectPath: string, mayLoadProject: Promise<boolean>): Promise<HarnessCommand[]> {
    const { gate, environment, log, onStart } = this.#options;
    try {
      const loadsProject = await mayLoadProject;
      return await gate.runAuthSerialized(() =>
        discoverClaudeSkills(projectPath, environment, loadsProject, (child) => onStart(child, projectPath)),
      );
    } catch (error) {
      log.dev('Claude Code skills could not be listed:', error);
      return [];
    }
  }
}
