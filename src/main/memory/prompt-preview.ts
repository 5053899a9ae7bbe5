/*
 * Works out the prompt layers for a thread from its project, its settings and the state of its
 * specification. `promptLayersOf` looks these up, derives the execution scope and the mode, and
 * hands everything to a `PromptAssembler` that reads from the given memory service.
 */
import { DEFAULT_AGENT_ID } from '../../lib/agents.ts';
import { ASSISTANT_BEHAVIOR_PROMPT } from '../../lib/agent-behavior.ts';
import { modelKey } from '../../lib/providers/model-key.ts';
import type { PromptLayer } from '../../lib/types/prompt-layer.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { findHarness } from '../agents/harness-catalog.ts';
import { SYSTEM_PROMPT_CONSTANTS, workspaceScopeOf } from '../chat/chat-engine/prompts/behavior-prompt.ts';
import { type ExecutionScope, PromptAssembler, type PromptMode } from '../chat/prompt-assembler/prompt-assembler.ts';
import type { Core } from '../core/core.ts';
import type { MemoryService } from './memory-service.ts';

/**
 * Names just the methods used here, so a caller can pass less than a whole `Core`.
 */
export interface PreviewContext {
  projectManager: Pick<Core['projectManager'], 'getProject'>;
  threadManager: Pick<Core['threadManager'], 'getThread'>;
  storage: Pick<Core['storage'], 'getConfig'>;
  acpAgents: Pick<Core['acpAgents'], 'acpHarnessName'>;
  chatEngine: {
    engineeringLifecycle: Pick<Core['chatEngine']['engineeringLifecycle'], 'get'>;
    units: Pick<Core['chatEngine']['units'], 'spec'>;
  };
  memory: MemoryService;
}

/** What the thread's next turn is told, layer by layer. */
export async function promptLayersOf(
  context: PreviewContext,
  projectId: string,
  threadId: string,
): Promise<PromptLayer[]> {
  // A missing project is an error, a missing thread is not: the settings are then empty, the
  // default agent stands in, and the given thread ID is used.
  const project = await context.projectManager.getProject(projectId);
  if (!project) throw new Error(`Project not found: ${projectId}`);
  const thread = await context.threadManager.getThread(projectId, threadId);
  const settings = thread?.settings ?? {};
  const { harnessId = DEFAULT_AGENT_ID, providerId, modelId } = settings;
  const executionScope = executionScopeOf(projectId, settings.fileSystemMode);
  // A thread that belongs to an assistant task is assembled under the task's ID, while `modeOf`
  // still asks with the thread's own. The model key needs both provider and model; without them it
  // is left out, not set to undefined.
  return new PromptAssembler(context.memory).getLayers({
    projectId,
    threadId: thread?.assistantTaskId ?? threadId,
    projectPath: project.path ?? '',
    driver: {
      id: harnessId,
      name: findHarness(harnessId)?.name ?? context.acpAgents.acpHarnessName(harnessId) ?? 'OpenCode',
    },
    systemPromptConstants: SYSTEM_PROMPT_CONSTANTS,
    mode: await modeOf(context, projectId, threadId),
    agentBehaviorPrompt:
      executionScope === 'assistant'
        ? ASSISTANT_BEHAVIOR_PROMPT
        : (await context.storage.getConfig()).agentBehaviorPrompt,
    ...(providerId && modelId && { modelKey: modelKey(harnessId, providerId, modelId) }),
    executionScope,
    workspaceScope: workspaceScopeOf(executionScope, settings),
    ...(thread?.assistantId && { assistantId: thread.assistantId }),
    ...(thread?.scopeBucketId && { scopeBucketId: thread.scopeBucketId }),
  });
}

/**
 * `fileSystemMode` counts only in the inbox; the assistant space and real projects are settled
 * before it is looked at.
 */
function executionScopeOf(projectId: string, fileSystemMode = false): ExecutionScope {
  if (projectId === ASSISTANT_SPACE_ID) return 'assistant';
  if (projectId !== INBOX_PROJECT_ID) return 'project-thread';
  return fileSystemMode ? 'file-system-chat' : 'inbox-chat';
}

async function modeOf({ chatEngine }: PreviewContext, projectId: string, threadId: string): Promise<PromptMode> {
  if (projectId === ASSISTANT_SPACE_ID) return 'assistant';
  const lifecycle = chatEngine.engineeringLifecycle.get(projectId, threadId);
  // A selection of `none` means chat only while nothing has started. Once `startedAt` is set, the
  // thread goes on to the check below.
  if (!lifecycle || (lifecycle.selection === 'none' && lifecycle.startedAt === undefined)) return 'chat';
  // An active specification means it is still `brainstorm`. Without one, or without a spec unit,
  // the mode is `implement`.
  return (await chatEngine.units.spec?.getActiveSpec(projectId, threadId)) ? 'brainstorm' : 'implement';
}
