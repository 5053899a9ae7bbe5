/*
 * Looks up the context windows of a model, sends a user's words into a running turn and measures
 * how full a conversation is. Steering depends on the turn that the driver holds for the session,
 * and that turn can end while the input is being prepared. Measuring puts a waiter into a map
 * shared with the runtime, loads the conversation and waits until the waiter is settled or its
 * time is up.
 */
import type { ModelContext, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { AwakeTimer } from '../../base/awake-timer.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { codexContextWindowOptions } from './codex-models.ts';
import { usageFigures } from './codex-stream-fold.ts';
import type { CodexUsage } from './codex-usage.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';

const CODEX_USAGE_TIMEOUT_MS = 10_000;

/** Context windows, and messages for a running turn. */
export class CodexDriverPrompting {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  async modelContext(projectPath: string, modelId: string): Promise<ModelContext | null> {
    const windows = (await this.#driver.units.catalog.codexWindowCatalog(projectPath)).get(modelId);
    return windows
      ? { contextWindow: windows.defaultWindow, contextWindows: codexContextWindowOptions(windows) }
      : null;
  }

  async steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId, text, attachments, userMessageId } = options;
    const { turns, driver } = this.#driver.units;
    const session = await this.#base.requireSession(projectPath, sessionId);
    const active = this.#driver.activeTurns.get(sessionId);
    // A turn without an id cannot be steered yet, even though the driver already holds it.
    if (active?.turnId === undefined || !turns.hasActiveTurn(sessionId))
      throw new Error(`No active Codex turn is available to steer for session ${sessionId}`);
    const input = await driver.codexInput(text, attachments, sessionId);
    // Preparing the input takes time, in which this turn can end and another begin for the same
    // session. Comparing the object itself, not just the session id, keeps the words out of that
    // other turn.
    const isSame = this.#driver.activeTurns.get(sessionId) === active && turns.hasActiveTurn(sessionId);
    if (!isSame) throw new Error(`Codex turn finished before steering session ${sessionId}`);
    await turns.steer(active, input, userMessageId);
    // Added only after Codex took the words, so that a refused message does not stand in the
    // conversation.
    this.#base.appendUserMessage(session, options);
    // Codex has them, and the next save holds them, too.
    await this.#base
      .persistSession(session)
      .catch((error: unknown) => this.#base.log.error('Words to Codex could not be saved:', error));
  }

  /** The window to ask for; nothing leaves the choice to Codex. */
  codexContextWindowOverride({ contextWindow, providerId, modelId }: ThreadSettings): number | undefined {
    if (!contextWindow || providerId !== 'openai') return undefined;
    const catalog = this.#driver.codexWindowsByHome.get(this.#driver.codexHomeKey())?.catalog;
    // Nobody has read the list yet, which is no reason to overrule the user.
    if (!catalog) return contextWindow;
    const offered = codexContextWindowOptions(modelId === undefined ? undefined : catalog.get(modelId));
    // With 200 and 400 offered, 400 is passed on and 300 is dropped. A model without known windows
    // gets whatever the user chose.
    return offered.length === 0 || offered.includes(contextWindow) ? contextWindow : undefined;
  }

  /** A one-shot run does not say how full its conversation is, so a server loads it and reports that. */
  async refreshContextUsage(
    projectPath: string,
    session: CliSessionRecord,
    messageId: string,
    nativeThreadId: string,
  ): Promise<void> {
    const {
      contextUsageByThreadId,
      units: { runtime },
    } = this.#driver;
    const host = await runtime.ensureAppServerHost(projectPath);
    const { promise, resolve } = Promise.withResolvers<CodexUsage | undefined>();
    // A later reading of the same conversation takes this one's place.
    const leave = (): void => {
      if (contextUsageByThreadId.get(nativeThreadId) === waiter) contextUsageByThreadId.delete(nativeThreadId);
    };
    const timer = new AwakeTimer(() => {
      leave();
      resolve(undefined);
    }, CODEX_USAGE_TIMEOUT_MS);
    const waiter = { host, resolve, timer };
    // The waiter must be in the map before the load begins, or a reading that arrives during the
    // load would find nobody.
    contextUsageByThreadId.set(nativeThreadId, waiter);
    try {
      await runtime.loadThread(host, nativeThreadId);
    } catch (error) {
      timer.stop();
      leave();
      throw error;
    }
    // Nothing comes after the timeout, or when the server stops or the driver is disposed. The
    // message then keeps the figures it had.
    const usage = await promise;
    if (!usage) return;
    const event = { type: 'usage.updated', sessionId: session.id, messageId, ...usageFigures(usage) } as const;
    this.#base.applyEventToSession(session, event);
    this.#base.emit(event);
    await this.#base.persistSession(session);
  }
}
