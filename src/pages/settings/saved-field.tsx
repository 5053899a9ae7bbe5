import { useEffect, useEffectEvent, useRef, useState, type KeyboardEvent } from 'react';
import { Setting } from './setting.tsx';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { OutrunLine } from '../ui/outrun-line.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';

interface Props {
  name: string;
  /** Tells it from other fields with its name: what was refused is still there after a look elsewhere. Not for texts that may hold a key. */
  of?: string;
  note?: string;
  value: string;
  placeholder?: string;
  /** Several lines; or a key, which is never read back. */
  kind?: 'lines' | 'secret';
  onSave: (text: string) => Promise<void>;
}

/**
 * A setting that is kept when the person leaves its field. What was refused stays there, with the reason. Esc closes the page
 * without leaving the field first: half a key must not take the place of a whole one, so nothing is sent, and that is said.
 */
export function SavedField({ name, of, note, value, placeholder, kind, onSave }: Props) {
  const { notices } = useWorkspace();
  const unsaved = useUnsaved<string>(`${name} ${of}`, value);
  const [written, setWritten] = useState<string | null>(null);
  const isKept = of !== undefined;
  const typed = isKept ? unsaved.content : written;
  const [refusal, setRefusal] = useState(typed === null ? undefined : { typed, reason: 'This is not saved yet.' });
  const sending = useRef<string>(null);
  const newsId = `not saved ${name} ${of}`;
  async function save(): Promise<void> {
    if (typed === null || typed === sending.current || (isKept && unsaved.isOutrun)) return;
    sending.current = typed;
    try {
      if (typed !== value) await onSave(typed);
      if (isKept) unsaved.settle(typed);
      else setWritten((now) => (now === typed ? null : now));
      setRefusal(undefined);
      notices.dismiss(newsId);
    } finally {
      sending.current = null;
    }
  }
  const isShown = useRef(true);
  const leave = () =>
    void save().catch((error: unknown) => {
      const reason = sentenceOf(error);
      // The page may have gone meanwhile.
      if (!isShown.current) notices.add({ id: newsId, kind: 'error', message: `“${name}” was not saved: ${reason}` });
      else if (typed !== null) setRefusal({ typed, reason });
    });
  const [found] = useState(typed);
  const leavePage = useEffectEvent(() => {
    if (typed === null || typed === value || typed === found || typed === sending.current) return;
    const rest = isKept ? ' yet. What you typed is still there.' : '.';
    notices.add({ id: newsId, kind: isKept ? 'asks' : 'error', message: `“${name}” was not saved${rest}` });
  });
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      leavePage();
    };
  }, []);
  const takeBack = () => {
    (isKept ? unsaved.change : setWritten)(null);
    setRefusal(undefined);
  };
  const isRefused = refusal !== undefined && typed !== null;
  const field = {
    className: 'field',
    'aria-label': name,
    'aria-invalid': isRefused,
    spellCheck: false,
    placeholder,
    value: typed ?? value,
    onChange: ({ target }: { target: { value: string } }) => (isKept ? unsaved.change : setWritten)(target.value),
    onBlur: leave,
  };
  const saveOnEnter = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') leave();
  };
  const refused = isRefused && (
    <span role="alert">
      <Mark name="fail" />
      {refusal.reason}{' '}
      <button type="button" className="quiet" onClick={takeBack}>
        Take back
      </button>
    </span>
  );
  return (
    <>
      <Setting name={name} note={refused || note}>
        {kind === 'lines' ? (
          <textarea {...field} rows={2} />
        ) : (
          <input {...field} type={kind === 'secret' ? 'password' : 'text'} autoComplete="off" onKeyDown={saveOnEnter} />
        )}
      </Setting>
      {isKept && <OutrunLine unsaved={unsaved} theirs={value} />}
    </>
  );
}
