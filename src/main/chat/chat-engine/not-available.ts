/** The answer of an operation whose part of the app could not be started. */
export function notAvailable(what: string): Error {
  return new Error(`${what} is not possible: that part of the app could not be started.`);
}
