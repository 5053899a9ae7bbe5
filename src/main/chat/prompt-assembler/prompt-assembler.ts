/*
 * Builds the system prompt of a conversation as a list of titled layers: workspace, behaviour,
 * application and memory. `getLayers` collects them from the input and an optional memory source,
 * and `getAssembledPromptWithLayers` turns the same list into text, so that what is shown and what
 * is sent can't drift apart. Scopes decide whether the first two layers exist; the last two are
 * always there. Memory has to stay last, because the assembly step finds it by position.
 */
import { createHash } from 'node:crypto';
import {
  BACKGROUND_AGENT_CONTROL_INSTRUCTION,
  DEFAULT_AGENT_BEHAVIOR_PROMPT,
  gateCuaDriverBehaviorPrompt,
  normalizeAgentBehaviorPrompt,
} from '../../../lib/agent-behavior.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { estimateTextTokens } from '../../../lib/conversation/prompt-budget.ts';
import { isPromptPlaceholder, type PromptLayer } from '../../../lib/types/prompt-layer.ts';
import { abbreviatedWorkspaceGuard, assistantWorkspaceGuard, buildWorkspaceContext } from './workspace-guards.ts';
import type { PromptDriver } from './workspace-guards.ts';

export type PromptMode = 'implement' | 'chat' | 'brainstorm' | 'assistant';
/** What kind of conversation runs. Only project threads and assistants have rules of behaviour. */
export type ExecutionScope = 'project-thread' | 'assistant' | 'ephemeral' | 'inbox-chat' | 'file-system-chat';
/** How much an agent is told of where it works. */
export type WorkspaceScope = 'full' | 'abbreviated' | 'assistant' | 'omitted';

export interface SystemPromptConstants {
  SPEC_IMPLEMENT_SYSTEM_PROMPT?: string;
  SPEC_BRAINSTORM_SYSTEM_PROMPT?: string;
  /**
   * Lets a caller pass a larger set of constants; the two named above are the ones read here.
   */
  [name: string]: string | undefined;
}

/** The memory a turn may use, as text. */
export interface PromptMemory {
  /**
   * Null, undefined and an empty string all mean that there is no memory. A rejection is not
   * caught here and fails the whole assembly.
   */
  formatCurrent(
    projectId: string,
    threadId: string,
    modelKey?: string,
    assistantId?: string,
    scopeBucketId?: string,
    leftOut?: (what: string) => void,
  ): Promise<string | null | undefined>;
}

export interface PromptInput {
  projectId: string;
  threadId: string;
  projectPath: string;
  /** Null when no harness is selected. */
  driver: PromptDriver | null;
  systemPromptConstants?: SystemPromptConstants;
  mode?: PromptMode;
  /**
   * Left out, the shipped rules apply. The text is normalized before use, also when it is blank.
   */
  agentBehaviorPrompt?: string;
  /** Harness, provider and model, for memory that only some models need. */
  modelKey?: string;
  executionScope?: ExecutionScope;
  workspaceScope?: WorkspaceScope;
  assistantId?: string;
  scopeBucketId?: string;
  /** Sent after the layers. */
  extraContent?: string;
  /** Hears of what should be in the prompt and can't be read. */
  leftOut?: ((what: string) => void) | undefined;
}

const MODE_LABELS: Readonly<Record<PromptMode, string>> = {
  implement: 'Implement',
  chat: 'Chat',
  brainstorm: 'Brainstorm',
  assistant: 'Assistant',
};
/**
 * Shown to the user but not sent. The wording must remain one that `isPromptPlaceholder`
 * recognises, or the model would be told this as if it were a memory.
 */
const NO_MEMORY = 'No memory entries configured.';

/** Puts together what an agent is told before a conversation. The layers are also what the user sees of it. */
export class PromptAssembler {
  readonly #memory: PromptMemory | undefined;

  constructor(memory?: PromptMemory) {
    this.#memory = memory;
  }

  async getLayers(input: PromptInput): Promise<PromptLayer[]> {
    const {
      projectId,
      threadId,
      mode = 'implement',
      systemPromptConstants,
      modelKey,
      assistantId,
      scopeBucketId,
      leftOut,
    } = input;
    const memory = await this.#memory?.formatCurrent(
      projectId,
      threadId,
      modelKey,
      assistantId,
      scopeBucketId,
      leftOut,
    );
    // Memory gets a layer even when there is none. Without it, the assembly would take the
    // application layer for memory and leave it out of the prompt.
    return [
      ...workspaceLayer(input),
      ...behaviorLayer(input),
      layer(
        `Application: ${APP_NAME} (${MODE_LABELS[mode]} mode)`,
        this.#buildAppLayerContent(mode, systemPromptConstants),
      ),
      layer('Memory', memory || NO_MEMORY),
    ];
  }

  /** The text of a turn's system prompt, with all layers behind it. Memory stands apart, as it may change with each turn. */
  async getAssembledPromptWithLayers(
    input: PromptInput,
  ): Promise<{ prompt: string; memory: string; layers: PromptLayer[] }> {
    const layers = await this.getLayers(input);
    const { extraContent = '' } = input;
    // Drops skipped layers first, then blank ones and placeholders. The layers themselves stay
    // unchanged, so the returned list still has those that were not sent.
    const textOf = (each: readonly PromptLayer[]): string[] =>
      each
        .filter(({ skipInPrompt }) => !skipInPrompt)
        .map(({ content }) => content.trim())
        .filter((text) => text && !isPromptPlaceholder(text));
    const sent = textOf(layers.slice(0, -1));
    // Trimming only decides whether there is something to send. The content itself goes out with
    // its own spacing, as the last part of the prompt.
    if (extraContent.trim()) sent.push(extraContent);
    return { prompt: sent.join('\n\n'), memory: textOf(layers.slice(-1)).join(''), layers };
  }

  /**
   * In chat and assistant mode, or when the constant for the mode is missing, the layer consists
   * of the background agent instruction alone.
   */
  #buildAppLayerContent(mode: PromptMode, constants: SystemPromptConstants = {}): string {
    const stage =
      mode === 'implement'
        ? constants.SPEC_IMPLEMENT_SYSTEM_PROMPT
        : mode === 'brainstorm'
          ? constants.SPEC_BRAINSTORM_SYSTEM_PROMPT
          : '';
    return [BACKGROUND_AGENT_CONTROL_INSTRUCTION, stage].filter(Boolean).join('\n\n');
  }
}

/**
 * Characters are UTF-16 units, so an emoji may count as two or more.
 */
export function layerSize(content: string): Pick<PromptLayer, 'characters' | 'estimatedTokens'> {
  return { characters: content.length, estimatedTokens: estimateTextTokens(content) };
}

/**
 * Texts that differ only in the amount or kind of whitespace between words share a hash, so it
 * can't tell a change of layout.
 */
export function layerDevHash(content: string): string {
  return createHash('sha256').update(normalizeLayerContent(content), 'utf8').digest('hex');
}

export function normalizeLayerContent(content: string): string {
  return content.replace(/\s+/g, ' ').trim();
}

/**
 * Returns a list so that an omitted workspace adds nothing when spread. The switch has no default:
 * with strict null checks, a new scope without a case fails to compile.
 */
function workspaceLayer({ driver, projectPath, workspaceScope = 'full' }: PromptInput): PromptLayer[] {
  const name = driver?.name ?? 'Agent Harness';
  switch (workspaceScope) {
    case 'omitted':
      return [];
    case 'assistant':
      return [layer('Assistant workspace', assistantWorkspaceGuard(driver, projectPath))];
    case 'abbreviated':
      return [layer(`Harness: ${name} (scope guard)`, abbreviatedWorkspaceGuard(driver, projectPath))];
    case 'full':
      return [layer(`Harness: ${name}`, buildWorkspaceContext(driver, projectPath))];
  }
}

function behaviorLayer({
  driver,
  executionScope = 'project-thread',
  agentBehaviorPrompt = DEFAULT_AGENT_BEHAVIOR_PROMPT,
}: PromptInput): PromptLayer[] {
  // The default in the parameters covers a missing prompt only. A blank or overlong one is dealt
  // with by this call, before the scope is looked at.
  const behavior = normalizeAgentBehaviorPrompt(agentBehaviorPrompt);
  if (executionScope === 'assistant') return [layer('Agent behavior (Assistant)', behavior, true)];
  if (executionScope !== 'project-thread') return [];
  // A harness with its own computer use must not also be told to use the app's. Without a driver
  // the text is gated as for a harness that has none.
  return [
    layer(
      'Agent behavior (Project thread)',
      gateCuaDriverBehaviorPrompt(behavior, driver?.nativeComputerUse ?? false),
      true,
    ),
  ];
}

/**
 * Hash and size are taken from the content as given, so the size may slightly exceed what is sent
 * after trimming.
 */
function layer(title: string, content: string, editable = false): PromptLayer {
  return { title, content, editable, defaultOpen: false, devHash: layerDevHash(content), ...layerSize(content) };
}
