import { bareToolName } from '../../lib/conversation/tool-names.ts';
import { APP_DESIGN_UTILITY_ID, APP_VIDEO_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { Turn, TurnItem } from '../conversation/turns.ts';
import { useWorkspace } from '../state/workspace.ts';

const UTILITIES: readonly unknown[] = [APP_DESIGN_UTILITY_ID, APP_VIDEO_UTILITY_ID];

const isOnWork = (item: TurnItem): boolean =>
  item.kind === 'tool' &&
  bareToolName(item.part.tool) === 'tdl_util_use' &&
  UTILITIES.includes(item.part.state.input['utility_id']);

/** Below an answer whose agent has worked on a design or film. */
export function StudioLink({ turn }: { turn: Turn }) {
  const { navigation } = useWorkspace();
  if (!turn.items.some(isOnWork)) return null;
  return (
    <button type="button" className="quiet" onClick={() => navigation.openDock('studio')}>
      Show in the Studio
    </button>
  );
}
