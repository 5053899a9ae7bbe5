/*
 * Puts a button below an answer that opens the Studio on the last design or film among the turn's
 * tool steps, and renders nothing if there is none. A click opens the dock first and only then
 * waits for the thread's design state, whose current directory goes to `wantWork` along with the
 * work that was found.
 */
import { bareToolName } from '../../lib/conversation/tool-names.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { APP_DESIGN_UTILITY_ID, APP_VIDEO_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Turn, TurnItem } from '../conversation/turns.ts';
import { useWorkspace } from '../state/workspace.ts';
import { wantWork } from './open-studio.ts';

const KINDS = new Map<unknown, AuthoredWorkKind>([
  [APP_DESIGN_UTILITY_ID, 'design'],
  [APP_VIDEO_UTILITY_ID, 'video'],
]);

/** The design or film that a step was about. */
function workOf(item: TurnItem): { kind: AuthoredWorkKind; directory: string | undefined } | undefined {
  if (item.kind !== 'tool' || bareToolName(item.part.tool) !== 'tdl_util_use') return undefined;
  const { utility_id: utility, input } = item.part.state.input;
  const kind = KINDS.get(utility);
  const directory = isRecord(input) && typeof input['directory'] === 'string' ? input['directory'] : undefined;
  // An unlisted utility gives undefined, so the search passes over that step; a listed one counts
  // even without a directory.
  return kind && { kind, directory };
}

/** Below an answer whose agent has worked on a design or film. */
export function StudioLink({ turn }: { turn: Turn }) {
  const workspace = useWorkspace();
  const work = turn.items.map(workOf).findLast((each) => each !== undefined);
  if (!work) return null;
  const show = async (): Promise<void> => {
    const { api, navigation, notices } = workspace;
    const thread = workspace.currentThread();
    if (!thread) return;
    navigation.openDock('studio');
    // `thread` was read before this wait, so the wish stays with that thread if another is opened
    // meanwhile. Without a state, `insteadOf` is undefined and the wish still goes out.
    const state = await notices.attempt(() => api.invoke('design:getState', thread.projectId, thread.id));
    wantWork(workspace, thread.id, { ...work, insteadOf: state?.current?.directory });
  };
  return (
    <button type="button" className="quiet" onClick={() => void show()}>
      Show in the Studio
    </button>
  );
}
