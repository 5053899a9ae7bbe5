import type { ReactNode } from 'react';
import { Segments, type Choice } from '../ui/segments.tsx';
import { useKept } from '../ui/use-kept.ts';
import type { DiffLayout } from './diff-view.tsx';

const LAYOUTS: Choice<DiffLayout>[] = [
  { value: 'split', label: 'Side by side' },
  { value: 'unified', label: 'Unified' },
];

/** How every page with room for both ways draws differences, and the switch between them. */
export function useDiffLayout(): [layout: DiffLayout, choice: ReactNode] {
  const [layout, setLayout] = useKept('diff-layout', ['split', 'unified'], 'split');
  return [layout, <Segments key="layout" label="Layout" choices={LAYOUTS} value={layout} onChange={setLayout} />];
}
