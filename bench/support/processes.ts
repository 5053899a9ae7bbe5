import { readdirSync, readFileSync } from 'node:fs';

/** In `/proc`, the kernel counts time in hundredths of a second. */
const TICKS_PER_SECOND = 100;

function readStat(pid: number): string[] {
  return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
}

/** The time that a process has computed. */
export function cpuSecondsOf(pid: number): number {
  const fields = readStat(pid);
  return (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND;
}

/** With the pages that processes share counted in equal parts. */
export function megabytesOf(pids: readonly number[]): number {
  const kilobytes = (pid: number) =>
    Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1]);
  return [...new Set(pids)].reduce((sum, pid) => sum + kilobytes(pid), 0) / 1_000;
}

/** A process and all that it started, directly or not. */
export function familyOf(pid: number): number[] {
  const children = new Map<number, number[]>();
  for (const name of readdirSync('/proc').filter((each) => /^\d+$/.test(each))) {
    try {
      const parent = Number(readStat(Number(name))[1]);
      children.set(parent, [...(children.get(parent) ?? []), Number(name)]);
    } catch {
      // It has ended meanwhile.
    }
  }
  const family = [pid];
  for (const member of family) family.push(...(children.get(member) ?? []));
  return family;
}
