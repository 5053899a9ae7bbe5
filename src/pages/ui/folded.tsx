import './folded.css';
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';

/** What few people need, behind a line that opens in place. */
export function Folded({ title, children }: { title: string; children: ReactNode }) {
  return (
    <details className="folded">
      <summary>
        <ChevronRight className="i" />
        {title}
      </summary>
      {children}
    </details>
  );
}
