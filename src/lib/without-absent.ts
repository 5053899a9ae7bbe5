/** A copy without the fields that hold `undefined`: they would count as present in a comparison or a merge. */
export function withoutAbsent<T extends object>(record: T): T {
  // Built up rather than cut down: deleting fields makes an object slow, and lists have thousands of them.
  const present: Partial<T> = {};
  for (const key in record) {
    if (record[key] !== undefined) present[key] = record[key];
  }
  return present as T;
}
