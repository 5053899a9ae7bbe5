import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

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
          <button
            key={label}
            type="button"
            className="icon"
            aria-label={`${label}: ${name}`}
            title={label}
            onClick={run}
          >
            <Icon className="i" />
          </button>
        ))}
      </span>
    </div>
  );
}
