import { useEffect, useState, type RefObject, type SyntheticEvent } from 'react';
import { createPortal } from 'react-dom';
import { plainText } from '../../lib/search/words.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { Chooser, type Hit } from './chooser.tsx';
import { rankOf } from './matching.tsx';

/** It lies outside of what it was opened in, whose own keys and clicks it must not reach. */
const keep = (event: SyntheticEvent) => event.stopPropagation();

/** The entries of a list that is too long to read through. */
export function EntryChooser({
  label,
  entries,
  trigger,
  onClose,
}: {
  label: string;
  entries: readonly MenuEntry[];
  /** Has the keyboard again afterwards, unless that has gone on. */
  trigger: RefObject<HTMLElement | null>;
  onClose: () => void;
}) {
  const [query, setQuery] = useState('');
  const wanted = query.trim();
  useEffect(
    () => () => {
      if (document.activeElement === document.body) trigger.current?.focus();
    },
    [trigger],
  );
  const hits = entries
    .filter(({ run, disabled }) => run && !disabled)
    .map((entry, index) => ({
      entry,
      index,
      rank: rankOf(entry.label, wanted) || Number(plainText(entry.label).includes(plainText(wanted))),
    }))
    .filter(({ rank }) => rank > 0)
    .sort((one, other) => other.rank - one.rank)
    .map(({ entry, index }): Hit => ({
      id: `entry-${index}`,
      group: label,
      title: entry.label,
      run: () => entry.run?.(),
      ...(entry.note && { where: entry.note }),
      ...(entry.keys && { keys: entry.keys }),
      ...(entry.checked && { mark: 'done' }),
    }));
  return createPortal(
    <div role="presentation" onKeyDown={keep} onPointerDown={keep} onClick={keep} onContextMenu={keep}>
      <Chooser
        label={label}
        placeholder={`Find one of ${entries.length}`}
        nothing="Nothing is called that."
        query={query}
        onQuery={setQuery}
        hits={hits}
        does="chooses it"
        onClose={onClose}
      />
    </div>,
    document.body,
  );
}
