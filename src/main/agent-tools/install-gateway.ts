/*
 * Builds the gateway on top of the engine's storage, vault and registry, then wires it in both
 * directions. The engine receives units and tool names, so that turns can reach the gateway. The
 * gateway receives executors and utility handlers that lead back into the engine, mostly as
 * closures that do their work when a call arrives. The rest ties the gateway to the lifetime of
 * threads, projects and the app: deletions, startup clean-up and shutdown. The caller must already
 * have built the registry, editor, sign-ins, footprint and `changed` hook.
 */
import {
  APP_ARTIFACT_UTILITY_ID,
  APP_CITE_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
} from '../../lib/utilities/app-utility-ids.ts';
import { GATEWAY_TOOL_NAMES } from '../../lib/gateway/gateway-tools.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import { ChatEngineDeliverables } from '../chat/chat-engine/utilities/chat-engine-deliverables.ts';
import { ChatEngineSearchNudges } from '../chat/chat-engine/utilities/chat-engine-search-nudges.ts';
import { ChatEngineUtilities } from '../chat/chat-engine/utilities/chat-engine-utilities.ts';
import { agentProcessExecutor, commandReview } from '../chat/chat-engine/utilities/reviewed-processes.ts';
import { requestUtilitySuggestion } from '../chat/chat-engine/utilities/utility-suggestion.ts';
import type { Core } from '../core/core.ts';
import { mcpServersGone } from '../utilities/mcp/stdio-mcp-client.ts';
import { UtilityOrchestrationService } from '../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { UtilityRuntimeService } from '../utilities/utility-runtime-service.ts';
import { webExecutor } from '../utilities/web/web-executor.ts';
import { imageDescriptorExecutor } from './image-descriptor-executor.ts';
import type { Utilities } from './install.ts';
import { serverToolReview } from './server-tool-review.ts';
import { executeImageDescriptor } from '../chat/chat-engine/media/image-descriptor-runs.ts';
import { requestMcpSignIn } from '../chat/chat-engine/cards/chat-engine-mcp-sign-in.ts';

/** Gives every turn the gateway, and the gateway the tools that the engine itself carries out. */
export function installGateway(core: Core, utilities: Omit<Utilities, 'gateway'>): UtilityOrchestrationService {
  const { storage, vault, chatEngine, agentSecrets, scopeTool } = core;
  const { registry, editor, oauth, footprint, changed } = utilities;
  const gateway = new UtilityOrchestrationService({
    storage,
    registry,
    vault,
    oauth,
    // The editor drops what the outcomes replaced before the footprint is reconciled, so the
    // reconciliation sees the registry after that removal. If the first step rejects, the second
    // does not run.
    afterInstall: async (outcomes) => {
      await editor.forgetReplaced(outcomes);
      await footprint.reconcile();
    },
  });
  const runtimes = new UtilityRuntimeService(storage);
  const deliverables = new ChatEngineDeliverables(chatEngine);
  // `deliverables` has its own variable because its `artifacts` and `citations` are also served as
  // utilities further down. Both routes must share this one instance.
  chatEngine.addUnits({
    utilities: new ChatEngineUtilities(chatEngine, { gateway, runtimes, secrets: agentSecrets }),
    'search-nudges': new ChatEngineSearchNudges(chatEngine, gateway),
    deliverables,
  });
  chatEngine.state.gatewayToolNames = GATEWAY_TOOL_NAMES;
  agentSecrets.bindUtilities(registry);

  const { units } = chatEngine;
  // `units.secrets` is looked up when a request comes in, not while the gateway is being
  // installed.
  gateway.setExecutor('secretRequest', (input, context) => units.secrets.requestUtilitySecrets(input, context));
  gateway.setExecutor('sessionEnvironment', ({ threadId }) => agentSecrets.secretEnvironment(threadId));
  gateway.setExecutor('serverTool', serverToolReview(chatEngine));
  gateway.setExecutor('serverCommand', commandReview(chatEngine));
  gateway.setExecutor('agentProcess', agentProcessExecutor(chatEngine));
  gateway.setExecutor('utilitySuggestion', (entry, context) => requestUtilitySuggestion(chatEngine, entry, context));
  gateway.setExecutor('mcpSignIn', (target, context) => requestMcpSignIn(chatEngine, target, context));
  gateway.serveUtility(APP_ARTIFACT_UTILITY_ID, deliverables.artifacts);
  gateway.serveUtility(APP_CITE_UTILITY_ID, deliverables.citations);
  // Which project, thread and permission level the call acts for comes from the turn's `request`,
  // not from the `input` of the call. A request without a bucket falls back to
  // `DEFAULT_SCOPE_BUCKET_ID`.
  gateway.serveUtility(APP_SCOPE_UTILITY_ID, {
    invoke: ({ request }, _utility, action, input) => {
      const {
        projectId,
        threadId,
        threadTitle = '',
        scopeBucketId = DEFAULT_SCOPE_BUCKET_ID,
        permissionLevel,
      } = request;
      // `action` stands after the spread, so an `action` field inside `input` cannot replace the
      // operation that was called.
      return scopeTool.execute(
        { ...input, action },
        { projectId, threadId, threadTitle, scopeBucketId, permissionLevel },
      );
    },
  });
  const web = webExecutor((ref) => vault.resolve(ref));
  gateway.serveUtility('web_search', web);
  gateway.serveUtility('web_fetch', web);
  gateway.serveUtility(
    'image_descriptor',
    imageDescriptorExecutor(registry, (request) => executeImageDescriptor(chatEngine, request)),
  );

  // The module is imported inside the callback, so its loading waits until the callback runs.
  core.atFirstUse('capability lists', ['capabilities:'], async () =>
    (await import('./capability-lists.ts')).serveCapabilityLists(core, { registry, gateway }),
  );
  changed.add((utilityId) => gateway.applyRegistryChange(utilityId));
  // The gateway lets go of the thread before the editor does, and the hook's promise covers both
  // steps. A rejection from the gateway keeps the editor's step from running.
  core.hooks.threadDeleted.add(async (_projectId, threadId) => {
    await gateway.forgetThread(threadId);
    await editor.forgetThread(threadId);
  });
  core.hooks.projectDeleted.add((projectId) => editor.forgetProject(projectId));
  core.onStart('upkeep', 'utility runtimes', () => runtimes.removeAbandoned());
  // The runtimes are disposed after the gateway has finished, and `finally` makes that happen even
  // when its disposal rejects.
  core.onQuit('services', 'utility gateway', () => gateway.dispose().finally(() => runtimes.dispose()));
  core.onQuit('workers', 'tool servers', mcpServersGone);
  return gateway;
}
