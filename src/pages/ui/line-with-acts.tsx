import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from './icon-button.tsx';
import { dropSecondClick } from './second-click.ts';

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
      {/* The next line takes its place once it is dismissed. */}
      <span className="acts" onClickCapture={dropSecondClick}>
        {acts.map(({ label, icon: Icon, run }) => (
          <IconButton key={label} label={`${label}: ${name}`} icon={Icon} title={label} onClick={run} />
        ))}
      </span>
    </div>
  );
}
