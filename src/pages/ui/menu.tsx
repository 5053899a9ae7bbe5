import { ContextMenu as BaseContextMenu } from '@base-ui/react/context-menu';
import { Menu as BaseMenu } from '@base-ui/react/menu';
import { ChevronRight } from 'lucide-react';
import { createContext, memo, use, useState, type ReactElement, type ReactNode, type RefObject } from 'react';
import { EntryChooser } from '../palette/entry-chooser.tsx';
import { Mark } from './mark.tsx';
import { useFocusAfterList } from './use-returning-focus.ts';

export interface MenuEntry {
  label: string;
  /** Below the label: what is to be found there. */
  note?: string | undefined;
  /** Where two entries may have one label. */
  key?: number;
  /** The address of a small picture. */
  icon?: string;
  /** What stands at the right: a shortcut, or a fact. */
  keys?: string;
  disabled?: boolean;
  /** One of several, and the one that holds now. */
  checked?: boolean;
  /** Draws a line above. */
  apart?: boolean;
  /** Further entries that open beside this one. */
  entries?: readonly MenuEntry[];
  run?: () => void;
}

/** A list, or what makes it when it is opened. */
type EntryList = readonly MenuEntry[] | (() => readonly MenuEntry[]);

/** Of more, one is looked for by its name. */
const MOST_BESIDE = 15;

type LongEntry = MenuEntry & Required<Pick<MenuEntry, 'entries'>>;
const ChooseIn = createContext<((entry: LongEntry) => void) | undefined>(undefined);

const isLong = (entry: MenuEntry): entry is LongEntry =>
  entry.entries !== undefined && entry.entries.length > MOST_BESIDE && !entry.entries.some(({ entries }) => entries);

/** What a menu draws, and what takes its place once it has led to a long list. */
function useLongLists(
  trigger: RefObject<HTMLElement | null>,
): [within: (popup: ReactNode) => ReactNode, list: ReactNode] {
  const [open, setOpen] = useState<LongEntry | null>(null);
  return [
    (popup) => <ChooseIn value={setOpen}>{popup}</ChooseIn>,
    open && <EntryChooser label={open.label} entries={open.entries} trigger={trigger} onClose={() => setOpen(null)} />,
  ];
}

export function Entries({ entries: given }: { entries: EntryList }): ReactNode {
  const entries = typeof given === 'function' ? given() : given;
  const hasTicks = entries.some(({ checked }) => checked !== undefined);
  const chooseIn = use(ChooseIn);
  return entries.map((entry) => (
    <div key={entry.key ?? entry.label} role="presentation" className={entry.apart ? 'apart' : undefined}>
      {chooseIn && isLong(entry) ? (
        <BaseMenu.Item className="entry" onClick={() => chooseIn(entry)}>
          <span className="cut">{entry.label}…</span>
        </BaseMenu.Item>
      ) : entry.entries ? (
        <Submenu label={entry.label} entries={entry.entries} />
      ) : (
        <BaseMenu.Item className="entry" disabled={entry.disabled} onClick={entry.run} aria-description={entry.note}>
          {hasTicks && <span className="ticked">{entry.checked && <Mark name="done" label="Chosen" />}</span>}
          {entry.icon && <img className="m" src={entry.icon} alt="" />}
          <span className="cut">
            {entry.label}
            {entry.note && (
              <span className="note" aria-hidden="true">
                {entry.note}
              </span>
            )}
          </span>
          {entry.keys && <kbd>{entry.keys}</kbd>}
        </BaseMenu.Item>
      )}
    </div>
  ));
}

function Submenu({ label, entries }: { label: string; entries: readonly MenuEntry[] }) {
  return (
    <BaseMenu.SubmenuRoot>
      <BaseMenu.SubmenuTrigger className="entry">
        <span className="cut">{label}</span>
        <ChevronRight className="i" />
      </BaseMenu.SubmenuTrigger>
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="floating" alignOffset={-4}>
          <BaseMenu.Popup className="menu">
            <Entries entries={entries} />
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.SubmenuRoot>
  );
}

/** A button that opens a list of things to do. `trigger` is the button itself. */
export const Menu = memo(function Menu({
  trigger,
  entries,
  about,
  align = 'end',
}: {
  trigger: ReactElement;
  entries: EntryList;
  /** At the foot: what a word of this app means that the entries use. */
  about?: string;
  align?: 'start' | 'end';
}) {
  const from = useFocusAfterList();
  const [within, longList] = useLongLists(from.trigger);
  return (
    <BaseMenu.Root modal={false} onOpenChange={from.onOpenChange}>
      <BaseMenu.Trigger
        ref={from.trigger}
        render={trigger}
        onKeyDown={(event) => {
          // It opens at any arrow key, also at one that is a shortcut's.
          if (event.altKey) event.preventBaseUIHandler();
        }}
      />
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="floating" sideOffset={4} align={align}>
          <BaseMenu.Popup className="menu" finalFocus={from.finalFocus}>
            {within(<Entries entries={entries} />)}
            {about && <p className="apart about">{about}</p>}
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
      {longList}
    </BaseMenu.Root>
  );
});

/** The same list at the pointer, or at the element when the keyboard asks for it. */
export function ContextMenu({ children, entries }: { children: ReactElement; entries: EntryList }) {
  const from = useFocusAfterList();
  const [within, longList] = useLongLists(from.trigger);
  return (
    <BaseContextMenu.Root>
      <BaseContextMenu.Trigger ref={from.trigger} render={children} />
      <BaseContextMenu.Portal>
        <BaseContextMenu.Positioner className="floating">
          <BaseContextMenu.Popup className="menu" finalFocus={from.finalFocus}>
            {within(<Entries entries={entries} />)}
          </BaseContextMenu.Popup>
        </BaseContextMenu.Positioner>
      </BaseContextMenu.Portal>
      {longList}
    </BaseContextMenu.Root>
  );
}
