import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname } from 'node:path';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type { ProcessObserver, TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { ProjectProgram } from '../../../../lib/types/permission.ts';
import type { PreparedUtilityRuntime } from '../../../../lib/types/utility.ts';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import { OWNED_SESSION_MARKER } from '../../../base/process-ownership.ts';
import { unallowedPrograms, UNREADABLE } from '../../project-program-files.ts';
import type { ProjectPrograms } from '../../project-programs.ts';
import { stampOfConfiguration } from '../config/connections.ts';
import { CONFIG_VARIABLE, runtimeEnvironment, withProjectRules } from '../config/overlay.ts';
import type { PermissionRule } from '../config/permission-rules.ts';
import type { Launch, Link, OpenCodeProtocol } from '../protocol.ts';
import type { EventHost, Turns } from '../turns.ts';
import { fieldsOf, openCodeIssue } from '../wire.ts';
import { removeAbandonedLocks } from './abandoned-locks.ts';
import { OpenCodeServer } from './server.ts';
import { ServerPool, type ServerPurpose } from './server-pool.ts';

/** OpenCode then reads no file of a project for its settings, plugins, tool servers and skills. */
const WITHOUT_PROJECT = {
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  OPENCODE_CONFIG_PROJECT_DISABLE: '1',
  OPENCODE_DISABLE_EXTERNAL_SKILLS: '1',
};
/** More deletions may follow the first, as when a project is deleted. */
const DELETIONS_APART_MS = 2_000;
const DELETIONS = 'deletions';
/** A shared server that was asked something this recently may be about to answer. */
const RECENT_USE_MS = 60_000;

interface ServersOptions extends Pick<EventHost, 'askPermission'> {
  protocol: OpenCodeProtocol;
  command: () => string;
  environment: Readonly<Record<string, string>>;
  turns: Turns;
  programs: ProjectPrograms;
}

/**
 * Which server does what. Whether a server reads the files of projects holds for all that it serves, so the projects
 * whose programs the user has not allowed share a second one.
 */
export class Servers {
  observer: ProcessObserver | undefined;
  readonly accountEnvironment: Readonly<Record<string, string>>;
  readonly #options: ServersOptions;
  readonly #pool: ServerPool;
  /** By session. */
  readonly #isolated = new Map<string, { key: string; projectPath: string }>();
  /** Sessions whose turn's server waits for the words. Nobody asks it anything before: it reads a project's files once. */
  readonly #ahead = new Set<string>();
  readonly #rules = new WeakMap<OpenCodeServer, Map<string, Map<string, PermissionRule[]>>>();
  #deletionsEnd: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(options: ServersOptions) {
    this.#options = options;
    this.accountEnvironment = options.environment;
    this.#pool = new ServerPool((server) => this.#isAtWork(server));
  }

  environment(added: Record<string, string> = {}): Promise<Record<string, string>> {
    return buildProcessEnvironmentAsync({ base: { ...process.env, ...this.accountEnvironment, ...added } });
  }

  /** For a process that only looks something up. */
  async launchIn(projectPath: string): Promise<Launch> {
    const env = await this.environment((await this.#mayLoad(projectPath)) ? {} : WITHOUT_PROJECT);
    return { command: this.#options.command(), projectPath, env };
  }

  async shared(projectPath: string): Promise<Link> {
    return { server: await this.#shared(projectPath, await this.#mayLoad(projectPath)), projectPath };
  }

  /** A turn with tools has a server of its own, since a server's tools are those of all its sessions. */
  async forTurn(
    projectPath: string,
    options: TurnSendOptions,
    runtime: PreparedUtilityRuntime | undefined,
  ): Promise<OpenCodeServer> {
    const { sessionId } = options;
    const isolated = this.#isolated.get(sessionId);
    // Work on the side says nothing of what the user allows in the project.
    const loadsProject = await this.#mayLoad(projectPath, isolated ? undefined : options);
    if (!loadsProject) await this.#refuseUnavoidable(projectPath);
    const own = isolated && this.#pool.running(isolated.key);
    if (own) return own;
    if (!runtime && options.allowedPrograms === undefined) return this.#shared(projectPath, loadsProject);
    const purpose = await this.#purposeOfTurn(projectPath, loadsProject, runtime);
    this.#ahead.delete(sessionId);
    return this.#ensure(turnKey(sessionId), purpose, sessionId, runtime);
  }

  /** The server that `forTurn` would start now, for a turn whose words are still being written. */
  async startAhead(
    projectPath: string,
    sessionId: string,
    runtime: PreparedUtilityRuntime,
    isWanted: () => boolean,
  ): Promise<void> {
    if (await this.#options.programs.unallowed(OPENCODE_HARNESS_ID, projectPath)) return;
    const purpose = await this.#purposeOfTurn(projectPath, true, runtime);
    if (!isWanted()) return;
    this.#ahead.add(sessionId);
    await this.#ensure(turnKey(sessionId), purpose, sessionId, runtime);
  }

  /** The one that runs the session's turn, else any that is up in its project, else the shared one. */
  async forSession(projectPath: string, sessionId: string): Promise<Link> {
    const server = this.#own(sessionId) ?? this.#working(projectPath);
    return server ? { server, projectPath } : this.shared(projectPath);
  }

  /**
   * Any that runs, else one that ends with the deletions. The folder may be gone, which OpenCode needs for nothing but a
   * place to stand.
   */
  async forDeletion(givenPath: string, sessionId: string): Promise<Link> {
    clearTimeout(this.#deletionsEnd);
    const projectPath = existsSync(givenPath) ? givenPath : homedir();
    const running =
      this.#own(sessionId) ??
      this.#working(projectPath) ??
      this.#pool.running(sharedKey(true)) ??
      this.#pool.running(sharedKey(false));
    const purpose = { kind: 'isolated', projectPath, loadsProject: false } as const;
    return { server: running ?? (await this.#ensure(DELETIONS, purpose)), projectPath };
  }

  async startIsolated(key: string, projectPath: string): Promise<Link> {
    const loadsProject = await this.#mayLoad(projectPath);
    return { server: await this.#ensure(key, { kind: 'isolated', projectPath, loadsProject }), projectPath };
  }

  isolate(sessionId: string, key: string, projectPath: string): void {
    this.#isolated.set(sessionId, { key, projectPath });
  }

  /** Undefined unless the session is an isolated one. */
  isolatedFolder(sessionId: string): string | undefined {
    return this.#isolated.get(sessionId)?.projectPath;
  }

  async rulesOf(link: Link, agent: string): Promise<PermissionRule[]> {
    const byProject = this.#rules.get(link.server) ?? new Map<string, Map<string, PermissionRule[]>>();
    this.#rules.set(link.server, byProject);
    const rules = byProject.get(link.projectPath) ?? (await this.#options.protocol.agentRules(link));
    byProject.set(link.projectPath, rules);
    return rules.get(agent) ?? [];
  }

  stop(key: string): Promise<void> {
    return this.#pool.stop(key);
  }

  stopTurnServer(sessionId: string): Promise<void> {
    this.#ahead.delete(sessionId);
    return this.#pool.stop(turnKey(sessionId));
  }

  /** Stops what ran for this session alone, which is deleted. */
  async release(sessionId: string): Promise<void> {
    clearTimeout(this.#deletionsEnd);
    this.#deletionsEnd = setTimeout(() => void this.#pool.stop(DELETIONS), DELETIONS_APART_MS).unref();
    const isolated = this.#isolated.get(sessionId);
    this.#isolated.delete(sessionId);
    await Promise.all([isolated && this.#pool.stop(isolated.key), this.stopTurnServer(sessionId)]);
  }

  releaseProject(projectPath: string): Promise<void> {
    return this.#pool.stopUnused((purpose, idleMs) =>
      purpose.kind === 'shared' ? idleMs >= RECENT_USE_MS : purpose.projectPath === projectPath,
    );
  }

  stopAll(): Promise<void> {
    return this.#pool.stopAll();
  }

  /** For good. */
  close(): void {
    this.#isClosed = true;
    void this.#pool.stopAll();
  }

  #isAtWork(server: OpenCodeServer): boolean {
    return this.#options.turns.all().some((turn) => turn.server === server);
  }

  #own(sessionId: string): OpenCodeServer | undefined {
    const { server } = this.#options.turns.get(sessionId) ?? {};
    if (server?.isAvailable) return server;
    if (this.#ahead.has(sessionId)) return undefined;
    return this.#pool.running(this.#isolated.get(sessionId)?.key ?? turnKey(sessionId));
  }

  #working(projectPath: string): OpenCodeServer | undefined {
    return this.#options.turns.all().find((turn) => turn.projectPath === projectPath && turn.server?.isAvailable)
      ?.server;
  }

  async #purposeOfTurn(
    projectPath: string,
    loadsProject: boolean,
    runtime: PreparedUtilityRuntime | undefined,
  ): Promise<ServerPurpose> {
    const configuration = await stampOfConfiguration(await this.environment());
    return { kind: 'turn', projectPath, loadsProject, runtimeId: runtime?.id, configuration };
  }

  async #refuseUnavoidable(projectPath: string): Promise<void> {
    const found = await this.#options.programs.unallowed(OPENCODE_HARNESS_ID, projectPath);
    const reason = found && this.refusalWithout(projectPath, found.programs);
    if (reason) throw new Error(reason);
  }

  /** Why OpenCode does not start in a project unless these programs are allowed. */
  refusalWithout(projectPath: string, programs: readonly ProjectProgram[]): string | undefined {
    const { protocol } = this.#options;
    const isUnavoidable = ({ reads = '' }: ProjectProgram) =>
      /^(?:AGENTS|CLAUDE|CONTEXT)\.md$/.test(basename(reads)) &&
      (protocol.alwaysReadsInstructions || dirname(reads) !== projectPath);
    if (programs.some(isUnavoidable)) return unallowedPrograms(protocol.name);
    if (!protocol.alwaysLoadsPlugins) return undefined;
    const plugin = programs.find(
      ({ file, command }) =>
        /\.opencode\/plugins?\//.test(file) || /^(?:plugins?|package)=/.test(command) || command === UNREADABLE,
    );
    return (
      plugin &&
      `This version of OpenCode can't work here without running the plugin in ${plugin.file}. Allow it, update OpenCode, or pick a different agent.`
    );
  }

  #mayLoad(projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    return this.#options.programs.mayLoad(OPENCODE_HARNESS_ID, projectPath, turn);
  }

  #shared(projectPath: string, loadsProject: boolean): Promise<OpenCodeServer> {
    return this.#ensure(sharedKey(loadsProject), { kind: 'shared', projectPath, loadsProject });
  }

  #ensure(
    key: string,
    purpose: ServerPurpose,
    sessionId?: string,
    runtime?: PreparedUtilityRuntime,
  ): Promise<OpenCodeServer> {
    const { protocol, turns, askPermission } = this.#options;
    const command = this.#options.command();
    const { projectPath, loadsProject } = purpose;
    if (this.#isClosed) return Promise.reject(new Error('OpenCode is shutting down'));
    return this.#pool.ensure(key, purpose, async (signal) => {
      const overlay = runtime ? runtimeEnvironment(runtime) : {};
      const given = overlay[CONFIG_VARIABLE] ?? JSON.stringify(protocol.config([]));
      const config = loadsProject ? given : JSON.stringify({ ...fieldsOf(parseJson(given)), ...protocol.ownFiles });
      const env = await this.environment({
        ...overlay,
        [CONFIG_VARIABLE]:
          loadsProject || purpose.kind !== 'turn' ? config : await withProjectRules(config, projectPath),
        ...(!loadsProject && WITHOUT_PROJECT),
        ...(sessionId && { [OWNED_SESSION_MARKER]: sessionId }),
      });
      await removeAbandonedLocks(env);
      const place = projectPath === homedir() ? undefined : projectPath;
      const server = await OpenCodeServer.start({ name: protocol.name, command, projectPath: place, env, signal });
      this.observer?.watchProcess(sessionId, server.pid, `${command} serve`, projectPath);
      // One that has hung would be asked again and again. Whether a turn still works, others watch.
      server.client.onTimeout = () =>
        void server.client.isAlive().then((isAlive) => {
          if (!isAlive && !this.#isAtWork(server)) server.fail(`${protocol.name} stopped answering`);
        });
      void server.ended.then((reason) => {
        const failure = reason === undefined ? undefined : openCodeIssue(reason, reason);
        for (const turn of turns.all()) if (turn.server === server) turns.end(turn, failure);
      });
      await server.subscribe(protocol.eventRoute, protocol.eventReader({ turns, server, projectPath, askPermission }));
      if (!server.isAvailable) throw new Error(await server.ended);
      return server;
    });
  }
}

const sharedKey = (loadsProject: boolean): string => `shared:${loadsProject}`;
const turnKey = (sessionId: string): string => `turn:${sessionId}`;
