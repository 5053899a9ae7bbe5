export interface ThreadWindowPlan {
  /** The length of text that the windows were spread over. */
  plannedTotal: number;
  /** Where each window starts. */
  offsets: number[];
}

/**
 * Spreads windows evenly over a text, and keeps them where they are while the text grows by a little: only the last one
 * follows its end, so that the others needn't be embedded again.
 */
export function threadWindowPlan(total: number, width: number, maxWindows: number, plannedTotal = 0): ThreadWindowPlan {
  const fresh = (length: number): ThreadWindowPlan => ({
    plannedTotal: length,
    offsets: evenSpread(length, width, threadWindowCount(length, width, maxWindows)),
  });
  if (total <= 0 || width <= 0 || maxWindows <= 0) return fresh(Math.max(0, total));
  if (plannedTotal <= 0 || total < plannedTotal) return fresh(total);
  const count = threadWindowCount(plannedTotal, width, maxWindows);
  if (count !== threadWindowCount(total, width, maxWindows)) return fresh(total);
  const spacing = count > 1 ? Math.floor(Math.max(0, plannedTotal - width) / (count - 1)) : 0;
  if (total - plannedTotal > Math.max(width, spacing)) return fresh(total);
  return { plannedTotal, offsets: evenSpread(plannedTotal, width, count).with(-1, Math.max(0, total - width)) };
}

/** As many as cover the text, up to the most. */
function threadWindowCount(total: number, width: number, maxWindows: number): number {
  if (total <= 0 || width <= 0 || maxWindows <= 0) return 0;
  return Math.min(maxWindows, Math.ceil(total / width));
}

function evenSpread(total: number, width: number, count: number): number[] {
  const last = Math.max(0, total - width);
  const spacing = count > 1 ? Math.floor(last / (count - 1)) : 0;
  return Array.from({ length: count }, (_, index) => (index > 0 && index === count - 1 ? last : index * spacing));
}
