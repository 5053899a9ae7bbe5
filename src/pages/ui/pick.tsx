import { Select } from '@base-ui/react/select';
import { ChevronDown } from 'lucide-react';
import { useRef, type ReactNode } from 'react';
import { Mark } from './mark.tsx';
import type { Choice } from './segments.tsx';
import { useFocusAfterList } from './use-returning-focus.ts';

/** One of many choices, opened from its button. */
export function Pick<T extends string | number>({
  label,
  choices,
  value,
  onChange,
  onOpen,
  children,
  className = 'pick',
  autoFocus,
}: {
  label: string;
  /** A fact stands beside the name; a note tells below it what choosing it means. */
  choices: readonly (Choice<T> & { fact?: string; note?: string })[];
  value: T;
  onChange: (value: T) => void;
  onOpen?: () => void;
  /** What the button shows; else the label of the taken choice. */
  children?: ReactNode;
  className?: string;
  autoFocus?: boolean;
}) {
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
      onOpenChange={(open) => {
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
          isTyping.current = key.length === 1 && !ctrlKey && !altKey && !metaKey;
        }}
        onKeyUp={() => {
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
                <span>
                  <Select.ItemText>{choice.label}</Select.ItemText>
                  {choice.note && <span className="note">{choice.note}</span>}
                </span>
                {choice.fact && <span className="fact">{choice.fact}</span>}
              </Select.Item>
            ))}
          </Select.Popup>
        </Select.Positioner>
      </Select.Portal>
    </Select.Root>
  );
}
