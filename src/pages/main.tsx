// First, so that the styles of features refine these.
import './styles/index.css';
import { CSPProvider } from '@base-ui/react/csp-provider';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { errorText } from '../lib/error-text.ts';
import type { PageApi } from '../lib/ipc/page-api.ts';
import { App } from './app.tsx';
import { FEATURES } from './features.ts';
import { followCloseKey } from './state/close-key.ts';
import { followOpenedPaths } from './state/opened-paths.ts';
import { tellOfPresence } from './state/presence.ts';
import { Workspace, WorkspaceProvider } from './state/workspace.ts';
import { leaveCompositionsAlone } from './ui/compositions.ts';
import { FaultGuard } from './ui/fault-guard.tsx';
import { dropHeldKeys, dropSecondEnter } from './ui/second-enter.ts';
import { warmUp } from './warm-up.ts';
import { returnFocusAfterWork } from './window/focus-after-work.ts';

/**
 * Declared for its type alone: the global must be there before this script runs.
 */
declare const api: PageApi;

// This and the next listener catch what no code handled. A rejection's reason can be any value,
// hence `String`.
addEventListener('error', (event) => log(event.message, event.error));
addEventListener('unhandledrejection', (event) => log(String(event.reason), event.reason));
// What scrolls is a little narrower than its content, whose end lies below the scrollbar: nothing may move it sideways.
addEventListener(
  'scroll',
  ({ target }) => {
    // Scroll events do not bubble, so the listener captures. Setting 0 may fire another one, which
    // the check for a nonzero `scrollLeft` ends.
    if (target instanceof Element && target.scrollLeft && target.matches('.scroll')) target.scrollLeft = 0;
  },
  { capture: true, passive: true },
);
leaveCompositionsAlone();
returnFocusAfterWork();
dropSecondEnter();
dropHeldKeys();

const workspace = new Workspace(api, FEATURES);
// Features start outside React, so the repeated effects of StrictMode cannot start them twice, and
// before loading begins.
for (const feature of FEATURES) feature.start?.(workspace);
followCloseKey(workspace);
followOpenedPaths(workspace);
tellOfPresence(api);
// Only the warm-up waits for loading. Drawing starts at once, so the app must cope with a
// workspace that is still empty.
void workspace.load().then(() => warmUp(api));

const root = document.getElementById('root');
if (!root) throw new Error('The page has no place to draw in.');
createRoot(root, {
  // An error that a boundary catches does not reach the window's `error` event, so it is logged
  // here.
  onCaughtError: (error) => log(errorText(error), error),
}).render(
  <StrictMode>
    <CSPProvider disableStyleElements>
      <FaultGuard>
        <WorkspaceProvider value={workspace}>
          <App />
        </WorkspaceProvider>
      </FaultGuard>
    </CSPProvider>
  </StrictMode>,
);

/**
 * A failed log call must be swallowed: its rejection would reach the listener above, which would
 * log again, and so on.
 */
function log(message: string, error: unknown): void {
  const stack = error instanceof Error ? error.stack : undefined;
  void api
    .invoke('renderer:log', { source: 'page', level: 'error', message, ...(stack && { stack }) })
    .catch(() => undefined);
}
