/*
 * Runs language servers and shares each one among the editors that need it. sessionFor picks a
 * workspace folder for the file, then joins the start recorded for that folder, permission and
 * definition, or begins one that resolves once the server has answered initialize. The holds in
 * owners are entered from outside the class; closeOwner reads them to close documents, takes the
 * editor off the servers and stops one whose last user is gone. An entry leaves the running map
 * when its start fails or its session reports that it stopped.
 */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { errorText } from '../../lib/error-text.ts';
import type { IdeLanguageMapping, IdeLanguageServer } from '../../lib/types/app-config.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { isInside } from '../base/contained-path.ts';
import { documentKey } from './document-key.ts';
import { resolveIdeExecutable } from './executables.ts';
import { optionsWithoutProjectCode } from './project-code.ts';
import { Session, type SessionEvents } from './session.ts';

/**
 * Servers that are still starting count too. The error in sessionFor spells this number out, so
 * the two change together.
 */
const MAX_SESSIONS = 8;
const MAX_CLIMB = 64;

export interface Selection {
  server: IdeLanguageServer;
  mapping: IdeLanguageMapping;
}

export class MissingServerError extends Error {}

/** What an editor uses of a server. Without a document it only keeps the server for its return. */
export interface Hold {
  session: Session;
  uri?: string;
}

/** The servers for a file, those first that know its ending most exactly. */
export function selectDefinitions(path: string, servers: readonly IdeLanguageServer[]): Selection[] {
  const name = path.toLowerCase();
  // Sorting is stable, so servers whose endings are equally long keep the order of the settings.
  return servers
    .filter(({ enabled }) => enabled)
    .flatMap((server): Selection[] => {
      // For `a.d.ts`, a server with both `.ts` and `.d.ts` gets the mapping of `.d.ts`. Only the
      // path is lowered, so an extension matches only if it is written in lower case.
      const [mapping] = server.languages
        .filter(({ extension }) => name.endsWith(extension))
        .toSorted((one, other) => other.extension.length - one.extension.length);
      return mapping ? [{ server, mapping }] : [];
    })
    .toSorted((one, other) => other.mapping.extension.length - one.mapping.extension.length);
}

/** A server that starts or runs, and the editors for which it does. */
interface Running {
  start: Promise<Session>;
  users: Set<string>;
  /**
   * Set before the server has answered initialize, so that a server can be stopped while it
   * starts.
   */
  session?: Session;
  /**
   * True once the start has succeeded; until then neither an editor's move to another document nor
   * the need for room ends the server.
   */
  isReady: boolean;
}

/** The running servers, and who uses them. */
export class LanguageSessions {
  readonly owners = new Map<string, readonly Hold[]>();
  readonly #running = new Map<string, Running>();
  /**
   * The stopped event is left out because each start supplies its own, which removes the entry
   * from the running map.
   */
  readonly #events: Omit<SessionEvents, 'stopped'>;

  constructor(events: Omit<SessionEvents, 'stopped'>) {
    this.#events = events;
  }

  /** Those that have a process. */
  get live(): Session[] {
    return [...this.#running.values()].flatMap(({ session }) => session ?? []);
  }

  /** The server of one definition for an editor's file, started unless it runs. Editors share one start. */
  async sessionFor(
    owner: string,
    root: string,
    path: string,
    env: NodeJS.ProcessEnv,
    definition: IdeLanguageServer,
    runsProjectCode: boolean,
  ): Promise<Session> {
    const workspace = workspaceRoot(root, path, definition.rootMarkers);
    if (!(await stat(workspace)).isDirectory())
      throw new Error(`Language server workspace is not a directory: ${workspace}`);
    // Permission is part of the key because it changes the environment and options of the process,
    // which can't be altered later. A changed definition likewise gets a new server. The
    // environment is not part of it: a running server keeps the one it started with.
    const key = `${workspace}\0${runsProjectCode}\0${JSON.stringify(definition)}`;
    const known = this.#running.get(key);
    if (known) {
      known.users.add(owner);
      return known.start;
    }
    if (this.#running.size >= MAX_SESSIONS && !this.#stopUnused())
      throw new Error('IDE Mode supports eight active language servers. Close unused editors first.');
    // Nothing is awaited between the lookup and the entry in the map, so two editors that ask at
    // once can't both start a server.
    const started = Promise.withResolvers<Session>();
    const running: Running = { start: started.promise, users: new Set([owner]), isReady: false };
    this.#running.set(key, running);
    const forget = (): void => {
      // A late stop of an old server must not remove a newer one that has taken the same key.
      if (this.#running.get(key) === running) this.#running.delete(key);
    };
    try {
      const session = await this.#start(root, workspace, env, definition, runsProjectCode, running, forget);
      running.isReady = true;
      started.resolve(session);
    } catch (error) {
      // The entry goes before the waiting editors hear of the failure, so that another try starts
      // afresh.
      forget();
      started.reject(error);
    }
    return started.promise;
  }

  /**
   * Lets go of what an editor holds, and ends the servers that nobody else uses. An editor that goes on to another
   * document names it, and the servers it keeps.
   */
  closeOwner(owner: string, keep?: ReadonlySet<Session>, nextUri?: string): void {
    const holds = this.owners.get(owner) ?? [];
    // Removed before the others are gathered, or the editor's own holds would count as shared and
    // no document would be closed.
    this.owners.delete(owner);
    const others = [...this.owners.values()].flat();
    for (const { session, uri } of holds) {
      const isShared = others.some((other) => other.session === session && other.uri === uri);
      const goesOn = keep?.has(session) === true && uri === nextUri;
      if (uri !== undefined && !goesOn && !isShared) closeDocument(session, uri);
    }
    for (const { users, session, isReady } of this.#running.values()) {
      // The next document may wait for one that starts.
      if (keep && (!isReady || !session || keep.has(session))) continue;
      // A server that has no session yet can't be stopped here. Its start finds the empty set of
      // users and gives up.
      if (users.delete(owner) && users.size === 0) session?.stop();
    }
  }

  stopAll(): void {
    for (const session of this.live) session.stop();
  }

  /** One that an editor only keeps for its return makes room for one that is needed now. */
  #stopUnused(): boolean {
    // The map keeps the order of insertion, so the unused server that was started first goes
    // first.
    const unused = [...this.#running.values()].find(({ session, isReady }) => isReady && session?.documents.size === 0);
    unused?.session?.stop();
    return unused !== undefined;
  }

  async #start(
    root: string,
    workspace: string,
    env: NodeJS.ProcessEnv,
    definition: IdeLanguageServer,
    runsProjectCode: boolean,
    running: Running,
    forget: () => void,
  ): Promise<Session> {
    const own = Object.fromEntries(
      Object.entries(definition.env).map(([name, value]) => [name, withVariables(value, env)]),
    );
    // The workspace comes before the root, so a package's own tools win over those of the whole
    // project.
    const bins = [workspace, root].map((folder) => join(folder, 'node_modules/.bin'));
    const plain = { ...env, ...own };
    const withProject = { ...plain, PATH: [...bins, plain['PATH']].filter(Boolean).join(delimiter) };
    const environment = runsProjectCode ? withProject : plain;
    const { name, command, settings } = definition;
    // The second look includes the project's folders even without permission. A server found only
    // there is then refused by optionsWithoutProjectCode as project code, where it would otherwise
    // be reported as not installed.
    const executable =
      (await resolveIdeExecutable(command, environment, workspace)) ??
      (await resolveIdeExecutable(command, withProject, workspace));
    if (!executable)
      throw new MissingServerError(
        `Language server ${name} is not installed or its executable is unavailable. Open Settings > IDE Mode and install ${name}, or configure an absolute executable path. Searched managed tools, project/PATH directories and Neovim Mason installations.`,
      );
    const options = runsProjectCode
      ? definition.initializationOptions
      : optionsWithoutProjectCode(root, executable, definition);
    // The last editor may have closed during the search for the executable, and a process started
    // now would have no user to end it.
    if (running.users.size === 0) throw new Error('The editor has closed');
    const events = { ...this.#events, stopped: forget };
    const session = new Session({ root: workspace, command: executable, env: environment, definition, events });
    running.session = session;
    try {
      const answer = await session.request('initialize', initializeParameters(workspace, options));
      // An answer without capabilities counts as a server that offers nothing, since offers looks
      // each one up in this record.
      session.capabilities = isRecord(answer) && isRecord(answer['capabilities']) ? answer['capabilities'] : {};
    } catch (error) {
      session.stop();
      throw new Error(`Cannot start ${command}. Install it locally or on PATH. ${errorText(error)}`, { cause: error });
    }
    // The protocol wants this after the answer to initialize and before other notifications.
    session.notify('initialized', {});
    session.notify('workspace/didChangeConfiguration', { settings });
    return session;
  }
}

function closeDocument(session: Session, uri: string): void {
  // A document that is not open on this server, or was closed before, sends no second didClose.
  if (!session.documents.delete(uri)) return;
  session.diagnostics.delete(documentKey(uri));
  session.warmed.delete(uri);
  if (!session.stopped) session.notify('textDocument/didClose', { textDocument: { uri } });
}

/** The nearest folder above the file that holds one of the markers; the project's own when none does. */
function workspaceRoot(root: string, path: string, markers: readonly string[]): string {
  if (markers.length === 0) return root;
  let folder = dirname(path);
  // With the root `/p` and a marker in `/p/a`, the file `/p/a/b/x.ts` yields `/p/a`. A file
  // outside the root, or one with no marker within 64 folders, yields the root.
  for (let step = 0; step < MAX_CLIMB && isInside(root, folder); step += 1) {
    if (markers.some((marker) => existsSync(join(folder, marker)))) return folder;
    if (folder === root) break;
    folder = dirname(folder);
  }
  return root;
}

function withVariables(value: string, env: NodeJS.ProcessEnv): string {
  // Only the form with braces is replaced. A variable that is set but empty is accepted; one that
  // is not set fails the start. The function also keeps a `$&` within a value from being read as a
  // replacement pattern.
  return value.replace(/\$\{([A-Za-z_]\w*)\}/g, (_, name: string) => {
    const known = env[name];
    if (known === undefined) throw new Error(`Environment variable ${name} is not set`);
    return known;
  });
}

function initializeParameters(root: string, initializationOptions: UnknownRecord): unknown {
  // The same folder is given as rootUri and as the one workspace folder, since servers differ in
  // which they read.
  const uri = pathToFileURL(root).href;
  return {
    processId: process.pid,
    rootUri: uri,
    workspaceFolders: [{ uri, name: root }],
    initializationOptions,
    capabilities: {
      general: { positionEncodings: ['utf-16'] },
      window: { workDoneProgress: true },
      workspace: { configuration: true, workspaceFolders: true, applyEdit: true },
      textDocument: {
        hover: { contentFormat: ['plaintext', 'markdown'] },
        definition: { linkSupport: true },
        completion: {
          completionItem: {
            // Some servers offer nothing to an editor without snippets; theirs become plain text here.
            snippetSupport: true,
            documentationFormat: ['plaintext', 'markdown'],
            labelDetailsSupport: true,
            resolveSupport: { properties: ['documentation', 'detail', 'additionalTextEdits'] },
            insertReplaceSupport: true,
          },
          contextSupport: true,
        },
        codeAction: {
          codeActionLiteralSupport: {
            codeActionKind: {
              valueSet: [
                'quickfix',
                'refactor',
                'refactor.extract',
                'refactor.inline',
                'refactor.rewrite',
                'source',
                'source.addMissingImports',
                'source.organizeImports',
                'source.fixAll',
              ],
            },
          },
          isPreferredSupport: true,
          disabledSupport: true,
          dataSupport: true,
          resolveSupport: { properties: ['edit'] },
        },
        publishDiagnostics: { versionSupport: false },
        synchronization: { dynamicRegistration: false, didSave: false },
      },
    },
  };
}
