import { stat } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { decodeText } from '../../lib/formats/decode-text.ts';
import { parseDataUrl } from '../../lib/formats/image-bytes.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { Logger } from '../base/logger.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { attachmentLabel, attachmentTarget, baseType } from './attachment-reference.ts';

/** Attachments that travel inside the prompt, for harnesses and providers that refuse them as files. */

/** Characters of all files together. What is beyond them is named, and the agent reads in it as it needs to. */
export const MAX_TEXT_IN_PROMPT = 100_000;
const MAX_BYTES_PER_CHARACTER = 4;

const SVG_MIME = 'image/svg+xml';
const TEXT_MIME_PREFIX = 'text/';
const TEXT_LIKE_MIMES = new Set([
  'application/json',
  'application/ld+json',
  'application/x-ndjson',
  'application/xml',
  'application/javascript',
  'application/x-javascript',
  'application/typescript',
  'application/x-sh',
  'application/yaml',
  'application/x-yaml',
  'application/toml',
  'application/sql',
  'application/graphql',
  'application/x-httpd-php',
  'application/rtf',
]);
const BINARY_MIME_PREFIXES = ['image/', 'audio/', 'video/', 'font/', 'application/vnd.'];
const BINARY_MIMES = new Set([
  'application/pdf',
  'application/zip',
  'application/gzip',
  'application/x-tar',
  'application/x-7z-compressed',
  'application/vnd.rar',
  'application/wasm',
  'application/msword',
  'application/epub+zip',
  'application/x-sqlite3',
  'application/java-archive',
]);
const TEXT_EXTENSION_LANGUAGE: Readonly<Record<string, string>> = {
  txt: 'text',
  log: 'text',
  md: 'markdown',
  markdown: 'markdown',
  rst: 'rst',
  csv: 'csv',
  tsv: 'tsv',
  json: 'json',
  jsonl: 'json',
  ndjson: 'json',
  json5: 'json5',
  xml: 'xml',
  html: 'html',
  htm: 'html',
  css: 'css',
  scss: 'scss',
  less: 'less',
  js: 'javascript',
  mjs: 'javascript',
  cjs: 'javascript',
  jsx: 'jsx',
  ts: 'typescript',
  mts: 'typescript',
  cts: 'typescript',
  tsx: 'tsx',
  vue: 'vue',
  svelte: 'svelte',
  py: 'python',
  rb: 'ruby',
  go: 'go',
  rs: 'rust',
  java: 'java',
  kt: 'kotlin',
  swift: 'swift',
  c: 'c',
  h: 'c',
  cc: 'cpp',
  cpp: 'cpp',
  hpp: 'cpp',
  cs: 'csharp',
  php: 'php',
  pl: 'perl',
  lua: 'lua',
  r: 'r',
  dart: 'dart',
  sh: 'bash',
  bash: 'bash',
  zsh: 'bash',
  fish: 'fish',
  ps1: 'powershell',
  bat: 'batch',
  sql: 'sql',
  graphql: 'graphql',
  proto: 'protobuf',
  yaml: 'yaml',
  yml: 'yaml',
  toml: 'toml',
  ini: 'ini',
  cfg: 'ini',
  conf: 'ini',
  env: 'dotenv',
  properties: 'properties',
  diff: 'diff',
  patch: 'diff',
  tex: 'latex',
};

export function isSvgAttachment(attachment: PromptAttachment): boolean {
  return baseType(attachment.mime) === SVG_MIME || attachmentExtension(attachment) === 'svg';
}

/** Nothing when it can't be read, so that the caller sends the file instead. */
export async function readSvgAttachmentText(attachment: PromptAttachment): Promise<string | undefined> {
  if (
    !isSvgAttachment(attachment) ||
    (/^data:/i.test(attachment.url) && !attachment.url.toLowerCase().startsWith(`data:${SVG_MIME}`))
  )
    return undefined;
  return readAsText(attachment, 'SVG');
}

/** One block for each SVG that can be read; empty without any. */
export async function inlineSvgAttachments(attachments: readonly PromptAttachment[]): Promise<string> {
  const blocks = await Promise.all(
    attachments.map(async (attachment) => {
      const markup = await readSvgAttachmentText(attachment);
      return markup === undefined ? [] : [formatSvgAsText(attachment, markup)];
    }),
  );
  return blocks.flat().join('\n\n');
}

export function formatSvgAsText(attachment: PromptAttachment, markup: string): string {
  return `Attached SVG image: ${attachmentLabel(attachment)}\n${fenced(markup, 'svg')}`;
}

export function isTextAttachment(attachment: PromptAttachment): boolean {
  const mime = baseType(attachment.mime);
  if (mime.startsWith(TEXT_MIME_PREFIX) || TEXT_LIKE_MIMES.has(mime)) return true;
  if (BINARY_MIMES.has(mime) || BINARY_MIME_PREFIXES.some((prefix) => mime.startsWith(prefix))) return false;
  return Object.hasOwn(TEXT_EXTENSION_LANGUAGE, attachmentExtension(attachment));
}

/** Told by the file's size alone: to read a table of 300 MB for this would hold up every window for half a minute. */
export async function isTextBeyondPrompt(attachment: PromptAttachment): Promise<boolean> {
  if (!isTextAttachment(attachment) && !isSvgAttachment(attachment)) return false;
  const file = await attachmentTarget(attachment)
    .then((path) => stat(path))
    .catch(() => undefined);
  return file !== undefined && file.size > MAX_TEXT_IN_PROMPT * MAX_BYTES_PER_CHARACTER;
}

/** Nothing when it can't be read, so that the caller sends the file instead. */
export async function readTextAttachment(attachment: PromptAttachment): Promise<string | undefined> {
  return isTextAttachment(attachment) ? readAsText(attachment, 'text') : undefined;
}

export function formatTextAsText(attachment: PromptAttachment, content: string): string {
  const extension = attachmentExtension(attachment);
  const language = Object.hasOwn(TEXT_EXTENSION_LANGUAGE, extension) ? TEXT_EXTENSION_LANGUAGE[extension] : undefined;
  return `Attached file: ${attachmentLabel(attachment)}\n${fenced(content, language ?? '')}`;
}

async function readAsText(attachment: PromptAttachment, kind: 'SVG' | 'text'): Promise<string | undefined> {
  const { url, filename } = attachment;
  try {
    if (/^file:/i.test(url)) return decodeText(await readPlainFile(fileURLToPath(url)));
    const data = parseDataUrl(url);
    if (data === undefined || data.payload === '') return undefined;
    return data.isBase64 ? decodeText(Buffer.from(data.payload, 'base64')) : decodeURIComponent(data.payload);
  } catch (error) {
    Logger.error(`Failed to read ${kind} attachment ${filename || url}:`, error);
    return undefined;
  }
}

/** The fence is longer than any in the content, which stays as it is. */
function fenced(content: string, language: string): string {
  const longest = Math.max(2, ...Array.from(content.matchAll(/^ {0,3}(`{3,})/gm), ([, fence = '']) => fence.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${content}${content.endsWith('\n') ? '' : '\n'}${fence}`;
}

/** Of the file's name, or of its address when it has none. */
function attachmentExtension(attachment: PromptAttachment): string {
  return /\.([^./\\]+)$/.exec(attachmentLabel(attachment))?.[1]?.toLowerCase() ?? '';
}
