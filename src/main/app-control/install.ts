import type { Utilities } from '../agent-tools/install.ts';
import { approveAppTool } from '../chat/chat-engine/cards/app-tool-approval.ts';
import type { Core } from '../core/core.ts';
import { AppControlBridge } from './app-control-bridge.ts';
import type { AppControlContext, OpenBrowser } from './app-control-executor.ts';

const SAYS_AGREED = 'The agent says that you agreed to this.';

export interface AppControl {
  /** The in-app browser sets it, so that `browser.open` makes a tab of the calling thread without the page. */
  openBrowser?: OpenBrowser;
}

/** Lets an agent at Full Access, or one that the user called with `@tdl-hey`, steer the app. */
export function installAppControl(core: Core, { gateway }: Utilities): AppControl {
  const control: AppControl = {};
  const bridge = new AppControlBridge(core.mainWindow);
  bridge.register(core.ipc);
  const executor = core.atFirstUse('app control', [], async () => {
    const { AppControlExecutor } = await import('./app-control-executor.ts');
    return new AppControlExecutor({
      bridge,
      openBrowser: () => control.openBrowser,
      getProject: (projectId) => core.projectManager.getProject(projectId),
      planUndo: (...turn) => core.checkpointManager.planUndo(...turn),
      getThread: async (projectId, threadId) => {
        await core.threadCreation.awaitReady(threadId);
        return core.threadManager.getThreadViaWorker(projectId, threadId);
      },
    });
  });
  gateway.setExecutor('appControl', {
    catalog: async (input, context) => (await executor.get()).catalog(input, contextOf(context)),
    call: async (input, context) =>
      (await executor.get()).call(input, contextOf(context), ([tool, description, reason = SAYS_AGREED]) =>
        approveAppTool(
          core.chatEngine,
          context,
          { permission: 'app_control', patterns: [], metadata: { tool, description } },
          { approved: false, risk: 'critical', reason },
        ),
      ),
  });
  return control;
}

/** The agent reads it, so it holds no more than this. */
function contextOf({ projectId, projectPath, threadId, permissionLevel }: AppControlContext): AppControlContext {
  return { projectId, projectPath, threadId, permissionLevel };
}
