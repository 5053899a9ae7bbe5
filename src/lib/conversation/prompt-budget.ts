import { cutText, lastText } from '../text-bounds.ts';

/** What a prompt may use of a model's context, in tokens. */
export interface PromptBudget {
  contextWindow: number;
  reservedOutputTokens: number;
  /** For tool calls and their results. */
  reservedToolTokens: number;
  availableInputTokens: number;
}

export interface PromptBudgetInput {
  contextWindow?: number;
  outputTokens?: number;
  toolHeadroomTokens?: number;
}

export const DEFAULT_PROMPT_BUDGET = {
  contextWindowTokens: 128_000,
  outputReserveTokens: 8_192,
  toolHeadroomTokens: 4_096,
} as const;
/** A smaller reported window would leave nothing beside the reserves. */
const MIN_PLAUSIBLE_CONTEXT_WINDOW = 16_000;

const CHARACTERS_PER_TOKEN = 4;
/** Pays for the label between the hidden context and the user's text. */
const WRAPPER_TOKENS = 4;
const RECAP_SHARE = 0.7;
const MIN_RECAP_SHARE = 0.4;
/** What an agent brings along and has yet to do in a small window. */
const WORK_TOKENS = 30_000;

/** In such fourths: a sign of Chinese, Japanese or Korean is a token of its own, one of Russian or Arabic about half of one. */
const weightAt = (text: string, at: number): number => {
  const code = text.charCodeAt(at);
  return code < 0x370 ? 1 : code < 0x2e80 ? 2 : CHARACTERS_PER_TOKEN;
};

export function estimateTextTokens(text = ''): number {
  let weight = 0;
  for (let at = 0; at < text.length; at += 1) weight += weightAt(text, at);
  return Math.ceil(weight / CHARACTERS_PER_TOKEN);
}

/** A text that fits comes back as it is. */
export function truncateToTokenBudget<T extends string | undefined>(
  text: T,
  tokens: number,
  mode?: 'tail',
): T | string {
  if (text === undefined || estimateTextTokens(text) <= tokens) return text;
  let room = Math.max(0, Math.floor(tokens)) * CHARACTERS_PER_TOKEN;
  let length = 0;
  while (room > 0 && (room -= weightAt(text, mode === 'tail' ? text.length - 1 - length : length)) >= 0) length += 1;
  return mode === 'tail' ? lastText(text, length) : cutText(text, length);
}

/** Above it a recap says what it is, what is missing and where to look that up. What is below may lose its beginning. */
export const RESTORED_BELOW = '\n\nRestored history:\n\n';
const RESTORED_IN_PART = '\n\nRestored history, whose beginning is left out:\n\n';

function cutRecap(recap: string, tokens: number): string {
  if (estimateTextTokens(recap) <= tokens) return recap;
  const end = recap.indexOf(RESTORED_BELOW);
  const about = end === -1 ? '' : recap.slice(0, end) + RESTORED_IN_PART;
  const left = tokens - estimateTextTokens(about);
  if (!about || left <= 0) return truncateToTokenBudget(recap, tokens, 'tail');
  return about + truncateToTokenBudget(recap.slice(end + RESTORED_BELOW.length), left, 'tail');
}

/** The most a recap of earlier history may take. */
export function recapTokenBudget(availableInputTokens: number): number {
  const most = Math.min(availableInputTokens * RECAP_SHARE, availableInputTokens - WORK_TOKENS);
  return Math.floor(Math.max(availableInputTokens * MIN_RECAP_SHARE, most));
}

export function computePromptBudget({
  contextWindow = 0,
  outputTokens,
  toolHeadroomTokens,
}: PromptBudgetInput = {}): PromptBudget {
  const window =
    contextWindow >= MIN_PLAUSIBLE_CONTEXT_WINDOW ? contextWindow : DEFAULT_PROMPT_BUDGET.contextWindowTokens;
  const reservedOutputTokens = Math.max(0, outputTokens ?? DEFAULT_PROMPT_BUDGET.outputReserveTokens);
  const reservedToolTokens = Math.max(0, toolHeadroomTokens ?? DEFAULT_PROMPT_BUDGET.toolHeadroomTokens);
  return {
    contextWindow: window,
    reservedOutputTokens,
    reservedToolTokens,
    availableInputTokens: Math.max(1, window - reservedOutputTokens - reservedToolTokens),
  };
}

export interface ToolResultBudget {
  content: string;
  inputTokens: number;
  allowedTokens: number;
  truncated: boolean;
  reinjectedTokens: number;
  truncatedTokens: number;
}

/** A tool's result within what its turn has left. */
export function budgetToolResult(
  content: string,
  { turnTokens = 0, ...budget }: PromptBudgetInput & { turnTokens?: number } = {},
): ToolResultBudget {
  const inputTokens = estimateTextTokens(content);
  const left = Math.max(0, computePromptBudget(budget).availableInputTokens - Math.max(0, turnTokens));
  const allowedTokens = Math.min(inputTokens, left);
  const kept = truncateToTokenBudget(content, allowedTokens);
  const reinjectedTokens = estimateTextTokens(kept);
  return {
    content: kept,
    inputTokens,
    allowedTokens,
    truncated: kept.length < content.length,
    reinjectedTokens,
    truncatedTokens: Math.max(0, inputTokens - reinjectedTokens),
  };
}

export interface TurnLayers {
  userTokens: number;
  systemTokens: number;
  hiddenTokens: number;
  recapTokens: number;
  availableInputTokens: number;
}

/** Hidden context comes first; the recap gets what is left, up to its own share. */
function budgetTurnLayers(layers: TurnLayers): {
  hiddenTokens: number;
  recapTokens: number;
  totalTokens: number;
} {
  const fixed = Math.max(0, layers.userTokens) + Math.max(0, layers.systemTokens);
  const left = Math.max(0, layers.availableInputTokens - fixed);
  const hiddenTokens = Math.min(Math.max(0, layers.hiddenTokens), left);
  const recapTokens = Math.min(
    Math.max(0, layers.recapTokens),
    left - hiddenTokens,
    recapTokenBudget(layers.availableInputTokens),
  );
  return { hiddenTokens, recapTokens, totalTokens: fixed + hiddenTokens + recapTokens };
}

export interface SendLayers {
  userText: string;
  systemPrompt: string;
  hiddenText?: string;
  recapText?: string;
  availableInputTokens: number;
  /** For what joins the system prompt later. */
  systemReserveTokens?: number;
}

export interface ComposedSend {
  /** What the harness receives as the user's message. */
  driverText: string;
  hiddenText: string;
  recapText: string;
  totalTokens: number;
}

/** Fits a turn into the model's input. The user's words and the system prompt are never cut: a turn they do not fit is refused. */
export function composeBudgetedSend(layers: SendLayers): ComposedSend {
  const {
    userText,
    systemPrompt,
    hiddenText = '',
    recapText = '',
    availableInputTokens,
    systemReserveTokens = 0,
  } = layers;
  const userTokens = estimateTextTokens(userText) + (hiddenText ? WRAPPER_TOKENS : 0);
  const systemTokens = estimateTextTokens(systemPrompt);
  if (userTokens + systemTokens > availableInputTokens) {
    throw new Error(
      `The selected model input budget (${availableInputTokens} tokens) is too small for this user message plus the system/behavior/tool prompt`,
    );
  }
  const granted = budgetTurnLayers({
    userTokens,
    systemTokens: systemTokens + systemReserveTokens,
    availableInputTokens,
    hiddenTokens: estimateTextTokens(hiddenText),
    recapTokens: estimateTextTokens(recapText),
  });
  const hidden = truncateToTokenBudget(hiddenText, granted.hiddenTokens);
  const recap = cutRecap(recapText, granted.recapTokens);
  return {
    driverText: hidden ? `${hidden}\n\nUser message:\n${userText}` : userText,
    hiddenText: hidden,
    recapText: recap,
    totalTokens: userTokens + systemTokens + estimateTextTokens(hidden) + estimateTextTokens(recap),
  };
}
