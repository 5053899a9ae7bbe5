import { createInterface } from 'node:readline';

/** A tool server with one tool, which greets whoever is named. */
const GREET = { name: 'greet', description: 'Greets somebody', inputSchema: { type: 'object', properties: { who: { type: 'string' } }, required: ['who'] } };

function answer(method: string, params: { protocolVersion?: string; arguments?: { who?: string } } = {}): object | undefined {
  switch (method) {
    case 'initialize': return { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'greeter', version: '1' } };
    case 'tools/list': return { tools: [GREET] };
    case 'tools/call': return { content: [{ type: 'text', text: `${process.env['GREETING']} ${params.arguments?.who}` }] };
    case 'ping': return {};
    default: return undefined;
  }
}

createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  const result = answer(method, params);
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...(result ? { result } : { error: { code: -32601, message: 'Unknown method' } }) })}\n`);
});
