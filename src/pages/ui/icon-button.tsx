import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';

type Props = Omit<ComponentProps<'button'>, 'aria-label' | 'children' | 'type'> & { label: string; icon: LucideIcon };

/** A button that is a picture alone. The pointer is told its name, or more in its `title`. */
export function IconButton({ label, icon: Icon, ...button }: Props) {
  return (
    <button type="button" className="icon" title={label} {...button} aria-label={label}>
      <Icon className="i" />
    </button>
  );
}
