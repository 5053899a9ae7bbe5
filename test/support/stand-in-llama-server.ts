/*
 * Checks its arguments and the model file first, and exits before a port is opened if only the
 * version is wanted or the file does not load. Then it gathers each request's body, compares the
 * key and lets one function turn path and body into a status and an object. Nothing is remembered
 * between requests: lessons, for example, come back with the request that uses them. A path that
 * is not named is answered as a request for embeddings.
 */
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { parseArgs } from 'node:util';
import { embedWords } from '../../src/main/search/test-embedding.ts';

/**
 * Answers as a llama.cpp server does, with words in place of tokens. What the model file says decides how it behaves:
 * "broken" does not load, and "no pooling" needs to be told how vectors are joined.
 */
const { values } = parseArgs({
  strict: false,
  options: {
    version: { type: 'boolean' },
    model: { type: 'string' },
    port: { type: 'string' },
    pooling: { type: 'string' },
    'ubatch-size': { type: 'string', default: '512' },
    'ctx-size': { type: 'string', default: '4096' },
  },
});

if (values.version) {
  process.stderr.write('version: 0.9.0-dev (build 99999, commit 0000000)\n');
  process.exit(0);
}
/**
 * In latin1 every byte is one character, so a binary file can be searched as text.
 */
const model = readFileSync(String(values.model), 'latin1');
if (!model.startsWith('GGUF') || model.includes('broken')) {
  process.stderr.write('error: failed to load model\n');
  process.exit(1);
}

const tokensOf = (text: string) => text.split(/\s+/).filter(Boolean);

/** Cleans a transcript as its lessons say, and learns one lesson from any correction. */
function edit(request: string): string {
  // Instructions may stand before the JSON; reading starts at the first brace.
  const { transcript, lessons = [] } = JSON.parse(request.slice(request.indexOf('{'))) as {
    transcript?: string;
    lessons?: { rule: string }[];
  };
  // A request without a transcript asks for lessons. The one given here has its effect below, once
  // it comes back as a rule.
  if (transcript === undefined) return '{"lessons":[{"kind":"style","instruction":"Shout.","examples":[]}]}';
  // "So um, we go" becomes "So we go", while "album art" stays, since no word begins inside
  // "album".
  const text = transcript.replaceAll(/\bum,? /g, '');
  return lessons.some(({ rule }) => rule === 'Shout.') ? text.toUpperCase() : text;
}

function answer(
  path: string | undefined,
  body: { content?: string; input?: string[]; messages?: { role: string; content: string }[] },
): [status: number, body: object] {
  if (path === '/health') return [200, { status: 'ok' }];
  if (path === '/props') return [200, { model_path: values.model }];
  if (path === '/v1/models') return [200, { data: [{ id: values.model }] }];
  if (path === '/tokenize') return [200, { tokens: tokensOf(body.content ?? '') }];
  if (path === '/v1/chat/completions') {
    const messages = body.messages ?? [];
    const said = `<think>Let me see.</think>\n${edit(messages.at(-1)?.content ?? '')}`;
    // What it reads and what it writes share one room, at whose end it breaks off.
    const room = Number(values['ctx-size']) - messages.flatMap(({ content }) => tokensOf(content)).length;
    // With a context of 20 and 15 words read, the room is 5. The thought takes 3 words, so an
    // edited text of 4 makes 7: the first 5 are sent, and the reason is "length".
    const isWhole = tokensOf(said).length <= room;
    const content = isWhole ? said : tokensOf(said).slice(0, room).join(' ');
    return [200, { choices: [{ finish_reason: isWhole ? 'stop' : 'length', message: { content } }] }];
  }
  const input = body.input ?? [];
  const failed = (status: number, message: string): [number, object] => [status, { error: { code: status, message } }];
  if (model.includes('no pooling') && values.pooling === undefined)
    return failed(400, "Pooling type 'none' is not OAI compatible. Please use a different pooling type");
  // Each text is measured by itself, not their sum, but a single one that is too long fails the
  // whole request.
  const tooLong = input.find((text) => tokensOf(text).length > Number(values['ubatch-size']));
  if (tooLong) return failed(500, `input (${tokensOf(tooLong).length} tokens) is too large to process`);
  return [200, { data: input.map((text, index) => ({ index, embedding: [...embedWords(text)] })) }];
}

const server = createServer((request, response) => {
  const chunks: Buffer[] = [];
  request.on('data', (chunk: Buffer) => chunks.push(chunk));
  request.on('end', () => {
    const key = process.env['LLAMA_API_KEY'];
    // Without a key in the environment everyone is let in. The health path never needs one, so a
    // caller can wait for the server before it uses the key.
    const isAllowed =
      key === undefined || request.url === '/health' || request.headers.authorization === `Bearer ${key}`;
    const [status, body] = isAllowed
      ? answer(request.url, JSON.parse(Buffer.concat(chunks).toString() || '{}') as object)
      : [401, { error: { code: 401, message: 'Invalid API Key' } }];
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  });
});
// The line is written only once connections are taken, and it names the real port, which a caller
// who passed 0 can't know otherwise.
server.listen(Number(values.port), '127.0.0.1', () => {
  process.stderr.write(`main: server is listening on http://127.0.0.1:${(server.address() as AddressInfo).port}\n`);
});
