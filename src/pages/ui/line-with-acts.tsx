import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from './icon-button.tsx';

export interface LineAct {
  label: string;
  icon: LucideIcon;
  run: () => void;
}

/** A line of a list with what can be done about it, shown while the pointer or the focus is there. */
export function LineWithActs({
  name,
  acts,
  children,
}: {
  name: string;
  acts: readonly LineAct[];
  children: ReactNode;
}) {
  return (
    <div className="news">
      {children}
      <span className="acts">
        {acts.map(({ label, icon: Icon, run }) => (
          <IconButton key={label} label={`${label}: ${name}`} icon={Icon} title={label} onClick={run} />
        ))}
      </span>
    </div>
  );
}
