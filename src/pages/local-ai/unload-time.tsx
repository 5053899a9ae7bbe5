import { UNLOAD_OPTIONS, type UnloadOption } from '../../lib/types/app-config.ts';
import { Pick } from '../ui/pick.tsx';

const UNLOAD_TIMES: Readonly<Record<UnloadOption, string>> = {
  '5m': 'After 5 minutes',
  '15m': 'After 15 minutes',
  '30m': 'After 30 minutes',
  '1h': 'After an hour',
  '4h': 'After 4 hours',
  keep: 'Never',
};

/** How long a model that nobody uses stays in memory. */
export function UnloadTime({
  label,
  value,
  onChange,
}: {
  label: string;
  value: UnloadOption;
  onChange: (value: UnloadOption) => void;
}) {
  return (
    <Pick
      label={label}
      className="pick boxed"
      value={value}
      choices={UNLOAD_OPTIONS.map((option) => ({ value: option, label: UNLOAD_TIMES[option] }))}
      onChange={onChange}
    />
  );
}
