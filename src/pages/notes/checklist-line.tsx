/*
 * Draws one checklist item as a checkbox button, with a menu for setting a status directly and a
 * field for the evidence. It keeps no copy of the item: each edit goes through `change`, which
 * sends it off and hands the returned checklist to `onChange`, so the row looks different once the
 * parent passes a new item. Its one piece of state, `asked`, swaps the shown evidence for the
 * input.
 */
import { Check, Ellipsis } from 'lucide-react';
import { useState } from 'react';
import type { Checklist, ChecklistItem, ChecklistStatus } from '../../lib/types/plan.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';

const NAMES: Record<ChecklistStatus, string> = {
  pending: 'Open',
  in_progress: 'At work',
  blocked: 'Stuck',
  complete: 'Done',
};
/**
 * The order here is the order of the menu entries.
 */
const STATUSES: readonly ChecklistStatus[] = ['pending', 'in_progress', 'blocked', 'complete'];

/** A point of the checklist: how it stands, and what shows that it is done. */
export function ChecklistLine({
  item,
  projectId,
  onChange,
}: {
  item: ChecklistItem;
  projectId: string;
  onChange: (checklist: Checklist | null) => void;
}) {
  const { api, notices } = useWorkspace();
  const [asked, setAsked] = useState(false);
  const { status, content, evidence } = item;
  // Nothing is drawn ahead of the answer: `onChange` runs after the call has come back, so a
  // failed call leaves the row as it was. The tick and the menu leave `shown` out; the evidence
  // field passes the present status along with its text.
  const change = (next: ChecklistStatus, shown?: string) =>
    void notices.attempt(async () =>
      onChange(await api.invoke('checklist:updateItem', projectId, item.threadId, item.id, next, shown)),
    );
  // A click on a point at work or stuck completes it, while a click on a completed one takes it
  // back to pending and not to the status it had before.
  const done = status === 'complete';
  return (
    <div className="point">
      <button
        type="button"
        role="checkbox"
        className="option tick"
        aria-checked={done}
        onClick={() => change(done ? 'pending' : 'complete')}
      >
        <kbd>{done && <Check />}</kbd>
        <span>
          {content}
          {(status === 'in_progress' || status === 'blocked') && <span className="fact">{NAMES[status]}</span>}
          {evidence && !asked && <small>{evidence}</small>}
        </span>
      </button>
      <Menu
        entries={[
          ...STATUSES.map((each) => ({ label: NAMES[each], checked: each === status, run: () => change(each) })),
          { label: 'Say what shows it', apart: true, run: () => setAsked(true) },
        ]}
        trigger={<IconButton label={`More for ${content}`} icon={Ellipsis} />}
      />
      {asked && (
        <input
          className="field"
          autoFocus
          aria-label={`What shows that it is done: ${content}`}
          placeholder="What shows that it is done"
          defaultValue={evidence}
          onBlur={({ currentTarget: { value } }) => {
            setAsked(false);
            // An unchanged text sends nothing. Emptying the field does: with "tests pass" stored,
            // '' differs and is sent as the new evidence.
            if (value.trim() !== (evidence ?? '')) change(status, value.trim());
          }}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' && event.key !== 'Escape') return;
            event.stopPropagation();
            event.preventDefault();
            // Leaving the field is what saves, so Escape has to put the former text back before
            // the blur. Enter goes to the same blur with the typed text.
            if (event.key === 'Escape') event.currentTarget.value = evidence ?? '';
            event.currentTarget.blur();
          }}
        />
      )}
    </div>
  );
}
