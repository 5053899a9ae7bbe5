/*
 * Builds the browser agent from the app's services and ties its page bindings to conversations.
 * Deleting a thread forgets its pages, and an IPC call binds a page to a thread or releases it.
 */
import { assertRecord, requireString } from '../../../lib/validation.ts';
import { requestBrowserActionApproval } from '../../chat/chat-engine/cards/browser-action-approval.ts';
import type { Core } from '../../core/core.ts';
import type { BrowserService } from '../browser-service.ts';
import { validateOptionalBoxId, validateProjectId, validateTabId, validateThreadId } from '../validation/ids.ts';
import { BrowserAgent } from './browser-agent.ts';

export function startBrowserAgent(core: Core, browser: BrowserService): BrowserAgent {
  const agent = new BrowserAgent(browser, {
    approve: (request) => requestBrowserActionApproval(core.chatEngine, request),
    chooseFiles: (options) => core.shell.dialogs.showOpen({ ...options, parent: browser.window }),
    // Passed as a function, so the config is asked for at each use and not once at the start.
    settings: () => core.storage.getConfig(),
  });
  core.hooks.threadDeleted.add((projectId, threadId) => agent.pages.forget({ projectId, threadId }));

  core.ipc.handle('browser:bindThreadPage', (_event, project, thread, page) => {
    const conversation = { projectId: validateProjectId(project), threadId: validateThreadId(thread) };
    // Null is a valid message that releases the page, so it is handled before any page fields are
    // read.
    if (page === null) return agent.pages.bind(conversation, null);
    const { tabId, url, boxId } = assertRecord(page, 'Browser page');
    // The fields are validated while the argument is built, so one that throws leaves the earlier
    // binding in place.
    agent.pages.bind(conversation, {
      tabId: validateTabId(tabId),
      url: requireString(url, 'Browser URL', true),
      boxId: validateOptionalBoxId(boxId),
    });
  });
  return agent;
}
