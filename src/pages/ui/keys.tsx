/** A key chord as people read it: `Ctrl K`, or the signs of a Mac. */
export function Keys({ keys }: { keys: string }) {
  return <kbd>{keys}</kbd>;
}
