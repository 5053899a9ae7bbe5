/** Some zones have several names, such as an old and a new spelling of their city. */
export function isSameZone(left: string | undefined, right: string | undefined): boolean {
  return left !== undefined && right !== undefined && (left === right || usualName(left) === usualName(right));
}

function usualName(zone: string): string {
  try {
    return new Intl.DateTimeFormat('en', { timeZone: zone }).resolvedOptions().timeZone;
  } catch {
    // Windows has names of its own.
    return zone;
  }
}
