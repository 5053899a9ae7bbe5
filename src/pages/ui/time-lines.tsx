/*
 * Edits a list of times that the caller holds: each change, removal or addition hands over a new
 * array and leaves the old one as it was. An added line starts as an empty string.
 */
import { Plus, X } from 'lucide-react';
import { IconButton } from './icon-button.tsx';
import { dropSecondClick } from './second-click.ts';
import { TimeField } from './time-field.tsx';

/** Times of the day, at least one, each on a line of a form. */
export function TimeLines({
  label,
  times,
  onChange,
}: {
  label: string;
  times: readonly string[];
  onChange: (times: string[]) => void;
}) {
  // The last remaining line has no button to remove it. After a removal the next line moves up
  // under the pointer, so the second half of a double click is dropped before it removes that one
  // too.
  return (
    <>
      {times.map((time, index) => (
        <div key={index} className="line">
          <span>{index === 0 && label}</span>
          <span className="do">
            <TimeField
              aria-label={`Time ${index + 1}`}
              value={time}
              onChange={(next) => onChange(times.with(index, next))}
            />
            {times.length > 1 && (
              <IconButton
                label={`Remove time ${index + 1}`}
                icon={X}
                onClickCapture={dropSecondClick}
                onClick={() => onChange(times.toSpliced(index, 1))}
              />
            )}
          </span>
        </div>
      ))}
      <button type="button" className="quiet" onClick={() => onChange([...times, ''])}>
        <Plus className="i" />
        Add a time
      </button>
    </>
  );
}
