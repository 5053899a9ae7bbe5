import { UNLOAD_TIMES } from '../../lib/settings/plain-settings.ts';
import type { UnloadOption } from '../../lib/types/app-config.ts';
import { Pick } from '../ui/pick.tsx';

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
  return <Pick label={label} className="pick boxed" value={value} choices={UNLOAD_TIMES} onChange={onChange} />;
}
