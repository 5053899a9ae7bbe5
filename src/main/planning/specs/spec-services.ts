import type { Planning } from '../planning.ts';

/** What the units of specifications share. */
export type SpecServices = Pick<Planning, 'files' | 'specs' | 'prds' | 'brainstorms' | 'assignments'>;
