/*
 * Draws one tick box per thing and reports the whole new list of ids: a newly ticked id goes to
 * the end, whatever its place in `all`, and the caller's array stays untouched.
 */
import { Tick } from './tick.tsx';

/** Any number of a few named things. */
export function Ticks({
  label,
  all,
  ticked,
  onChange,
}: {
  label: string;
  all: readonly { id: string; name: string }[];
  ticked: readonly string[];
  onChange: (ids: string[]) => void;
}) {
  return (
    <div role="group" aria-label={label}>
      {all.map(({ id, name }) => (
        <Tick
          key={id}
          checked={ticked.includes(id)}
          onChange={(isOn) => onChange(isOn ? [...ticked, id] : ticked.filter((each) => each !== id))}
        >
          {name}
        </Tick>
      ))}
    </div>
  );
}
