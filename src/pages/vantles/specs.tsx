import { size } from '../../lib/sizes.ts';
import type { VantleSpecs } from '../../lib/types/vantle.ts';
import { Setting } from '../settings/setting.tsx';
import { count } from '../ui/count.ts';
import { wait } from '../ui/times.ts';

export function Specs({ specs }: { specs: VantleSpecs }) {
  const { hostname, platform, architecture, cpuCount, memoryBytes, memoryAvailableBytes } = specs;
  const facts = [
    ['Host name', hostname],
    ['System', `${platform}, ${architecture}`],
    ['Processors', count(cpuCount, 'core')],
    [
      'Memory',
      memoryAvailableBytes === undefined
        ? size(memoryBytes)
        : `${size(memoryAvailableBytes)} free of ${size(memoryBytes)}`,
    ],
    ['Disk', `${size(specs.diskAvailableBytes)} free of ${size(specs.diskBytes)}`],
    ['Node.js', specs.nodeVersion ?? 'Not installed'],
    ['Runs for', wait(specs.uptimeSeconds * 1_000)],
  ] as const;
  return facts.map(([name, fact]) => (
    <Setting key={name} name={name}>
      <span className="fact">{fact}</span>
    </Setting>
  ));
}
