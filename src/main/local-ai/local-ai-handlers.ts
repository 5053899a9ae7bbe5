/*
 * Registers the channels through which a page detects and installs engines, reads logs, probes and
 * stops servers, and finds, adopts, picks or reveals models. Arguments arrive as unknown values
 * and are narrowed by the small guards at the end before a service sees them. A bad host, port,
 * reference or path gets an ordinary answer such as null, false or a not-ready probe, whereas an
 * overlong server id throws. Lasting state belongs to the services in the context; `readLog` also
 * sets up a follower that goes on pushing text to the sender after the answer.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import {
  isLlamaCppHostValid,
  isLlamaCppPortValid,
  llamaCppBaseUrl,
  localAiModelCopy,
  localAiPtyId,
  MAX_MODEL_PATH,
  MAX_MODEL_REFERENCE,
} from '../../lib/local-ai/server-entry.ts';
import type { LocalAiEngine } from '../../lib/types/local-ai.ts';
import { requireString } from '../../lib/validation.ts';
import type { External } from '../../shell/external.ts';
import type { Shell } from '../../shell/index.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { LlamaRuntimeService } from './llama/llama-runtime-service.ts';
import type { RuntimeInstall } from './llama/runtime-install.ts';
import type { ModelAdoption } from './models/model-adoption.ts';
import { resolveModelLocation } from './models/model-location.ts';
import { inspectLocalAiRepo } from './models/repo-inspection.ts';
import { detectLocalAiRuntimes } from './servers/engine-discovery.ts';
import { stopLocalAiServer } from './servers/engine-processes.ts';
import type { LocalAiLogs } from './servers/local-ai-logs.ts';
import { notReady, probeLocalAiServer } from './servers/server-probe.ts';

/**
 * Counted in UTF-16 units: an id of 128 passes, one of 129 throws.
 */
const MAX_ENTRY_ID = 128;

export interface LocalAiHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  external: External;
  logs: LocalAiLogs;
  adoption: ModelAdoption;
  llama: Pick<LlamaRuntimeService, 'status'>;
  install: Pick<RuntimeInstall, 'start' | 'cancel'>;
  /** Whether a terminal's program still runs. */
  hasPtySession(id: string): boolean;
}

/** What the settings of local models learn and do: the servers themselves run in the user's terminals. */
export function registerLocalAiIpc({
  ipc,
  shell,
  external,
  logs,
  adoption,
  llama,
  install,
  hasPtySession,
}: LocalAiHandlerContext): void {
  ipc.handle('localAi:detect', async () => detectLocalAiRuntimes(await llama.status(true)));
  ipc.handle('localAi:getRuntime', () => llama.status(true));
  ipc.handle('localAi:installRuntime', () => install.start());
  ipc.handle('localAi:cancelInstall', () => install.cancel());
  ipc.handle('localAi:inspectRepo', (_event, repository) =>
    inspectLocalAiRepo(requireString(repository, 'Repository')),
  );

  // Answers with the log's last lines and, when asked to follow, decides where further text comes
  // from. Source 'pty' means that the terminal itself delivers it, 'file' that it comes from the
  // log. Followed text goes out on the terminal's own data channel, so a page listens in one place
  // for both.
  ipc.handle('localAi:readLog', async ({ sender }, id, follow) => {
    const entryId = requireEntryId(id);
    const terminal = localAiPtyId(entryId);
    const path = logs.pathOf(entryId);
    const lines = await logs.tail(entryId);
    // Runs on each call, before either early return. A read without `follow` thus ends an earlier
    // follower, and a row whose terminal runs again doesn't get the same text from both the file
    // and the terminal.
    logs.unfollow(entryId);
    // Strictly `true`: another truthy value from the page counts as a plain read.
    if (follow !== true) return { source: 'file', lines, path };
    if (hasPtySession(terminal)) return { source: 'pty', lines: [], path };
    await logs.follow(entryId, (text) => sendToRenderer(sender, `pty:data:${terminal}`, text));
    return { source: 'file', lines, path };
  });

  ipc.handle('localAi:probe', async (_event, host, port, runtime) => {
    // The host is checked first, so a call with both values wrong reports the host. Both must hold
    // before they are joined into a base URL.
    if (!isHost(host)) return notReady('The host is not valid');
    if (!isPort(port)) return notReady('The port is not valid');
    return probeLocalAiServer(llamaCppBaseUrl(host, port), port, readRuntime(runtime));
  });
  // An invalid port answers false without looking for any process.
  ipc.handle('localAi:stopServer', async (_event, port, runtime) =>
    isPort(port) ? stopLocalAiServer(port, readRuntime(runtime)) : false,
  );

  // Null stands both for arguments that fail the checks and for a model whose place can't be told,
  // so a page can't tell the two apart.
  ipc.handle('localAi:locateModel', async (_event, reference, host, port, runtime) => {
    if (!isReference(reference) || !isHost(host) || !isPort(port)) return null;
    return resolveModelLocation({ baseUrl: llamaCppBaseUrl(host, port), runtime: readRuntime(runtime), reference });
  });
  ipc.handle('localAi:adoptModel', async (_event, reference, path) =>
    isReference(reference) && isModelPath(path) ? adoption.adoptLocalAiModel(reference, path) : null,
  );
  ipc.handle('localAi:adoptCachedModelPath', async (_event, path) =>
    isModelPath(path) ? adoption.adoptCachedModelPath(path) : null,
  );

  ipc.handle('localAi:pickModel', async (_event, value) => {
    const runtime = readRuntime(value);
    // An MLX model is a folder with its config and weights, so a folder is chosen there; llama.cpp
    // loads a single file.
    const chosen = await shell.dialogs.showOpen({
      title: localAiModelCopy(runtime).pickTitle,
      ...(runtime === 'mlx'
        ? { choose: 'folder' }
        : {
            choose: 'file',
            filters: [
              { name: 'GGUF models', extensions: ['gguf'] },
              { name: 'All Files', extensions: ['*'] },
            ],
          }),
      ...dialogParent(shell.windows),
    });
    // A dialog closed without a choice, or with an empty one, becomes null.
    return chosen?.[0] ?? null;
  });
  // A malformed path gives false, the same answer as a path where nothing lies.
  ipc.handle('localAi:revealModel', async (_event, path) => isModelPath(path) && reveal(external, path));
}

/** False when nothing is there any more. */
async function reveal(external: External, path: string): Promise<boolean> {
  // `stat` follows links, so a link to a folder is opened like the folder itself. A failure of any
  // kind counts as nothing there, and so does an entry that is neither file nor folder.
  const entry = await stat(path).catch(() => undefined);
  if (entry?.isDirectory()) await external.open(path);
  else if (entry?.isFile()) await external.showInFolder(path);
  else return false;
  return true;
}

/**
 * Throws instead of answering, which rejects the page's call before a log path is built from the
 * id.
 */
function requireEntryId(value: unknown): string {
  const id = requireString(value, 'Server id');
  if (id.length > MAX_ENTRY_ID) throw new TypeError('Server id is too long');
  return id;
}

/**
 * Falls back to llama.cpp for everything but the exact 'mlx': undefined and 'MLX' both end there.
 */
function readRuntime(value: unknown): LocalAiEngine {
  return value === 'mlx' ? 'mlx' : 'llama.cpp';
}

function isHost(value: unknown): value is string {
  return typeof value === 'string' && isLlamaCppHostValid(value);
}

function isPort(value: unknown): value is number {
  return typeof value === 'number' && isLlamaCppPortValid(value);
}

/**
 * Bounds the length only. An empty or malformed reference passes, and the code that receives it
 * has to parse it.
 */
function isReference(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_MODEL_REFERENCE;
}

/**
 * Absolute by the rules of the system the app runs on. The null byte is ruled out because Node's
 * file calls refuse such a path.
 */
function isModelPath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value) && value.length <= MAX_MODEL_PATH && !value.includes('\0');
}
