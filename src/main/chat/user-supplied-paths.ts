import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';

/** Quoted spans, the targets of links, web addresses (so that nothing inside them counts) and bare paths. */
const MENTIONS = new RegExp(
  [
    // An apostrophe opens no quotation.
    '`([^`\\n]+)`',
    '"([^"\\n]+)"',
    "(?<!\\w)'([^'\\n]+)'",
    '\\]\\(([^)\\n]+)\\)',
    'https?://[^\\s<>]+',
    '(?<=^|[\\s<(])((?:file://|~/|\\.{1,2}/|[A-Za-z]:[\\\\/]|/)[^\\s<>`"\')]*)',
  ].join('|'),
  'gm',
);
const YIELD_EVERY = 64;

/** The local files a user named or attached, each once, in the order found. */
export function userSuppliedPaths(parts: readonly AgentPart[], projectPath: string): string[] {
  const paths = parts.flatMap((part) => {
    if (part.type === 'file') return isLocalReference(part.url) ? localPath(part.url, projectPath, true) : [];
    if (part.type !== 'text') return [];
    return [...part.text.matchAll(MENTIONS)].flatMap(([, code, double, single, link, bare]) => {
      const mention = code ?? double ?? single ?? link ?? bare?.replace(/[.,;:!?]+$/, '');
      return mention ? localPath(mention, projectPath, false) : [];
    });
  });
  return [...new Set(paths)];
}

/**
 * Everything a user supplied in a conversation. What the app or an agent has worded supplies nothing, also where it is shown.
 * A long conversation does not hold up the app.
 */
export async function collectSuppliedPaths(messages: readonly AgentMessage[], projectPath: string): Promise<string[]> {
  const paths = new Set<string>();
  for (const [index, { role, origin, transportOrigin, parts }] of messages.entries()) {
    if (index > 0 && index % YIELD_EVERY === 0) await new Promise(setImmediate);
    if (role !== 'user' || origin === 'orchestrator') continue;
    const given = transportOrigin === 'orchestrator' ? parts.filter(({ type }) => type === 'file') : parts;
    userSuppliedPaths(given, projectPath).forEach((path) => paths.add(path));
  }
  return [...paths];
}

function isLocalReference(url: string): boolean {
  return isAbsolute(url) || /^file:/i.test(url) || !/^[a-z\d+.-]*:/i.test(url);
}

function localPath(value: string, projectPath: string, isAttached: boolean): string[] {
  let path = value;
  if (/^file:/i.test(value)) {
    try {
      path = fileURLToPath(value);
    } catch {
      return [];
    }
  } else if (value.startsWith('~/')) {
    path = join(homedir(), value.slice(2));
  }
  return isAbsolute(path) || /^\.\.?\//.test(path) || isAttached ? [resolve(projectPath, path)] : [];
}
