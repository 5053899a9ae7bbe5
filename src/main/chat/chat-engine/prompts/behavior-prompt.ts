/*
 * Builds the system prompt and the memory text with which an agent starts a turn. The request's
 * settings, or else the stored ones of the thread, pick the harness, whose driver is described to
 * the prompt assembler along with scope, mode and model. The layers that come back are recorded
 * for token attribution before prompt and memory are returned. When something on that path throws,
 * the caller is told through `leftOut`, and a project thread falls back to the shipped rules
 * without memory.
 */
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import {
  ASSISTANT_BEHAVIOR_PROMPT,
  DEFAULT_AGENT_BEHAVIOR_PROMPT,
  gateCuaDriverBehaviorPrompt,
  MERMAID_OUTPUT_INSTRUCTION,
  SPEC_BRAINSTORM_SYSTEM_PROMPT,
  SPEC_IMPLEMENT_SYSTEM_PROMPT,
} from '../../../../lib/agent-behavior.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { modelKey } from '../../../../lib/providers/model-key.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ExecutionScope, PromptMode, WorkspaceScope } from '../../prompt-assembler/prompt-assembler.ts';
import type { PromptDriver } from '../../prompt-assembler/workspace-guards.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { episodeFromPieces } from '../events/token-attribution.ts';

/** Also for whoever shows the user what agents are told. */
export const SYSTEM_PROMPT_CONSTANTS = {
  SPEC_BRAINSTORM_SYSTEM_PROMPT,
  SPEC_IMPLEMENT_SYSTEM_PROMPT,
  MERMAID_OUTPUT_INSTRUCTION,
};

export interface BehaviorPromptRequest {
  projectId: string;
  threadId: string;
  projectPath: string;
  mode: PromptMode;
  settings?: ThreadSettings;
  scope: ExecutionScope;
  /** Pairs the prompt with the usage of its turn. */
  attributionKey?: string;
  /** Hears of what could not be read. */
  leftOut?: (what: string) => void;
}

export interface BehaviorPrompt {
  /** Where the agent works, and how. */
  prompt: string;
  /** What is remembered for it. */
  memory: string;
}

/** Never rejects: a prompt is better sent with the shipped rules than not at all. */
export async function getBehaviorPrompt(host: ChatEngine, request: BehaviorPromptRequest): Promise<BehaviorPrompt> {
  const { projectId, threadId, projectPath, mode, scope } = request;
  // Declared outside the try, since the fallback below still asks it about computer use. It stays
  // undefined when the thread or the driver could not be loaded.
  let driver: AgentDriver | undefined;
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    // Settings of the request replace the stored ones as a whole. A field they lack is not filled
    // in from the thread: without `harnessId` the default agent is taken, even if the thread names
    // another.
    const settings = request.settings ?? thread?.settings ?? {};
    const { harnessId = DEFAULT_AGENT_ID, providerId, modelId } = settings;
    driver = await host.sharedDriver(harnessId);
    const assembler = host.state.promptAssembler;
    const { prompt, memory, layers } = await assembler.getAssembledPromptWithLayers({
      projectId,
      // A run of a task has the memory of its task.
      threadId: thread?.assistantTaskId ?? threadId,
      projectPath,
      mode,
      driver: driver ? await describeDriver(driver, projectPath) : null,
      systemPromptConstants: SYSTEM_PROMPT_CONSTANTS,
      agentBehaviorPrompt:
        scope === 'assistant' ? ASSISTANT_BEHAVIOR_PROMPT : (await host.storage.getConfig()).agentBehaviorPrompt,
      ...(providerId && modelId && { modelKey: modelKey(harnessId, providerId, modelId) }),
      executionScope: scope,
      workspaceScope: workspaceScopeOf(scope, settings),
      ...(thread?.assistantId && { assistantId: thread.assistantId }),
      ...(thread?.scopeBucketId && { scopeBucketId: thread.scopeBucketId }),
      leftOut: request.leftOut,
    });
    const { tokenAttribution } = host.state;
    // A project thread is booked under its mode, other scopes under their own name. Without a key
    // from the caller, turns of one thread on one harness share the key `harnessId:threadId`.
    tokenAttribution.recordPromptAttribution(
      episodeFromPieces(
        request.attributionKey ?? `${harnessId}:${threadId}`,
        scope === 'project-thread' ? mode : scope,
        harnessId,
        tokenAttribution.currentHarnessVersion() ?? undefined,
        layers,
      ),
    );
    return { prompt, memory };
  } catch (error) {
    const reason = errorText(error);
    host.log.error('Behavior prompt assembly failed', {
      projectId,
      threadId,
      mode,
      executionScope: scope,
      error: reason,
    });
    request.leftOut?.(`Your rules and what is remembered, since they can't be read: ${reason}`);
    // The shipped rules are meant for project threads alone, so other scopes get an empty prompt.
    if (scope !== 'project-thread') return { prompt: '', memory: '' };
    const nativeComputerUse = driver ? ((await describeDriver(driver, projectPath)).nativeComputerUse ?? false) : false;
    return { prompt: gateCuaDriverBehaviorPrompt(DEFAULT_AGENT_BEHAVIOR_PROMPT, nativeComputerUse), memory: '' };
  }
}

async function describeDriver(driver: AgentDriver, projectPath: string): Promise<PromptDriver> {
  const declared = driver.capabilities.nativeUtilities ?? [];
  // What the driver declares stands in when it has no resolver, when the resolver rejects, and
  // when it yields nothing. An empty list counts as an answer and overrides the declared one.
  const native = (await driver.resolveNativeUtilities?.(projectPath).catch(() => declared)) ?? declared;
  return { id: driver.id, name: driver.name, nativeComputerUse: native.includes('computer_use') };
}

/**
 * An ephemeral run gets `abbreviated` whatever its settings. A scope not named here gets that only
 * with a `fileSystemMode` set, and `omitted` otherwise.
 */
export function workspaceScopeOf(scope: ExecutionScope, { fileSystemMode }: ThreadSettings): WorkspaceScope {
  if (scope === 'assistant') return 'assistant';
  if (scope === 'project-thread') return 'full';
  return scope === 'ephemeral' || fileSystemMode ? 'abbreviated' : 'omitted';
}
