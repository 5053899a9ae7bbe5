import { Worker } from 'node:worker_threads';
import { entryUrl } from '../../../entry-url.ts';
import { type Log, Logger } from '../../../base/logger.ts';
import { trackQuitWorker } from '../../../base/quit-workers.ts';

export interface DiagramFailure {
  /** Its place among the answer's diagrams, from 1. */
  block: number;
  detail: string;
}

export interface DiagramValidation {
  diagramCount: number;
  failures: DiagramFailure[];
}

export const MAX_MERMAID_BLOCKS = 12;
const DEADLINE_MS = 5_000;
const HEAP_MB = 256;

/** Which of an answer's diagrams can't be drawn. A check that can't run never costs the user the answer. */
export async function validateMermaidOutput(
  markdown: string,
  parse = parseSources,
  log: Log = Logger,
): Promise<DiagramValidation> {
  const sources = await extractMermaidSources(markdown);
  const diagramCount = sources.length;
  if (diagramCount === 0) return { diagramCount, failures: [] };
  if (diagramCount > MAX_MERMAID_BLOCKS) {
    return {
      diagramCount,
      failures: [
        {
          block: MAX_MERMAID_BLOCKS + 1,
          detail: `Response contains more than ${MAX_MERMAID_BLOCKS} Mermaid diagrams.`,
        },
      ],
    };
  }
  try {
    return { diagramCount, failures: await parse(sources) };
  } catch (error) {
    log.error('Diagram output validation is unavailable; the completed response is preserved:', error);
    return { diagramCount, failures: [] };
  }
}

async function extractMermaidSources(markdown: string): Promise<string[]> {
  if (!markdown.includes('mermaid')) return [];
  const { marked } = await import('marked');
  const sources: string[] = [];
  void marked.walkTokens(marked.lexer(markdown), (token) => {
    if (token.type === 'code' && token.lang === 'mermaid') sources.push(String(token.text));
  });
  return sources;
}

/** Settles with the last validation that was asked for. */
let queue: Promise<unknown> = Promise.resolve();

/** One at a time, each on a thread of its own: a parser that hangs can only be stopped from outside. */
export function parseSources(
  sources: readonly string[],
  script = entryUrl('./chat/chat-engine/media/diagram-validation-worker.ts'),
  deadlineMs = DEADLINE_MS,
): Promise<DiagramFailure[]> {
  const validation = queue.then(() => runValidator(sources, script, deadlineMs));
  queue = validation.catch(() => undefined);
  return validation;
}

async function runValidator(sources: readonly string[], script: URL, deadlineMs: number): Promise<DiagramFailure[]> {
  const worker = trackQuitWorker(
    new Worker(script, { workerData: sources, resourceLimits: { maxOldGenerationSizeMb: HEAP_MB } }),
  );
  const { promise, resolve, reject } = Promise.withResolvers<DiagramFailure[]>();
  const deadline = setTimeout(() => reject(new Error('Diagram validation timed out')), deadlineMs);
  worker.once('message', resolve);
  worker.on('error', reject);
  worker.once('exit', (code) => reject(new Error(`Diagram validator exited (${code})`)));
  try {
    return await promise;
  } finally {
    clearTimeout(deadline);
    await worker.terminate();
  }
}
