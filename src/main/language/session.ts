/*
 * Runs one language server as a child process and speaks JSON-RPC with it over its pipes. Bytes
 * from stdout pass through a frame reader to the peer, which hands the server's requests to
 * #answer and its notifications to #hear; what the peer sends goes out through #send. A broken
 * pipe, unreadable output or an exit all lead to stop, which takes effect once, fails the peer and
 * tells the owner. Diagnostics are gathered here, while the open documents, the warmed set and the
 * capabilities are only held for code outside the class.
 */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { pathToFileURL } from 'node:url';
import { errorText } from '../../lib/error-text.ts';
import { JSON_RPC_METHOD_NOT_FOUND, JsonRpcError, JsonRpcPeer } from '../../lib/formats/json-rpc-peer.ts';
import { lastText } from '../../lib/text-bounds.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeProgress } from '../../lib/types/ide.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { stopProcessGroup } from '../base/process-group-stop.ts';
import { documentKey } from './document-key.ts';
import { FrameReader, frameOf } from './frames.ts';
import { MAX_BYTES, REQUEST_TIMEOUT_MS } from './limits.ts';

const KEPT_ERROR_OUTPUT = 2_000;
const MAX_DIAGNOSTICS = 2_000;
const KILL_AFTER_MS = 1_000;
/** What a server wrote as it ended may still wait in the pipe. */
const LAST_OUTPUT_MS = 100;

/**
 * Calls that a session makes to its owner. A server that exits by itself gives exited before
 * stopped; after a call to stop it is the other way round, as the process still needs time to end.
 * A program that cannot be spawned gives stopped without started.
 */
export interface SessionEvents {
  started(pid: number): void;
  exited(pid: number): void;
  progress(progress: IdeProgress): void;
  stopped(): void;
}

export interface SessionOptions {
  /** The workspace that the server looks after. */
  root: string;
  command: string;
  env: NodeJS.ProcessEnv;
  definition: IdeLanguageServer;
  events: SessionEvents;
}

/** One running language server. Once stopped it stays so. */
export class Session {
  readonly root: string;
  readonly definition: IdeLanguageServer;
  /** Tells whether the user has changed the definition since. */
  readonly configurationKey: string;
  /** What the server holds of each open document. */
  readonly documents = new Map<string, { text: string; version: number }>();
  /** By `documentKey`: servers write one address in several ways. */
  readonly diagnostics = new Map<string, readonly UnknownRecord[]>();
  /** Whose diagnostics came after the last text, by the same key: older ones tell places of an older text. */
  readonly diagnosed = new Set<string>();
  readonly warmed = new Set<string>();
  capabilities: UnknownRecord = {};
  /** Takes the edits that a command asks for while it runs. */
  applyEditHandler: ((edit: unknown) => void) | undefined;
  readonly #events: SessionEvents;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #peer: JsonRpcPeer;
  #stopped = false;
  #failure = '';
  #errorOutput = '';
  #killTimer: NodeJS.Timeout | undefined;

  constructor({ root, command, env, definition, events }: SessionOptions) {
    this.root = root;
    this.definition = definition;
    // The text depends on the order of the fields too, so the same settings in another order count
    // as a change.
    this.configurationKey = JSON.stringify(definition);
    this.#events = events;
    // The peer is built before the child exists but sends through it, so nothing may be requested
    // until spawn has returned.
    this.#peer = new JsonRpcPeer({
      name: 'Language server',
      send: (message) => this.#send(message),
      onRequest: (method, params) => this.#answer(method, isRecord(params) ? params : {}),
      onNotification: (method, params) => this.#hear(method, isRecord(params) ? params : {}),
      // The cancellation lets the server drop work whose answer nobody awaits any more.
      onTimeout: (id, method) => {
        this.notify('$/cancelRequest', { id });
        return new Error(`The language server did not answer ${method} in time`);
      },
    });
    // With a group of its own, whatever the server starts ends with it.
    this.#child = spawn(command, definition.args, {
      cwd: root,
      env,
      stdio: ['pipe', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    // Must happen in the same tick as spawn: its events come later, and an error event without a
    // listener would be thrown.
    this.#follow(this.#child);
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  /** Why it has stopped, as far as it said. */
  get stopMessage(): string {
    return `Language server stopped. ${this.#failure || this.#errorOutput.trim() || 'Verify its installation in Settings > IDE Mode.'}`;
  }

  request(method: string, params: unknown, timeoutMs = REQUEST_TIMEOUT_MS): Promise<unknown> {
    return this.#peer.request(method, params, timeoutMs);
  }

  /** A server that takes nothing in misses it; the next request says so. */
  notify(method: string, params: unknown): boolean {
    try {
      this.#peer.notify(method, params);
      return true;
    } catch {
      return false;
    }
  }

  /** An answer may be empty because the server could not load what the project needs. */
  explainEmptyResult(): void {
    // Returns quietly unless the kept error output names a missing package or module. The detail
    // runs from the first match to the end of its line, so "Error: Cannot find module 'x'" is
    // quoted without the stack lines below it.
    if (!/Cannot find (?:package|module)/.test(this.#errorOutput)) return;
    const detail = /(?:Error|Cannot find (?:package|module)).*/.exec(this.#errorOutput)?.[0];
    throw new Error(
      `Project dependencies could not be loaded. ${detail ?? this.#errorOutput.slice(-1_000)} Install this project's dependencies, then retry IDE Mode.`,
    );
  }

  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    const { pid, exitCode, signalCode } = this.#child;
    // Without a pid the program never started, and with an exit code or signal it has already
    // ended; its number may then belong to another process, so neither case is signalled. The
    // timer is unreferenced and does not keep the app alive.
    if (pid !== undefined && exitCode === null && signalCode === null) {
      stopProcessGroup(pid, 'SIGTERM');
      this.#killTimer = setTimeout(() => stopProcessGroup(pid, 'SIGKILL'), KILL_AFTER_MS).unref();
    }
    this.#peer.fail(new Error(this.stopMessage));
    this.#events.stopped();
  }

  #follow(child: ChildProcessWithoutNullStreams): void {
    const frames = new FrameReader(8 * MAX_BYTES, (message) => this.#receive(message));
    child.stdout.on('data', (chunk: Buffer) => {
      // Output that arrives after the stop is dropped, so a stopped session changes no diagnostics
      // and reports no progress.
      if (this.#stopped) return;
      try {
        frames.push(chunk);
      } catch (error) {
        this.#fail(`It answered what nobody can read: ${errorText(error)}`);
      }
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // Cut with each chunk, so a talkative server cannot fill the memory; the end is kept because
      // it tells most about an exit.
      this.#errorOutput = lastText(this.#errorOutput + text, KEPT_ERROR_OUTPUT);
    });
    // A broken pipe says nothing about its cause. The wait gives the last error output and the
    // exit a chance to explain it before the stop message is made.
    child.stdin.on('error', () => setTimeout(() => this.stop(), LAST_OUTPUT_MS));
    child.on('error', (error) => this.#fail(error.message));
    child.on('spawn', () => this.#events.started(child.pid ?? 0));
    child.on('exit', (code) => {
      clearTimeout(this.#killTimer);
      // Helpers that ignored the request would go on without it.
      if (child.pid !== undefined) stopProcessGroup(child.pid, 'SIGKILL');
      this.#events.exited(child.pid ?? 0);
      // Runs when the pipes close or after 100 ms, whichever is first, since a helper may hold
      // them open. When both happen the second call changes nothing: the first reason stays and
      // stop returns at once.
      const end = (): void => this.#fail(`Exited with code ${code}. ${this.#errorOutput.trim()}`.trim());
      child.once('close', end);
      setTimeout(end, LAST_OUTPUT_MS);
    });
  }

  /**
   * The first reason wins, because later ones mostly follow from it. It has to be stored before
   * stop, which builds the error for the peer from it.
   */
  #fail(reason: string): void {
    this.#failure ||= reason;
    this.stop();
  }

  #send(message: UnknownRecord): void {
    // Counts what is still buffered because the server does not read. Beyond the limit a message
    // with a method, a request or notification, is refused by throwing, which notify turns into
    // false. An answer has no method and no caller to tell, so the session ends instead.
    if (this.#child.stdin.writableLength <= 4 * MAX_BYTES) {
      this.#child.stdin.write(frameOf(message));
      return;
    }
    if (message['method'] !== undefined) throw new Error('Language server is busy');
    // It would wait for this answer for good.
    this.#fail('It takes no answers');
  }

  #receive(message: unknown): void {
    const error = isRecord(message) ? message['error'] : undefined;
    // An error such as { code: 1, message: '' } would tell the user nothing, so a plain text takes
    // its place.
    const isSilent = isRecord(error) && !error['message'];
    this.#peer.receive(isSilent ? { ...(message as UnknownRecord), error: 'Language server error' } : message);
  }

  #answer(method: string, params: UnknownRecord): unknown {
    switch (method) {
      case 'workspace/configuration':
        // The server matches values to its items by position, so each item needs one, if only
        // null.
        return Array.isArray(params['items']) ? params['items'].map((item: unknown) => this.#setting(item)) : [];
      case 'workspace/workspaceFolders':
        return [{ uri: pathToFileURL(this.root).href, name: this.root }];
      case 'workspace/applyEdit':
        this.applyEditHandler?.(params['edit']);
        return { applied: true };
      case 'client/registerCapability':
      case 'window/workDoneProgress/create':
        return null;
      default:
        throw new JsonRpcError(method, JSON_RPC_METHOD_NOT_FOUND, 'This editor does not support that request');
    }
  }

  /**
   * Walks the settings along a dotted section: with { a: { b: 1 } }, "a.b" gives 1 and "a.c" gives
   * null, and once null it stays null for the remaining keys. Only own keys count, so
   * "constructor" finds nothing. An item without a section gets all settings.
   */
  #setting(item: unknown): unknown {
    const { settings } = this.definition;
    const section = isRecord(item) ? item['section'] : undefined;
    if (typeof section !== 'string') return settings;
    let value: unknown = settings;
    for (const key of section.split('.')) value = isRecord(value) && Object.hasOwn(value, key) ? value[key] : null;
    return value;
  }

  #hear(method: string, params: UnknownRecord): void {
    if (method === '$/progress') this.#reportProgress(params);
    const { uri, diagnostics } = params;
    if (method !== 'textDocument/publishDiagnostics' || typeof uri !== 'string' || !Array.isArray(diagnostics)) return;
    this.diagnosed.add(documentKey(uri));
    // Each message replaces the whole list of its document, so an empty one clears it. The cut
    // comes before the filter: entries that are no records use up places within the limit.
    this.diagnostics.set(documentKey(uri), diagnostics.slice(0, MAX_DIAGNOSTICS).filter(isRecord));
  }

  #reportProgress({ token, value }: UnknownRecord): void {
    // Tokens may be numbers or strings; 7 and "7" become the same id here.
    const id = typeof token === 'number' ? String(token) : token;
    if (typeof id !== 'string' || id === '' || id.length > 200 || !isRecord(value)) return;
    const { kind, percentage } = value;
    if (kind !== 'begin' && kind !== 'report' && kind !== 'end') return;
    const words = (each: unknown): string => (typeof each === 'string' ? each.trim().slice(0, 300) : '');
    const [title, message] = [words(value['title']), words(value['message'])];
    // Empty texts are left out instead of sent as blanks. A percentage of 104.6 becomes 100 and -3
    // becomes 0, while NaN is omitted.
    this.#events.progress({
      serverId: this.definition.id,
      name: this.definition.name,
      root: this.root,
      token: id,
      kind,
      ...(title && { title }),
      ...(message && { message }),
      ...(typeof percentage === 'number' &&
        Number.isFinite(percentage) && { percentage: Math.min(100, Math.max(0, Math.round(percentage))) }),
    });
  }
}
