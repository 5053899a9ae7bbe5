/*
 * Puts an icon button before a menu of what can be done with the assistant. The entries are passed
 * as a function, so they are worked out when the menu calls for them.
 */
import { Ellipsis } from 'lucide-react';
import type { Assistant } from '../../lib/types/assistant.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { assistantEntries } from './assistant-entries.ts';

/** At the right of the head, whatever tab is open. */
export function MoreMenu({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  return (
    <Menu
      entries={() => assistantEntries(workspace, assistant)}
      trigger={<IconButton label={`More for ${assistant.name}`} icon={Ellipsis} />}
    />
  );
}
