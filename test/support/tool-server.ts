import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

/** A tool server that greets whoever is named, and takes pictures. */
const GREET = {
  name: 'greet',
  description: 'Greets somebody',
  inputSchema: { type: 'object', properties: { who: { type: 'string' } }, required: ['who'] },
};
const PORTRAY = { ...GREET, name: 'take_portrait', description: 'Takes a picture of somebody' };
const LIST = { ...GREET, name: 'list_friends', description: 'Lists friends', annotations: { readOnlyHint: true } };
const FORGET = { ...GREET, name: 'forget', description: 'Forgets somebody', annotations: { destructiveHint: true } };
const PORTRAIT = {
  type: 'image',
  mimeType: 'image/png',
  data: readFileSync(join(import.meta.dirname, '../../src/pages/public/tray/attention@2x.png'), 'base64'),
};

function answer(
  method: string,
  params: { protocolVersion?: string; name?: string; arguments?: { who?: string } } = {},
): object | undefined {
  switch (method) {
    case 'initialize':
      return {
        protocolVersion: params.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: 'greeter', version: '1' },
      };
    case 'tools/list':
      return { tools: [GREET, PORTRAY, LIST, FORGET] };
    case 'tools/call':
      return {
        content: [
          { type: 'text', text: `${process.env['GREETING']} ${params.arguments?.who}` },
          ...(params.name === PORTRAY.name ? [PORTRAIT] : []),
        ],
      };
    case 'ping':
      return {};
    default:
      return undefined;
  }
}

createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  const result = answer(method, params);
  process.stdout.write(
    `${JSON.stringify({ jsonrpc: '2.0', id, ...(result ? { result } : { error: { code: -32601, message: 'Unknown method' } }) })}\n`,
  );
});
