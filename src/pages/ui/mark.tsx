import type { ReactNode } from 'react';

/** The one set of shapes for the state of threads, tools, tasks and harnesses. The first three are tiles: somebody waits for you. */
const SHAPES = {
  command: { label: 'Waits for you: a command', shape: <path d="m3.5 4.5 3.5 3.5-3.5 3.5M8.5 11.75H13" /> },
  question: {
    label: 'Waits for you: a question',
    shape: (
      <g transform="translate(-2.4 -2.4) scale(.8667)" strokeWidth="2.1">
        <path d="M9.1 9a3 3 0 0 1 5.8 1c0 2-3 2.6-3 4.2" />
        <path d="M11.95 17.6h.01" strokeWidth="2.7" />
      </g>
    ),
  },
  secret: {
    label: 'Waits for you: a secret',
    shape: (
      <>
        <circle cx="5.5" cy="10.5" r="2.5" />
        <path d="M7.3 8.7 12.5 3.5M10 6l2 2" />
      </>
    ),
  },
  run: { label: 'Running', shape: <path d="M8 2.75a5.25 5.25 0 1 1-5.25 5.25" /> },
  plan: { label: 'Planning', shape: <circle cx="8" cy="8" r="5" strokeDasharray="2.1 2.1" /> },
  review: { label: 'Ready for your review', shape: <path d="M8 3 13 8 8 13 3 8Z" /> },
  fail: { label: 'Failed', shape: <path d="m4 4 8 8m0-8-8 8" strokeWidth="2" /> },
  fresh: {
    label: 'Finished, not read yet',
    shape: <circle cx="8" cy="8" r="3.25" fill="currentColor" stroke="none" />,
  },
  done: { label: 'Finished', shape: <path d="m3.5 8.5 3 3 6-7" /> },
  pause: { label: 'Paused', shape: <path d="M5.75 4v8m4.5-8v8" strokeWidth="2" /> },
  stop: { label: 'Stopped', shape: <path d="M4.5 4.5h7v7h-7z" /> },
  todo: { label: 'Not started', shape: <circle cx="8" cy="8" r="3.25" /> },
} satisfies Record<string, { label: string; shape: ReactNode }>;

export type MarkName = keyof typeof SHAPES;

/** Without a label of its own a mark says what its shape means. */
export function Mark({ name, label }: { name: MarkName; label?: string }) {
  return (
    <svg className={`m m-${name}`} viewBox="0 0 16 16" role="img" aria-label={label ?? SHAPES[name].label}>
      {SHAPES[name].shape}
    </svg>
  );
}
