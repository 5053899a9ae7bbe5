import { parseRecord } from '../formats/parse-json.ts';
import type { AgentQuestion, QuestionOption, QuestionVisual } from '../types/agent-message.ts';
import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';
import { withoutAbsent } from '../without-absent.ts';

/** How the app's own question tool tells an agent that it gets no answer. */
export const QUESTION_DISMISSED = 'The user dismissed the structured question.';
const FALLBACK_PROMPT = 'The agent needs your input to continue.';
/** Half a document is a broken picture, so a longer source is dropped and never cut. */
const VISUAL_SOURCE_BOUND = 256_000;
const CAPTION_BOUND = 160;
const PATTERN_KEYS = [
  'command',
  'cwd',
  'path',
  'filePath',
  'file_path',
  'notebook_path',
  'paths',
  'pattern',
  'blocked_path',
  'blockedPath',
];

/** Some agents have no field for it. */
export const isMarkedRecommended = (label: string): boolean => /\(\s*recommended\s*\)/i.test(label);

/** The questions an agent asks, in whatever shape its harness sends them; never empty. */
export function normalizeAgentQuestions(value: unknown, fallbackPrompt = FALLBACK_PROMPT): AgentQuestion[] {
  const input = readRecord(value);
  const list = [input['questions'], input['prompts'], input['items']].find(Array.isArray);
  const questions = (list ?? []).flatMap((entry, index) => normalizeQuestion(entry, index) ?? []);
  if (questions.length > 0) return questions;
  return [normalizeQuestion(input, 0) ?? { prompt: fallbackPrompt, custom: true }];
}

function normalizeQuestion(value: unknown, index: number): AgentQuestion | undefined {
  if (!isRecord(value)) {
    const prompt = cleanLabel(value);
    return prompt ? { prompt, custom: true } : undefined;
  }
  const prompt = firstText(value, ['question', 'prompt', 'text', 'message', 'description', 'title']);
  if (prompt === undefined) return undefined;
  const offered = value['options'] ?? value['choices'] ?? value['values'];
  const choices: unknown[] = Array.isArray(offered) ? offered : [];
  const options = choices.flatMap(
    (choice) => cleanLabel(isRecord(choice) ? firstText(choice, ['label', 'name']) : choice) ?? [],
  );
  const richOptions = choices.flatMap((choice) => richOption(choice) ?? []);
  const description = firstText(value, ['description', 'help']);
  return withoutAbsent({
    prompt,
    header: firstText(value, ['header', 'label']),
    description: description === prompt ? undefined : description,
    options: options.length > 0 ? options : undefined,
    richOptions: richOptions.length > 0 ? richOptions : undefined,
    multiple: value['multiple'] === true || value['multiSelect'] === true || undefined,
    fileRequest: value['fileRequest'] === true || undefined,
    ...(value['secretRequest'] === true && {
      secretRequest: true,
      secretId: firstText(value, ['secretId']),
      secretEnvironmentVariable: firstText(value, ['secretEnvironmentVariable']),
      secretUtilityId: firstText(value, ['secretUtilityId']),
    }),
    custom: value['custom'] === false || value['allowCustom'] === false ? false : undefined,
    rawInput: JSON.stringify({ index, ...value }),
  });
}

/** The picture of an option, or nothing when the agent sent nothing that can be drawn. */
export function normalizeQuestionVisual(value: unknown): QuestionVisual | undefined {
  if (typeof value === 'string') {
    const source = textWithin(value, VISUAL_SOURCE_BOUND);
    return source === undefined ? undefined : visualOf(source);
  }
  if (!isRecord(value)) return undefined;
  const caption = textWithin(value['caption'], CAPTION_BOUND);
  const beside = caption === undefined ? {} : { caption };
  const svg = textWithin(value['svg'], VISUAL_SOURCE_BOUND);
  if (svg !== undefined) return { svg, ...beside };
  const html = textWithin(value['html'], VISUAL_SOURCE_BOUND);
  if (html !== undefined) return { html, ...beside };
  const image = textWithin(value['image'], VISUAL_SOURCE_BOUND);
  if (image !== undefined) return { image, ...beside };
  const mermaid = textWithin(value['mermaid'], VISUAL_SOURCE_BOUND);
  return mermaid === undefined ? undefined : { mermaid, ...beside };
}

/** The commands and paths a tool call touches, each once. */
export function permissionPatterns(input: UnknownRecord): string[] {
  const patterns = new Set<string>();
  const collect = (value: unknown): void => {
    if (Array.isArray(value)) value.forEach(collect);
    else if (typeof value === 'string' && value.trim() !== '') patterns.add(value.trim());
  };
  for (const key of PATTERN_KEYS) collect(input[key]);
  return [...patterns];
}

function visualOf(source: string): QuestionVisual {
  if (/^<svg\b/i.test(source)) return { svg: source };
  if (/^<(?:!doctype|html)/i.test(source)) return { html: source };
  if (/^(?:data:image\/|https?:\/\/|\.?\/)/i.test(source)) return { image: source };
  return { mermaid: source };
}

function richOption(choice: unknown): QuestionOption | undefined {
  if (!isRecord(choice)) {
    const label = cleanLabel(choice);
    return label ? { label, ...(isMarkedRecommended(label) && { recommended: true }) } : undefined;
  }
  const label = cleanLabel(firstText(choice, ['label', 'name', 'value']));
  if (label === undefined) return undefined;
  return withoutAbsent({
    label,
    description: firstText(choice, ['description', 'detail', 'help']),
    instruction: firstText(choice, ['instruction', 'instructions']),
    visual: normalizeQuestionVisual(choice['visual'] ?? choice['preview'] ?? choice['mockup'] ?? choice['diagram']),
    recommended: choice['recommended'] === true || isMarkedRecommended(label) || undefined,
  });
}

/** A record, also when it comes as JSON text. */
function readRecord(value: unknown): UnknownRecord {
  if (isRecord(value)) return value;
  return (typeof value === 'string' ? parseRecord(value) : undefined) ?? {};
}

function firstText(record: UnknownRecord, keys: readonly string[]): string | undefined {
  return keys
    .map((key) => record[key])
    .find((value): value is string => typeof value === 'string' && value.trim() !== '');
}

/** One line; the words stay, since the harness knows its option by them. */
function cleanLabel(value: unknown): string | undefined {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() || undefined : undefined;
}

function textWithin(value: unknown, bound: number): string | undefined {
  const text = typeof value === 'string' ? value.trim() : '';
  return text !== '' && text.length <= bound ? text : undefined;
}
