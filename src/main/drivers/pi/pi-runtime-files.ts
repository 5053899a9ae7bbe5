import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { WORKER_AGENT_BEHAVIOR_PROMPT } from '../../../lib/agent-behavior.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { onErrorCode } from '../../../lib/error-code.ts';
import type { CompactionContext, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ResumableWorker } from '../../../lib/types/thread-transfer.ts';
import type { UtilityGatewayEndpoint } from '../../../lib/types/utility.ts';
import { PI_FILE_POLICY_FILE } from '../../base/config-layout.ts';
import { entryUrl } from '../../entry-url.ts';
import { HAND_OFF_FILES, type HandOffFile, NO_TOOLS, type PiExtensionOptions, type StopReason } from './pi-markers.ts';
import { type HandOffFolder, localHandOffFolder, type PiElsewhere } from './pi-elsewhere.ts';
import type { PiUnitHost } from './pi-units.ts';

const AGENT_SECRET_ROOT = 'secrets/agent';
const TOOL_ALIASES: Readonly<Record<string, string>> = { glob: 'find', list: 'ls' };
const READING_TOOLS = ['read', 'grep', 'find', 'ls'];

/** Below the configuration root. */
export function tdlCoreToolsDirectory(sessionId: string): string {
  return `drivers/pi/core-tools/${sessionId}`;
}

/**
 * The module that Pi loads for a session. Pi compiles an extension anew for every session, so it only names the app's code,
 * which Node.js then loads once for the whole process.
 */
export function piTdlCoreToolsExtension(options: PiExtensionOptions, path = piExtensionPath()): string {
  const entry = JSON.stringify(path);
  return `import * as library from '@earendil-works/pi-coding-agent';

const { installExtensions } = process.getBuiltinModule('node:module').createRequire(${entry})(${entry});

export default function reroruvTdlCoreToolsExtension(pi: library.ExtensionAPI) {
  installExtensions(pi, library, ${JSON.stringify(options, null, 2)});
}
`;
}

/** The app's code inside Pi. */
export function piExtensionPath(): string {
  return fileURLToPath(entryUrl('./drivers/pi/extension/pi-extension.ts'));
}

/** A session's folder: Pi loads its extensions once, so all that changes later reaches them through these files. */
export class PiTdlRuntimeFiles {
  readonly #host: PiUnitHost;
  readonly #writes = new KeyedQueue();
  /** By session: the workers that were stopped one by one. Each request names all, or it would undo the one before. */
  readonly #stoppedWorkers = new Map<string, string[]>();
  #stopRequestSeq = 0;

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  /** Answers the module's path. Without it Pi must not start: it would have none of the app's tools, and ask for nothing. */
  async materializeCoreToolsExtension(sessionId: string, shellEnvironment: Record<string, string>): Promise<string> {
    const { storage, elsewhere } = this.#host;
    const options: PiExtensionOptions = {
      oneShot: this.#host.isTitleSession(sessionId),
      questionCap: (await storage.getConfig()).agentQuestionCap,
      handOffFolder: this.#folderOf(sessionId).path,
      shellEnvironment,
      workerContractPrompt: WORKER_AGENT_BEHAVIOR_PROMPT,
    };
    const source = elsewhere
      ? await this.#remoteExtension(sessionId, options, elsewhere)
      : piTdlCoreToolsExtension({
          ...options,
          sensitiveFilePolicyPath: storage.resolve(PI_FILE_POLICY_FILE),
          sensitiveSecretRoot: storage.resolve(AGENT_SECRET_ROOT),
        });
    await this.#publish(sessionId, 'oversized', undefined);
    return this.writeModule(sessionId, 'tdl-core-tools.ts', source);
  }

  async writeModule(sessionId: string, name: string, source: string): Promise<string> {
    await this.#write(sessionId, name, source);
    return this.#folderOf(sessionId).pathOf(name);
  }

  /** The files that the user guards are guarded on every machine; the app's own secrets are on this one alone. */
  async #remoteExtension(sessionId: string, options: PiExtensionOptions, elsewhere: PiElsewhere): Promise<string> {
    const path = this.#host.storage.resolve(PI_FILE_POLICY_FILE);
    const policy = await readFile(path, 'utf8').catch(onErrorCode('ENOENT', '{}'));
    const sensitiveFilePolicyPath = await this.writeModule(sessionId, 'file-policy.json', policy);
    const entry = await elsewhere.publishExtension(sessionId);
    return piTdlCoreToolsExtension({ ...options, sensitiveFilePolicyPath, worksAlone: true }, entry);
  }

  /** Without the file the turn's token is out of the extension's reach. */
  async publishUtilityGatewayEndpoint(sessionId: string, endpoint: UtilityGatewayEndpoint | null): Promise<void> {
    const { elsewhere } = this.#host;
    try {
      const reached = elsewhere ? await elsewhere.gatewayEndpoint(sessionId, endpoint) : endpoint;
      await this.#publish(sessionId, 'gateway', reached ?? undefined);
    } catch (cause) {
      throw new Error('Pi utility gateway handoff update failed', { cause });
    }
  }

  /** Fails rather than let a turn run with the instructions or the rights of the one before. */
  async publishTurn(options: TurnSendOptions): Promise<void> {
    const { sessionId, systemPrompt, historyRecap } = options;
    await Promise.all([
      systemPrompt !== undefined && this.#write(sessionId, HAND_OFF_FILES.systemPrompt, systemPrompt),
      this.#write(sessionId, HAND_OFF_FILES.historyRecap, historyRecap || undefined),
      this.#publish(sessionId, 'allowedTools', allowedToolsOf(options)),
    ]).catch((cause: unknown) => {
      throw new Error('Pi could not be given the instructions and tools of this turn, so it was not started.', {
        cause,
      });
    });
  }

  /** Without a worker it stops the whole session, whose workers also end with its run. Fails for one that can't be told. */
  async publishStopRequest(sessionId: string, reason: StopReason, childSessionId?: string): Promise<void> {
    const stopped = this.#stoppedWorkers.get(sessionId);
    if (childSessionId !== undefined && stopped?.length === 0) return;
    const childSessionIds = childSessionId === undefined ? [] : [...(stopped ?? []), childSessionId];
    this.#stoppedWorkers.set(sessionId, childSessionIds);
    this.#stopRequestSeq += 1;
    const requestedAt = Date.now();
    const request = { token: `${requestedAt}-${this.#stopRequestSeq}`, requestedAt, childSessionIds, reason };
    if (childSessionId !== undefined) await this.#publish(sessionId, 'stop', request);
    else await this.#try('Pi stop-request publication failed:', sessionId, 'stop', request);
  }

  clearStopRequest(sessionId: string): Promise<void> {
    this.#stoppedWorkers.delete(sessionId);
    return this.#try('Pi stop-request removal failed:', sessionId, 'stop', undefined);
  }

  publishOversizedRecovery(sessionId: string, armed: boolean): Promise<void> {
    return this.#try('Pi core-tools oversized-recovery flag update failed:', sessionId, 'oversized', { armed });
  }

  publishHandoffWorkers(sessionId: string, workers: readonly ResumableWorker[]): Promise<void> {
    return this.#try('Pi handed-off worker publication failed:', sessionId, 'handoffWorkers', { workers });
  }

  publishCompactionContext(sessionId: string, context: CompactionContext): Promise<void> {
    return this.#try('Pi compaction context publish failed:', sessionId, 'compactionContext', context);
  }

  publishWatchedChildren(sessionId: string, childSessionIds: readonly string[]): Promise<void> {
    const list = { childSessionIds, updatedAt: Date.now() };
    return this.#try('Sub-agent watch publication failed:', sessionId, 'watchedWorkers', list);
  }

  async removeSession(sessionId: string): Promise<void> {
    this.#stoppedWorkers.delete(sessionId);
    await this.#writes.run(sessionId, () => this.#folderOf(sessionId).clear());
  }

  #try(failure: string, sessionId: string, file: HandOffFile, value: unknown): Promise<void> {
    return this.#publish(sessionId, file, value).catch((error: unknown) => this.#host.log.dev(failure, error));
  }

  #publish(sessionId: string, file: HandOffFile, value: unknown): Promise<void> {
    return this.#write(sessionId, HAND_OFF_FILES[file], value === undefined ? undefined : JSON.stringify(value));
  }

  /** No text removes the file. */
  #write(sessionId: string, name: string, text: string | undefined): Promise<void> {
    const folder = this.#folderOf(sessionId);
    return this.#writes.run(sessionId, () => (text === undefined ? folder.remove(name) : folder.write(name, text)));
  }

  #folderOf(sessionId: string): HandOffFolder {
    const { elsewhere, storage } = this.#host;
    return elsewhere?.handOff(sessionId) ?? localHandOffFolder(storage.resolve(tdlCoreToolsDirectory(sessionId)));
  }
}

/** Undefined when the turn may use them all. */
function allowedToolsOf({ allowedTools, readOnly }: TurnSendOptions): string[] | undefined {
  const named = allowedTools?.map((name) => TOOL_ALIASES[name] ?? name);
  const allowed = readOnly ? READING_TOOLS.filter((name) => named?.includes(name) ?? true) : named;
  return allowed?.length === 0 ? [NO_TOOLS] : allowed;
}
