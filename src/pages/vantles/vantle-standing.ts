import { size } from '../../lib/sizes.ts';
import type { VantlePeek, VantleSetupOperation } from '../../lib/types/vantle-setup.ts';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { count } from '../ui/count.ts';
import type { MarkName } from '../ui/mark.tsx';
import { isActive } from './vantles.ts';

/** For so long a machine is as busy, and has as much room, as a check has found. */
const FIGURES_HOLD_MS = 5 * 60_000;

/** How a machine is doing, in a mark and a few words. */
export function standingOf(
  { connectionStatus }: PresentedVantleEntry,
  peek: VantlePeek | undefined,
  setup: VantleSetupOperation | null | undefined,
  isChecking: boolean,
  now: number,
): { mark: MarkName; words: string } {
  if (setup && isActive(setup)) return { mark: 'run', words: 'Being set up' };
  if (peek?.probe && now - peek.checkedAt < FIGURES_HOLD_MS) {
    const { activeRuns, specs } = peek.probe;
    const { memoryAvailableBytes: memory, diskAvailableBytes: disk } = specs;
    // As much as a line of the list holds.
    const agents = activeRuns > 0 && count(activeRuns, 'agent');
    const room = [memory !== undefined && `${size(memory)} memory`, `${size(disk)} disk free`];
    return { mark: 'done', words: [agents, ...room].filter(Boolean).join(', ') };
  }
  if (isChecking) return { mark: 'run', words: 'Being asked' };
  if (peek?.error !== undefined || connectionStatus?.state === 'disconnected')
    return { mark: 'fail', words: 'The last check failed' };
  if (connectionStatus ?? peek) return { mark: 'done', words: 'Answered when it was last asked' };
  return { mark: 'todo', words: 'Not set up yet' };
}
