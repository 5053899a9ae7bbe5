import { Hook } from '../base/hook.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { CapabilityDiscoveryService } from '../capabilities/capability-discovery-service.ts';
import type { Core } from '../core/core.ts';
import { McpOAuthService } from '../utilities/mcp-oauth/mcp-oauth-service.ts';
import { REGISTRY_PATH, UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';
import { UtilityScopeFootprintService } from '../utilities/registry/utility-scope-footprint-service.ts';
import type { UtilityOrchestrationService } from '../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { installGateway } from './install-gateway.ts';
import { probeMcpServer } from './mcp-probe.ts';
import { validateMcpProbeTarget } from './mcp-probe-target.ts';
import { UtilityEditor } from './utility-editor.ts';
import { registerUtilityIpc } from './utility-ipc.ts';

export interface Utilities {
  registry: UtilityRegistryService;
  /** Deletes a utility with its secrets, its grant and its folder, and tells the running turns. */
  editor: UtilityEditor;
  oauth: McpOAuthService;
  /** Whoever writes to the registry past the editor reconciles afterwards. */
  footprint: UtilityScopeFootprintService;
  /** A utility that running turns may hold was changed, switched off or deleted. */
  changed: Hook<[utilityId: string]>;
  /** A feature gives agents its tools with `setExecutor`, and its utilities' operations with `serveUtility`. */
  gateway: UtilityOrchestrationService;
}

/** The tool servers, skills and services that agents may use. */
export function installUtilities(core: Core): Utilities {
  const { ipc, storage, vault, broadcast, projectManager, chatEngine } = core;
  const registry = new UtilityRegistryService(storage);
  const oauth = new McpOAuthService({
    vault,
    registry,
    broadcast: (event) => broadcast('utilities:oauthEvent', event),
  });
  const footprint = new UtilityScopeFootprintService(storage, {
    listUtilities: () => registry.list(),
    listProjectPaths: () => projectManager.listProjects().filter(hasFolderHere),
  });
  const changed = new Hook<[utilityId: string]>('utility changed');
  const announce = (utilityId: string): Promise<void> => changed.run(utilityId);
  const editor = new UtilityEditor({ registry, vault, oauth, footprint, changed: announce });

  registerUtilityIpc(ipc, { registry, editor, oauth, changed: announce });
  ipc.handle('capabilities:testMcp', (_, target) =>
    probeMcpServer(
      { registry, vault, oauth, readNativeServer: (source) => new CapabilityDiscoveryService().readMcp(source) },
      validateMcpProbeTarget(target),
    ),
  );
  storage.onWrite(REGISTRY_PATH, () => broadcast('utilities:changed'));
  chatEngine.state.capabilityDiscovery = new CapabilityDiscoveryService();
  chatEngine.state.mcpOAuth = oauth;
  core.onQuit('services', 'MCP sign-ins', () => oauth.dispose());

  const utilities = { registry, editor, oauth, footprint, changed };
  return { ...utilities, gateway: installGateway(core, utilities) };
}
