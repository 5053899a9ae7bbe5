/*
 * Registers the browser agent with the gateway and returns the function that runs its operations.
 * Calls from the gateway, from app control and from the caller all meet in execute, which waits
 * for the agent and passes the call on. The modules for the agent and its catalog are imported
 * dynamically inside callbacks, so installing does not load them.
 */
import { APP_BROWSER_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { AppControl } from '../../app-control/install.ts';
import type { Core } from '../../core/core.ts';
import type { FirstUse } from '../../core/first-use.ts';
import type { UtilityOrchestrationService } from '../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserUtilityContext } from './browser-agent.ts';

export type ExecuteBrowserUtility = (
  operation: string,
  input: UnknownRecord,
  context: BrowserUtilityContext,
) => Promise<UnknownRecord>;

/** Gives agents the browser as a utility. Answers what carries an operation out, for the app's other callers. */
export function installBrowserAgent(
  core: Core,
  browser: FirstUse<BrowserService>,
  gateway: Pick<UtilityOrchestrationService, 'serveUtility'>,
  control: AppControl | undefined,
): ExecuteBrowserUtility {
  const agent = core.atFirstUse('browser agent', ['browser:bindThreadPage'], async () =>
    (await import('./start-agent.ts')).startBrowserAgent(core, await browser.get()),
  );
  const execute: ExecuteBrowserUtility = async (...call) => (await agent.get()).executeUtility(...call);
  gateway.serveUtility(APP_BROWSER_UTILITY_ID, {
    capability: async () => ({ tools: (await import('./operation-catalog.ts')).BROWSER_OPERATIONS }),
    // Only these fields of the request reach the agent as context, so an operation that needs
    // another one must have it added here.
    invoke: ({ request: { projectId, threadId, sessionId, permissionLevel }, ended }, _utility, operation, input) =>
      execute(operation, input, { projectId, threadId, sessionId, permissionLevel, ended }),
  });
  // Without app control there is nothing to hook into, and the other routes work unchanged.
  if (control) control.openBrowser = (params, context) => execute('open', params, context);
  return execute;
}
