/*
 * Runs on a worker thread: it takes the diagram sources from workerData, lets Mermaid parse them
 * in turn and posts the failures back as a single message. An empty list means that all of them
 * can be drawn.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../../lib/error-text.ts';
import type { DiagramFailure } from './diagram-validation.ts';

const MAX_DETAIL = 1_000;

/** Reads each diagram and answers, with one message, which of them can't be drawn. */
async function validate(sources: readonly unknown[]): Promise<DiagramFailure[]> {
  const { default: mermaid } = await import('mermaid');
  mermaid.initialize({ startOnLoad: false, securityLevel: 'strict', maxTextSize: 50_000, maxEdges: 500 });
  const failures: DiagramFailure[] = [];
  for (const [index, source] of sources.entries()) {
    const text = String(source);
    try {
      // Thrown inside the try, so an empty diagram is listed like one that fails to parse, and the
      // loop goes on to the next.
      if (text.trim() === '') throw new Error('Mermaid diagram is empty.');
      await mermaid.parse(text);
    } catch (error) {
      failures.push({
        block: index + 1,
        detail: errorText(error).slice(0, MAX_DETAIL),
      });
    }
  }
  return failures;
}

if (parentPort) parentPort.postMessage(await validate(Array.isArray(workerData) ? workerData : []));
