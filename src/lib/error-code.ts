/** EDQUOT on Linux and macOS, for which Node.js has no name. */
const QUOTA_USED_UP: readonly unknown[] = [-122, -69];

/** The system's name of a failure, such as `ENOENT`. Who has used up a quota has a full disk. */
export function errorCode(error: unknown): string | undefined {
  if (!(error instanceof Error && 'code' in error && typeof error.code === 'string')) return undefined;
  return 'errno' in error && QUOTA_USED_UP.includes(error.errno) ? 'ENOSPC' : error.code;
}

/** Whether an error says that a file or its folder does not exist. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR';
}

/** For `catch`: the answer when a file or its folder does not exist. Any other failure is thrown on. */
export function whenMissing<T>(answer: T): (error: unknown) => T {
  return (error) => {
    if (!isMissing(error)) throw error;
    return answer;
  };
}

/** For `catch`: the answer to a failure with this code. Any other is thrown on. */
export function onErrorCode<T>(code: string, answer: T): (error: unknown) => T {
  return (error) => {
    if (errorCode(error) !== code) throw error;
    return answer;
  };
}
