import { Menu as BaseMenu } from '@base-ui/react/menu';
import { useEffect, useState } from 'react';
import { showKeys } from '../state/shortcuts.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Entries, type MenuEntry } from '../ui/menu.tsx';

interface Asked {
  at: DOMRect;
  /** The text field that was clicked, if any. */
  field: HTMLElement | undefined;
  editable: boolean;
  selected: string;
}

/** Cut, copy and paste, for a right click on text that has no menu of its own. */
export function EditMenu() {
  const { api, notices } = useWorkspace();
  const [asked, setAsked] = useState<Asked | null>(null);
  useEffect(() => {
    const ask = (event: MouseEvent) => {
      if (event.defaultPrevented) return;
      const found = describe(event);
      if (found.field || found.selected) setAsked(found);
    };
    addEventListener('contextmenu', ask);
    return () => removeEventListener('contextmenu', ask);
  }, []);
  if (!asked) return null;

  const { at, field, editable, selected } = asked;
  const { platform } = api.windowInfo;
  const isTerminal = field?.closest('.xterm') != null;
  // There the plain chord goes to the program, which Ctrl C would end.
  const chord = isTerminal && platform !== 'darwin' ? 'Mod Shift' : 'Mod';
  const entry = (label: string, key: string, possible: boolean, run: () => unknown): MenuEntry => ({
    label,
    keys: showKeys(`${chord} ${key}`, platform),
    disabled: !possible,
    run: () =>
      void notices.attempt(async () => {
        field?.focus();
        await run();
      }),
  });
  const copy = () => navigator.clipboard.writeText(selected);
  const exchange = [
    entry('Copy', 'C', selected !== '', copy),
    entry('Paste', 'V', editable, () => field && paste(field)),
  ];
  const entries = isTerminal
    ? exchange
    : [
        entry('Cut', 'X', editable && selected !== '', () => copy().then(() => document.execCommand('delete'))),
        ...exchange,
        entry('Select all', 'A', field !== undefined, () => document.execCommand('selectAll')),
      ];
  return (
    <BaseMenu.Root open modal={false} onOpenChange={(open) => !open && setAsked(null)}>
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="floating" anchor={{ getBoundingClientRect: () => at }} align="start">
          <BaseMenu.Popup className="menu" aria-label="Edit" finalFocus={() => field ?? false}>
            <Entries entries={entries} />
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}

function describe({ target, clientX, clientY }: MouseEvent): Asked {
  const at = new DOMRect(clientX, clientY);
  // A terminal puts its selection into a hidden field as it is clicked.
  const clicked = target instanceof Element ? (target.closest('.xterm')?.querySelector('textarea') ?? target) : null;
  if (
    clicked instanceof HTMLTextAreaElement ||
    (clicked instanceof HTMLInputElement && clicked.selectionEnd !== null)
  ) {
    const { value, selectionStart, selectionEnd, type, readOnly } = clicked;
    const selected = type === 'password' ? '' : value.slice(selectionStart ?? 0, selectionEnd ?? 0);
    return { at, field: clicked, editable: !readOnly, selected };
  }
  const field = clicked?.closest<HTMLElement>('[contenteditable="true"]') ?? undefined;
  return { at, field, editable: field !== undefined, selected: getSelection()?.toString() ?? '' };
}

/** Fields that treat pasted text in their own way get their event; in the others it is as if typed. */
async function paste(field: HTMLElement): Promise<void> {
  const text = await navigator.clipboard.readText();
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  if (field.dispatchEvent(event) && !field.closest('.xterm')) document.execCommand('insertText', false, text);
}
