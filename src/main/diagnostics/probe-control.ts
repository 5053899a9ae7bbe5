/*
 * Turns JSON files dropped into one folder into calls on the host, and writes each outcome back as
 * a response file. A watcher starts a drain, which hands each new request file to handleFile; that
 * reads it, claims it by renaming, has it run and removes it. Parsing decides what counts as a
 * request, so perform can rely on the fields that its action needs. Several app instances may
 * watch the same folder: the rename decides between them, and within one process the set of
 * handled names prevents double work.
 */
import { type FSWatcher, mkdirSync, watch } from 'node:fs';
import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { SAFE_ENTITY_ID } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { atomicWrite } from '../base/stored-files.ts';

/** Below the configuration root. */
const PROBE_CONTROL_DIRECTORY = 'probe-control';
/**
 * Marks the app's own files, so that a drain does not take an answer for a request.
 */
const RESPONSE_PREFIX = 'response-';
const ACTIONS = ['send', 'answer', 'cards', 'hosts', 'move', 'transfer'] as const;
/** A request may be looked at while it is still being written. */
const WRITING_MS = 200;

type ProbeAction = (typeof ACTIONS)[number];

interface ProbeRequest {
  id: string;
  action: ProbeAction;
  projectId: string;
  threadId: string;
  /** The only process that may answer. */
  targetPid?: number;
  text?: string;
  requestId?: string;
  answers?: unknown[][];
}

interface PermissionCard {
  requestId: string;
  permission: string;
  risk: string;
  reason: string;
}

interface QuestionCard {
  requestId: string;
  questions: readonly { prompt: string; options?: readonly unknown[] }[];
}

export interface ProbeControlHost {
  configRoot: string;
  getThread(projectId: string, threadId: string): Promise<Thread | null | undefined>;
  sendPrompt(projectId: string, threadId: string, settings: ThreadSettings, text: string): Promise<unknown>;
  permissionCards(projectId: string, threadId: string): readonly PermissionCard[];
  questionCards(projectId: string, threadId: string): readonly QuestionCard[];
  allowOnce(projectId: string, requestId: string): Promise<void>;
  answerQuestion(projectId: string, threadId: string, requestId: string, answers: unknown[][]): Promise<void>;
  moveSessionToNewHost(projectId: string, threadId: string): Promise<unknown>;
  /** The processes that hold sessions of the Pi agent. */
  readHosts(): { pids: number[]; sessions: { sessionId: string; hostPid: number }[] } | Promise<unknown>;
  transferToThisInstance(projectId: string, threadId: string): Promise<unknown>;
}

interface ProbeControl {
  stop(): void;
}

/** Lets the program that started this launch steer it through files. Null unless the launch was started for that. */
export function installProbeControl(
  host: ProbeControlHost,
  environment: NodeJS.ProcessEnv = process.env,
): ProbeControl | null {
  if (environment['RERORUV_PROBE_CONTROL'] !== '1') return null;
  const directory = join(host.configRoot, PROBE_CONTROL_DIRECTORY);
  let watcher: FSWatcher;
  // Names taken up in this launch. A name stays here once its file is done, so a later request
  // needs a fresh file name.
  const handled = new Set<string>();
  let armed = true;
  // Watch events can start several drains at once; each works through its own names one after
  // another.
  const drain = async (): Promise<void> => {
    const names = await readdir(directory).catch(() => []);
    for (const name of names) {
      if (!armed) return;
      if (!name.endsWith('.json') || name.startsWith(RESPONSE_PREFIX) || handled.has(name)) continue;
      // Entered before the first await, or a second drain would take up the same file.
      handled.add(name);
      // A request for another process is looked at again on the next event.
      if (!(await handleFile(host, directory, name))) handled.delete(name);
    }
  };
  try {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    watcher = watch(directory, { persistent: false }, () => void drain());
    watcher.on('error', (error) => Logger.error('Probe control lost sight of its directory:', error));
  } catch (error) {
    Logger.error('Probe control could not create its directory:', error);
    return null;
  }
  // Picks up requests that were written before the watcher stood.
  void drain();
  Logger.info('Probe control armed', { directory });
  return {
    stop() {
      // A drain under way finishes its current file and then stops.
      armed = false;
      watcher.close();
    },
  };
}

/** False for a request that is meant for another process. */
async function handleFile(host: ProbeControlHost, directory: string, name: string): Promise<boolean> {
  const path = join(directory, name);
  try {
    const request = parseRequest(await readWritten(path));
    // Checked before the rename, so that a file for another process keeps the name under which
    // that process looks for it.
    if (request?.targetPid !== undefined && request.targetPid !== process.pid) return false;
    // Several instances may see it; who moves it away first has it.
    const claimed = `${path}.${process.pid}`;
    // The claimed name no longer ends in .json, so drains pass it over: 5.json becomes 5.json.42
    // in process 42.
    await rename(path, claimed);
    if (request) await run(host, request, directory);
    await rm(claimed, { force: true });
  } catch (error) {
    // ENOENT is the ordinary loss of that race: another instance renamed the file first.
    if (errorCode(error) !== 'ENOENT') Logger.error('Probe control could not read a request:', error);
  }
  return true;
}

async function readWritten(path: string): Promise<string> {
  let text = await readFile(path, 'utf8');
  // Goes on reading until the text makes a valid request, or until two reads 200 ms apart are
  // equal. Text that stays invalid is returned as it is, and its file is then removed without an
  // answer.
  while (!parseRequest(text)) {
    await pause(WRITING_MS);
    const next = await readFile(path, 'utf8');
    if (next === text) break;
    text = next;
  }
  return text;
}

/** Its id names the answer's file, so it is a plain file name. */
export function parseRequest(text: string): ProbeRequest | null {
  const value = parseRecord(text);
  if (!value) return null;
  const { id, projectId, threadId, targetPid, text: prompt, requestId, answers } = value;
  const action = ACTIONS.find((candidate) => candidate === value.action);
  // Both projectId and threadId are required for every action, even for hosts, which does not use
  // them.
  if (!action || !isText(id) || id.length > 200 || !SAFE_ENTITY_ID.test(id) || !isText(projectId) || !isText(threadId))
    return null;
  const request: ProbeRequest = {
    id,
    action,
    projectId,
    threadId,
    ...(typeof targetPid === 'number' && { targetPid }),
  };
  if (action === 'send') return isText(prompt) ? { ...request, text: prompt } : null;
  if (action !== 'answer') return request;
  // Entries that are no lists are dropped: [['a'], 'junk'] becomes [['a']]. With none left the
  // request is invalid, also when it is meant for a permission card, which ignores the answers.
  const lists = Array.isArray(answers) ? answers.filter((entry): entry is unknown[] => Array.isArray(entry)) : [];
  return isText(requestId) && lists.length > 0 ? { ...request, requestId, answers: lists } : null;
}

/** Never rejects: what goes wrong is the answer. */
export async function run(host: ProbeControlHost, request: ProbeRequest, directory: string): Promise<void> {
  const { id, action } = request;
  let response: Record<string, unknown>;
  try {
    const result = await perform(host, request);
    response = { id, action, ok: true, ...(result !== undefined && { result }) };
  } catch (error) {
    response = { id, action, ok: false, error: errorText(error) };
    Logger.error('Probe control request failed:', { action }, error);
  }
  // A failed write is only logged, so handleFile still goes on to remove the claimed request.
  await atomicWrite(join(directory, `${RESPONSE_PREFIX}${id}.json`), JSON.stringify(response)).catch((error: unknown) =>
    Logger.error('Probe control could not write its answer:', error),
  );
}

async function perform(
  host: ProbeControlHost,
  { action, projectId, threadId, text = '', requestId = '', answers = [] }: ProbeRequest,
): Promise<unknown> {
  switch (action) {
    case 'send': {
      const settings = (await host.getThread(projectId, threadId))?.settings;
      if (!settings) throw new Error('The thread has no settings to send with.');
      await host.sendPrompt(projectId, threadId, settings, text);
      return undefined;
    }
    case 'answer': {
      // Permission cards are looked through first: an id found there is allowed once, whatever the
      // answers say, and any other id goes to the questions.
      const isPermission = host.permissionCards(projectId, threadId).some((card) => card.requestId === requestId);
      await (isPermission
        ? host.allowOnce(projectId, requestId)
        : host.answerQuestion(projectId, threadId, requestId, answers));
      return undefined;
    }
    case 'cards':
      return [
        ...host.permissionCards(projectId, threadId).map((card) => ({ kind: 'permission', ...card })),
        ...host.questionCards(projectId, threadId).map((card) => ({
          kind: 'question',
          requestId: card.requestId,
          questions: card.questions.map(({ prompt, options = [] }) => ({ prompt, options })),
        })),
      ];
    case 'hosts':
      return host.readHosts();
    case 'move':
      return host.moveSessionToNewHost(projectId, threadId);
    case 'transfer':
      return host.transferToThisInstance(projectId, threadId);
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
