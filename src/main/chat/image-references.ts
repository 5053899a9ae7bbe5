import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseDataUrl } from '../../lib/formats/image-bytes.ts';
import { mimeTypeForPath } from '../../lib/formats/mime-types.ts';
import { UNSPACED } from '../../lib/search/words.ts';
import type { AgentMessage, AgentPart, FilePart } from '../../lib/types/agent-message.ts';

export const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'svg'] as const;

/** A picture that an agent speaks of. */
export interface ImageCandidate {
  /** A path, or a `file:` or `data:` address. */
  source: string;
  mime?: string | undefined;
  filename?: string | undefined;
  /** A tool named it, perhaps in a text that it only printed: a picture that is older than this was not made by it. */
  madeSince?: number | undefined;
}

const PATH = `[^\\s"'\`\\(\\)<>\\|*?]{1,1000}\\.(?:${IMAGE_EXTENSIONS.join('|')})`;
const END = `(?![\\w\\/\\-])`;
/** Of a script with spaces between its words. In others a name can't be told from the words before it, but for their endings in hiragana. */
const LETTER = String.raw`[[\w\p{L}\p{M}\p{N}]--${UNSPACED}]`;
const FOLDER = String.raw`(?:~|\.{1,2}|[${LETTER}@.\-]{1,200}|(?<![\p{scx=Han}\p{scx=Kana}])[\p{scx=Han}\p{scx=Kana}]{1,200})`;
const DATA = 'data:image/[a-z\\d.+-]+;base64,[A-Za-z\\d+/=]+';
const MARKDOWN_IMAGE =
  /!\[[^[\]\n]{0,500}\]\([ \t]{0,9}(?:<([^<>\n]+)>|([^()\s]+))(?:[ \t]{1,9}"[^"\n]{0,500}")?[ \t]{0,9}\)/g;
/** Whoever names a file with its folder, or as code, means that file. */
const NAMED = new RegExp(
  `\`([^\`\\n]{1,1000}\\.(?:${IMAGE_EXTENSIONS.join('|')}))\`|(?<![${LETTER}\\/:.~\\-])((?:file:\\/\\/)?${FOLDER}?\\/${PATH})${END}`,
  'giv',
);
/** Tools print many names; these are of what they have just made. */
const PRODUCED = new RegExp(
  `(?:saved|wrote|written|created|generated|exported|rendered)\\b[^\\n"'\`]{0,60}?["'\`]?(${PATH})${END}|"(?:output|save|saved|dest|destination)[\\w-]{0,20}"\\s*:\\s*"([^"\\n]{1,1000}\\.(?:${IMAGE_EXTENSIONS.join('|')}))"|(${DATA})`,
  'gi',
);

/** Han and kana before the first stroke are a folder, or words that have no space behind them. The disk has only one of both. */
const readingsOf = (reference: string): string[] =>
  /^[\p{scx=Han}\p{scx=Kana}]+\//u.test(reference) ? [reference, reference.slice(reference.indexOf('/'))] : [reference];

/** Each picture once, in the order in which it is named. */
export function imageReferences(text: string, surface: 'prose' | 'tool'): ImageCandidate[] {
  const found = [MARKDOWN_IMAGE, surface === 'prose' ? NAMED : PRODUCED].flatMap((pattern) =>
    [...text.matchAll(pattern)].flatMap(([, ...groups]) => readingsOf(groups.find(Boolean) ?? '')),
  );
  const sources = found.map((reference) => reference.trim().replace(/^<|>$/g, '')).filter(isImageSource);
  return [...new Set(sources)].map((source) => ({ source }));
}

export function candidatesFromMessage({ parts }: AgentMessage): ImageCandidate[] {
  const candidates = parts.flatMap((part) => {
    if (part.type === 'text') return imageReferences(part.text, 'prose');
    if (part.type !== 'tool') return [];
    const { input, output = '', time } = part.state;
    return [output, JSON.stringify(input ?? '')].flatMap((text) =>
      imageReferences(text, 'tool').map(({ source }): ImageCandidate => ({ source, madeSince: time?.start })),
    );
  });
  const spokenOf = new Set(candidates.flatMap(({ source, madeSince }) => (madeSince === undefined ? source : [])));
  return [
    ...new Map(
      candidates
        .toReversed()
        .map((candidate) => [
          candidate.source,
          spokenOf.has(candidate.source) ? { source: candidate.source } : candidate,
        ]),
    ).values(),
  ].toReversed();
}

/** The bytes of an embedded picture. */
export function dataImage(url: string): { bytes: Buffer; mime: string } | null {
  const data = /^data:image\//i.test(url) ? parseDataUrl(url) : undefined;
  if (!data) return null;
  try {
    return {
      mime: data.mime,
      bytes: data.isBase64
        ? Buffer.from(data.payload, 'base64')
        : Buffer.from(decodeURIComponent(data.payload), 'utf8'),
    };
  } catch {
    return null;
  }
}

/** Nothing for an address that is no local file. */
export function pathOfSource(source: string): string | undefined {
  if (/^file:/i.test(source)) {
    try {
      return fileURLToPath(source);
    } catch {
      return undefined;
    }
  }
  if (source.startsWith('~/')) return join(homedir(), source.slice(2));
  return /^[a-z][a-z\d+.-]+:/i.test(source) ? undefined : source;
}

export function isImagePart(part: AgentPart): part is FilePart {
  return part.type === 'file' && (part.mime.startsWith('image/') || mimeTypeForPath(part.url).startsWith('image/'));
}

function isImageSource(source: string): boolean {
  return /^data:image\//i.test(source) || new RegExp(`\\.(?:${IMAGE_EXTENSIONS.join('|')})$`, 'i').test(source);
}
