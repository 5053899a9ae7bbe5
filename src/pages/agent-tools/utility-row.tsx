import { ToolRow } from '../conversation/steps/tool-row.tsx';
import type { ToolRowProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { utilitiesOf } from '../utilities/utilities.ts';

/** Agents name a utility by its id; the reader gets its name. */
export function UtilityRow(props: ToolRowProps) {
  const installed = useStore(utilitiesOf(useWorkspace()).list)?.value;
  return <ToolRow {...props} utilities={installed} />;
}
