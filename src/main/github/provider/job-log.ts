const MAX_JOB_LOG_BYTES = 400_000;
const OMISSION_LINE_ROOM = 256;
const GROUP_START = /^\uFEFF?(\d{4}-\d\d-\d\dT\S+ )?##\[group\]/;

/**
 * Keeps whole lines of a long log's start and of its end, where a failure shows. It cuts where a section begins, if
 * one begins nearby.
 */
export function capJobLog(text: string, cap = MAX_JOB_LOG_BYTES): { log: string; truncated: boolean } {
  if (text.length <= cap) return { log: text, truncated: false };
  let total = 0;
  const lines = text.split('\n').map((line, index) => {
    const start = total;
    total += line.length + 1;
    return { line, index, start };
  });
  const groups = lines.filter(({ line }) => GROUP_START.test(line));
  const budget = Math.max(0, cap - OMISSION_LINE_ROOM);
  const tolerance = Math.floor(0.15 * budget);
  const headTarget = Math.floor(0.6 * budget);
  const tailTarget = total - (budget - headTarget);

  const headEnd =
    groups.findLast(({ start }) => start <= headTarget && headTarget - start <= tolerance) ??
    lines.findLast(({ start }) => start <= headTarget);
  const tailStart =
    groups.find(({ start }) => start >= tailTarget && start - tailTarget <= tolerance) ??
    lines.find(({ start }) => start >= tailTarget);
  const from = headEnd?.index ?? 0;
  const count = Math.max(1, (tailStart?.index ?? lines.length) - from);
  const omission = `[${count} lines are left out: the log has ${text.length} characters, and ${cap} are shown at most]`;
  return {
    log: lines
      .map(({ line }) => line)
      .toSpliced(from, count, omission)
      .join('\n'),
    truncated: true,
  };
}
