/*
 * Draws a button that opens a list and reports the entry taken from it. The number of choices
 * decides which of two lists appears, one with a search field or a plain one. Both take the same
 * props, let one hook look after the focus when the list opens and closes, and draw their entries
 * alike. The taken value stays with the caller: it comes in as `value`, goes out through
 * `onChange`, and the button changes only once the new value comes back.
 */
import { Combobox } from '@base-ui/react/combobox';
import { Select } from '@base-ui/react/select';
import { ChevronDown } from 'lucide-react';
import { useRef, type ReactNode } from 'react';
import { hasWords } from './has-words.ts';
import { Mark } from './mark.tsx';
import type { Choice } from './segments.tsx';
import { useFocusAfterList } from './use-returning-focus.ts';

/** Of more, one is looked for by any part of its name. */
const MOST_READ = 15;

interface Props<T extends string | number> {
  /**
   * Read out as the button's name and shown as its tooltip, but not drawn beside it.
   */
  label: string;
  /** A fact stands beside the name; a note tells below it what choosing it means. */
  choices: readonly (Choice<T> & { fact?: string; note?: string })[];
  /**
   * May match none of the choices: no entry is ticked then, and the button reads "Choose" unless
   * `children` is given.
   */
  value: T;
  onChange: (value: T) => void;
  /**
   * Called at each opening, not at closing.
   */
  onOpen?: () => void;
  /** What the button shows; else the label of the taken choice. */
  children?: ReactNode;
  /**
   * Takes the place of the class `pick` and is not added to it.
   */
  className?: string;
  autoFocus?: boolean;
}

/** One of many choices, opened from its button. */
export function Pick<T extends string | number>(props: Props<T>) {
  // 15 choices still get the plain list, 16 the one with the search field. If the number crosses
  // that limit while the list is open, React mounts the other component anew, and the open list
  // and a typed query are gone.
  return props.choices.length > MOST_READ ? <LongPick {...props} /> : <ShortPick {...props} />;
}

/**
 * Hands whole choices to the combobox, so that its filter can read label and fact; a note is not
 * searched. The value is therefore looked up on the way in and unwrapped on the way out.
 */
function LongPick<T extends string | number>({
  label,
  choices,
  value,
  onChange,
  onOpen,
  children,
  className = 'pick',
  autoFocus,
}: Props<T>) {
  const from = useFocusAfterList();
  // Null means that nothing is taken; with undefined the combobox would keep a value of its own.
  const taken = choices.find((choice) => choice.value === value) ?? null;
  return (
    <Combobox.Root
      items={choices}
      value={taken}
      isItemEqualToValue={(one, other) => one.value === other.value}
      filter={(choice, query) => hasWords([choice.label, choice.fact].join(' '), query)}
      autoHighlight
      onValueChange={(next) => {
        // A cleared selection arrives as null and goes no further. The test is on the choice, not
        // on its value, so 0 or an empty string still gets through.
        if (next) onChange(next.value);
      }}
      onOpenChange={(open, details) => {
        from.onOpenChange(open, details);
        if (open) onOpen?.();
      }}
    >
      <Combobox.Trigger ref={from.trigger} className={className} autoFocus={autoFocus} aria-label={label} title={label}>
        {children ?? <b>{taken?.label ?? 'Choose'}</b>}
        <ChevronDown className="i" />
      </Combobox.Trigger>
      <Combobox.Portal>
        <Combobox.Positioner className="floating" sideOffset={4} align="start">
          <Combobox.Popup className="menu" finalFocus={from.finalFocus} aria-label={label}>
            <Combobox.Input className="find-entry" aria-label="Find" placeholder={`Find one of ${choices.length}`} />
            <Combobox.Empty>
              <p className="about">Nothing is called that.</p>
            </Combobox.Empty>
            <Combobox.List>
              {(choice: (typeof choices)[number]) => (
                <Combobox.Item key={choice.value} value={choice} className="entry">
                  <span className="ticked">
                    <Combobox.ItemIndicator>
                      <Mark name="done" label="Chosen" />
                    </Combobox.ItemIndicator>
                  </span>
                  <Words choice={choice}>{choice.label}</Words>
                </Combobox.Item>
              )}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}

/**
 * The note stands within the name's span, the fact beside it. The name comes as `children` because
 * the plain list has to wrap it in its own `ItemText`.
 */
function Words({
  choice: { fact, note },
  children,
}: {
  choice: { fact?: string; note?: string };
  children: ReactNode;
}) {
  return (
    <>
      <span>
        {children}
        {note && <span className="note">{note}</span>}
      </span>
      {fact && <span className="fact">{fact}</span>}
    </>
  );
}

/**
 * Hands bare values to the select. A change counts only if an entry was pressed or a letter key is
 * down at that moment.
 */
function ShortPick<T extends string | number>({
  label,
  choices,
  value,
  onChange,
  onOpen,
  children,
  className = 'pick',
  autoFocus,
}: Props<T>) {
  /** Letters choose on the closed button, too. */
  const isTyping = useRef(false);
  const from = useFocusAfterList();
  return (
    <Select.Root
      value={value}
      onValueChange={(next, { reason }) => {
        // When the choices change, the component falls back to the value it began with, which nobody chose.
        if (next !== null && (reason === 'item-press' || isTyping.current)) onChange(next);
      }}
      onOpenChange={(open, details) => {
        from.onOpenChange(open, details);
        if (open) onOpen?.();
      }}
      modal={false}
    >
      <Select.Trigger
        ref={from.trigger}
        className={className}
        autoFocus={autoFocus}
        aria-label={label}
        title={label}
        onKeyDownCapture={({ key, ctrlKey, altKey, metaKey }) => {
          // Capturing runs before the handlers that bubble, so the flag is set by the time a
          // letter changes the value. "b" has length 1 and counts, as does a space; "ArrowDown"
          // does not, nor does Ctrl with a letter.
          isTyping.current = key.length === 1 && !ctrlKey && !altKey && !metaKey;
        }}
        onKeyUp={() => {
          // Left set, it would let a later change that nobody made pass as typed.
          isTyping.current = false;
        }}
      >
        {children ?? <b>{choices.find((choice) => choice.value === value)?.label ?? 'Choose'}</b>}
        <ChevronDown className="i" />
      </Select.Trigger>
      <Select.Portal>
        <Select.Positioner className="floating" sideOffset={4} alignItemWithTrigger={false} align="start">
          <Select.Popup className="menu" finalFocus={from.finalFocus}>
            {choices.map((choice) => (
              <Select.Item key={choice.value} value={choice.value} className="entry">
                <span className="ticked">
                  <Select.ItemIndicator>
                    <Mark name="done" label="Chosen" />
                  </Select.ItemIndicator>
                </span>
                <Words choice={choice}>
                  <Select.ItemText>{choice.label}</Select.ItemText>
                </Words>
              </Select.Item>
            ))}
          </Select.Popup>
        </Select.Positioner>
      </Select.Portal>
    </Select.Root>
  );
}
