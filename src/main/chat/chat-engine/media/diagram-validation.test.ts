/*
 * Checks how diagrams are found in an answer, how they are validated on a worker thread, and which
 * requests count as asking for something visual. Parsing is either real with a long deadline, a
 * mock that rejects, or a small script that misbehaves on purpose. The last table tests the
 * wording of requests alone.
 */
import { expect, test, vi } from 'vitest';
import { parseSources, validateMermaidOutput } from './diagram-validation.ts';
import { visualDeliverableRequest } from './visual-deliverables.ts';

const block = (text: string) => `\`\`\`mermaid\n${text}\n\`\`\`\n`;
/**
 * Makes a worker script out of a string by way of a data URL, with parentPort and workerData
 * already imported, so no file is needed for each kind of misbehaviour.
 */
const script = (text: string) =>
  new URL(
    `data:text/javascript,${encodeURIComponent(`import { parentPort, workerData } from 'node:worker_threads'; ${text}`)}`,
  );

test('the diagrams of an answer that cannot be drawn are named with their reason', async () => {
  // Four code blocks, of which three count: a good one, an empty one and a faulty one indented
  // inside a list. The ts block contains the word but has another language, so it doesn't shift
  // the numbering.
  const answer = `Look:\n\n${block('flowchart LR\n A["Sender (v2)"] --> B')}\n${block('')}\n\`\`\`ts\nmermaid\n\`\`\`\n\n- a list\n\n  ${block('flowchart LR\n A[Sender (v2)] --> B').replaceAll('\n', '\n  ')}`;
  const { diagramCount, failures } = await validateMermaidOutput(answer, (sources) =>
    parseSources(sources, undefined, 30_000),
  );
  expect(diagramCount).toBe(3);
  expect(failures).toEqual([
    { block: 2, detail: 'Mermaid diagram is empty.' },
    { block: 3, detail: expect.stringContaining('line 2') },
  ]);
});

test('too many diagrams fail unread, and a check that cannot run costs nothing', async () => {
  const parse = vi.fn(() => Promise.reject(new Error('no thread')));
  const log = { error: vi.fn(), dev: vi.fn() };
  // The word alone, without a code block, gives no diagrams and no parsing.
  expect(await validateMermaidOutput('A mermaid', parse)).toEqual({ diagramCount: 0, failures: [] });
  // With 13 diagrams the single failure is put on block 13, the first beyond the limit of 12, and
  // the parser is never started.
  expect(await validateMermaidOutput(block('pie').repeat(13), parse)).toEqual({
    diagramCount: 13,
    failures: [{ block: 13, detail: 'Response contains more than 12 Mermaid diagrams.' }],
  });
  expect(parse).not.toHaveBeenCalled();
  // Exactly 12 are still handed to the parser. Its rejection is logged once and leaves the answer
  // without failures.
  expect(await validateMermaidOutput(block('pie').repeat(12), parse, log as never)).toEqual({
    diagramCount: 12,
    failures: [],
  });
  expect(log.error).toHaveBeenCalledOnce();
});

test('a validator that hangs or ends early is given up, and the next one runs', async () => {
  // All three are asked for before any is awaited, so they wait in one queue: the second worker
  // starts only after the first was stopped at its 300 ms deadline.
  const hangs = parseSources([], script('for (;;);'), 300);
  const ends = parseSources([], script('process.exit(3);'));
  // The interval keeps this worker alive after its message, so the result has to come from the
  // message and not from the exit.
  const answers = parseSources(
    ['a'],
    script('parentPort.postMessage([{ block: 1, detail: workerData[0] }]); setInterval(() => {}, 1000);'),
  );
  await expect(hangs).rejects.toThrow('Diagram validation timed out');
  await expect(ends).rejects.toThrow('Diagram validator exited (3)');
  expect(await answers).toEqual([{ block: 1, detail: 'a' }]);
});

test.each([
  ['Please design a Logo for the bakery', 'logo'],
  ['I am thinking of making two posters', 'posters'],
  ['  ', undefined],
  ['The logo is too small', undefined],
  ['The logo was ready before you create the page', undefined],
  ['Please do not design a logo yet', undefined],
  [`Create a page ${'with much text '.repeat(8)} and a logo`, undefined],
])('what %j asks to be drawn', (text, noun) => {
  // The noun comes back in lower case and as written, plural included. In the last row 120
  // characters stand between the page and the logo, and nothing is found.
  expect(visualDeliverableRequest(text)?.noun).toBe(noun);
});
