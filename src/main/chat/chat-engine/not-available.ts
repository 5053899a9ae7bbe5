/** The answer of an operation whose part of the engine has not been started. */
export function notAvailable(what: string): Error {
  return new Error(`${what} is not available yet.`);
}
