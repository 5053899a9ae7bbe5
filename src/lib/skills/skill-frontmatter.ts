const FALLBACK_DESCRIPTION = 'Describe when an agent should use this skill.';
const BLOCK = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

interface Field {
  key: string;
  raw: string;
  /** Without its quotes. */
  value: string;
  /** The value stands in the indented lines below. */
  isBlock: boolean;
}

export interface SkillInstallInput {
  markdown: string;
  /** The folder that will hold the copy. */
  name: string;
  description?: string;
  fallbackDescription?: string;
}

/** What a skill document declares of itself. A name that stands in the lines below its field is none. */
export function skillFrontmatter(markdown: string, key: 'name' | 'description'): string | null {
  const lines = BLOCK.exec(markdown)?.[1]?.split(/\r?\n/) ?? [];
  const start = lines.findIndex((line) => fieldOf(line)?.key === key);
  const field = fieldOf(lines[start] ?? '');
  if (!field || (key === 'name' && field.isBlock)) return null;
  if (key === 'name') return field.value || null;
  const end = lines.findIndex((line, at) => at > start && /^\S/.test(line));
  const below = lines.slice(start + 1, end < 0 ? undefined : end);
  const text = [...(field.isBlock ? [] : [field.raw]), ...below].join(' ').replace(/\s+/g, ' ').trim();
  return unquoted(text) || null;
}

/** What an agent reads of a skill document: the text below its front matter. */
export function skillBody(markdown: string): string {
  return markdown.replace(BLOCK, '').trim();
}

/** The document with its folder's name, which harnesses insist on, and with a description. All else stays. */
export function skillInstallDocument({ markdown, name, description, fallbackDescription }: SkillInstallInput): string {
  const body = markdown.trimEnd();
  const nameLine = `name: ${scalar(name)}`;
  const descriptionLine = `description: ${scalar(description?.trim() || fallbackDescription || FALLBACK_DESCRIPTION)}`;
  const block = BLOCK.exec(body);
  if (!block) return ['---', nameLine, descriptionLine, '---', '', body].join('\n');

  const seen = new Set<string>();
  const lines = (block[1] ?? '').split(/\r?\n/).map((line) => {
    const field = fieldOf(line);
    if (!field) return line;
    seen.add(field.key);
    if (field.key === 'name' && field.value !== name) return nameLine;
    return field.key === 'description' && !field.isBlock && field.value === '' ? descriptionLine : line;
  });
  if (!seen.has('name')) lines.unshift(nameLine);
  if (!seen.has('description')) lines.push(descriptionLine);
  return ['---', ...lines, '---', body.slice(block[0].length)].join('\n');
}

function fieldOf(line: string): Field | undefined {
  const colon = line.indexOf(':');
  if (colon < 1 || /^\s/.test(line)) return undefined;
  const raw = line.slice(colon + 1).trim();
  return {
    key: line.slice(0, colon).trim().toLowerCase(),
    raw,
    value: unquoted(raw),
    isBlock: /^[|>]/.test(raw),
  };
}

const unquoted = (text: string): string => /^(["'])(.*)\1$/.exec(text)?.[2]?.trim() ?? text;

/** A JSON string is the same string to YAML. */
function scalar(value: string): string {
  const line = value.replace(/\s+/g, ' ').trim();
  return /^[A-Za-z0-9][A-Za-z0-9 ,._/()-]*$/.test(line) ? line : JSON.stringify(line);
}
