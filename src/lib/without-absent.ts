/** A copy without the fields that hold `undefined`: they would count as present in a comparison or a merge. */
export function withoutAbsent<T extends object>(record: T): T {
  const present = { ...record };
  for (const key in present) {
    if (present[key] === undefined) delete present[key];
  }
  return present;
}
