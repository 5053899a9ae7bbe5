import { type HuggingFaceModelReference, parseHuggingFaceModelReference } from './hugging-face-reference.ts';
import type { LocalAiServerEntry } from '../types/app-config.ts';
import type { LocalAiEngine } from '../types/local-ai.ts';
import { isRecord, type UnknownRecord } from '../validation.ts';

const DEFAULT_LLAMA_CPP_PORT = 8080;
export const MAX_MODEL_PATH = 4_096;
export const MAX_MODEL_REFERENCE = 512;
export const MAX_LOCAL_SERVERS = 32;
const MAX_ID = 128;
const MAX_NAME = 120;
const MAX_HOST = 255;
const MAX_FLAGS = 2_000;
const HOST = /^[a-z\d](?:[a-z\d-]*[a-z\d])?(?:\.[a-z\d](?:[a-z\d-]*[a-z\d])?)*$/i;

export type LocalAiModelSource =
  | { kind: 'local'; path: string }
  | { kind: 'huggingface'; reference: HuggingFaceModelReference };

/** The model that a row starts; null when it names none, or two. */
function localAiModelSource({
  modelPath,
  modelReference,
}: Pick<LocalAiServerEntry, 'modelPath' | 'modelReference'>): LocalAiModelSource | null {
  const path = modelPath.trim();
  if ((path === '') === (modelReference.trim() === '')) return null;
  if (path !== '') return { kind: 'local', path };
  const reference = parseHuggingFaceModelReference(modelReference);
  return reference && { kind: 'huggingface', reference };
}

/** Splits at white space outside quotes. A backslash is an ordinary character, so Windows paths need no care. */
export function tokenizeLlamaCppFlags(value: string): string[] {
  const words = value.match(/(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])+/g) ?? [];
  return words.map((word) => word.replace(/"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g, '$1$2'));
}

/** A name or an address alone: no scheme, no port, no path. */
export function isLlamaCppHostValid(host: string): boolean {
  const text = host.trim();
  if (text === '::' || text === '::1') return true;
  return text.length <= MAX_HOST && HOST.test(text) && URL.canParse(`http://${text}`);
}

export function isLlamaCppPortValid(port: number): boolean {
  return Number.isInteger(port) && port >= 1 && port <= 65_535;
}

/** Where a server is reached; one that listens everywhere is asked on this machine. */
export function llamaCppBaseUrl(host: string, port: number): string {
  const text = host.trim();
  const reached = text === '0.0.0.0' ? '127.0.0.1' : text.startsWith('::') ? '[::1]' : text;
  return `http://${reached}:${port}`;
}

/** The command line of a row's server, without its program. Only llama.cpp writes a log file itself. */
export function localAiArguments(entry: LocalAiServerEntry, logFile: string): string[] {
  const { runtime, host, port, extraFlags } = entry;
  const source = localAiModelSource(entry);
  if (!source) throw new Error('Choose a local model or a Hugging Face reference');
  return [
    ...modelArguments(runtime, source),
    '--host',
    host.trim(),
    '--port',
    String(port),
    ...(runtime === 'llama.cpp' ? ['--log-file', logFile] : []),
    ...tokenizeLlamaCppFlags(extraFlags),
  ];
}

function modelArguments(runtime: LocalAiEngine, source: LocalAiModelSource): string[] {
  if (source.kind === 'local') return ['--model', source.path];
  const { repo, quant, file } = source.reference;
  if (runtime === 'mlx') return ['--model', repo];
  return [
    '--hf-repo',
    quant === undefined ? repo : `${repo}:${quant}`,
    ...(file === undefined ? [] : ['--hf-file', file]),
  ];
}

const PTY_PREFIX = 'local-ai:';

/** The terminal in which a row's server runs. */
export function localAiPtyId(entryId: string): string {
  return `${PTY_PREFIX}${encodeURIComponent(entryId.toWellFormed()).slice(0, 200)}`;
}

export const isLocalAiPty = (id: string): boolean => id.startsWith(PTY_PREFIX);

const GGUF_COPY = {
  localTitle: 'Local GGUF file',
  localHint: 'A file already on this machine, referenced where it lives.',
  localPlaceholder: '/path/to/model.gguf',
  referencePlaceholder: 'LiquidAI/LFM2.5-2.6B-GGUF:Q5_K_M',
  huggingFace: true,
  pickTitle: 'Choose a GGUF model',
};
const MLX_COPY: typeof GGUF_COPY = {
  localTitle: 'Local MLX model',
  localHint: 'A model folder holding the weights and the tokenizer.',
  localPlaceholder: '/path/to/mlx-model',
  referencePlaceholder: 'mlx-community/Qwen3-4B-4bit',
  huggingFace: true,
  pickTitle: 'Choose an MLX model folder',
};

/** How the page speaks of an engine's models. */
export function localAiModelCopy(runtime: LocalAiEngine): typeof GGUF_COPY {
  return runtime === 'mlx' ? MLX_COPY : GGUF_COPY;
}

/** The first thing that is wrong with a row, for the user; null when it can be started. */
export function localAiEntryProblem(entry: LocalAiServerEntry): string | null {
  const name = entry.name.trim();
  if (name === '') return 'Give the server a name';
  if (name.length > MAX_NAME) return 'The name is too long';
  const source = localAiModelSource(entry);
  if (!source) return 'Choose a local model or a Hugging Face reference';
  if (entry.runtime === 'mlx' && source.kind === 'huggingface' && (source.reference.quant ?? source.reference.file))
    return 'An MLX model is one repository: use owner/repo without a quant tag or file';
  if (!isLlamaCppHostValid(entry.host)) return 'Enter a host such as 127.0.0.1';
  if (!isLlamaCppPortValid(entry.port)) return 'Enter a port between 1 and 65535';
  if (entry.extraFlags.length > MAX_FLAGS) return 'The extra flags are too long';
  return null;
}

/** The usable rows of a stored or submitted list, in their order. */
export function validateLlamaCppServers(value: unknown): LocalAiServerEntry[] {
  if (!Array.isArray(value)) throw new TypeError('Llama.cpp servers must be a list');
  if (value.length > MAX_LOCAL_SERVERS)
    throw new TypeError(`At most ${MAX_LOCAL_SERVERS} Llama.cpp servers can be saved`);
  const rows = new Map<string, LocalAiServerEntry>();
  for (const stored of value) {
    const row = isRecord(stored) ? readRow(stored) : undefined;
    if (row && !rows.has(row.id) && localAiEntryProblem(row) === null) rows.set(row.id, row);
  }
  return [...rows.values()];
}

function readRow(stored: UnknownRecord): LocalAiServerEntry | undefined {
  const { runtime, port } = stored;
  // An engine that is no longer offered; its rows have nothing that could start them.
  if (runtime === 'coreml') return undefined;
  const id = boundedText(stored['id'], MAX_ID);
  const name = boundedText(stored['name'], MAX_NAME);
  const modelPath = boundedText(stored['modelPath'], MAX_MODEL_PATH);
  const modelReference = boundedText(stored['modelReference'], MAX_MODEL_REFERENCE);
  const host = boundedText(stored['host'], MAX_HOST);
  const extraFlags = boundedText(stored['extraFlags'], MAX_FLAGS);
  const isWhole =
    id && name !== undefined && modelPath !== undefined && modelReference !== undefined && host !== undefined;
  if (!isWhole || extraFlags === undefined) return undefined;
  return {
    id,
    runtime: runtime === 'mlx' ? 'mlx' : 'llama.cpp',
    name,
    modelPath,
    modelReference,
    host: host || '127.0.0.1',
    port: typeof port === 'number' && isLlamaCppPortValid(port) ? port : DEFAULT_LLAMA_CPP_PORT,
    extraFlags,
  };
}

function boundedText(value: unknown, max: number): string | undefined {
  return typeof value === 'string' && value.length <= max ? value : undefined;
}
