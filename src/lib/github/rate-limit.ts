/** GitHub refuses what is too much like what is forbidden, and `said` alone tells them apart. */
export function isRateLimit(status: number, said: string): boolean {
  return status === 429 || (status === 403 && /rate limit/i.test(said));
}

/** When GitHub answers again after its hourly limit, if it told. */
export function retryTime(headers: Headers): number | undefined {
  const seconds = Number(headers.get('retry-after'));
  if (seconds > 0) return Date.now() + seconds * 1_000;
  const reset = Number(headers.get('x-ratelimit-reset'));
  return headers.get('x-ratelimit-remaining') === '0' && reset > 0 ? reset * 1_000 : undefined;
}

export function rateLimitSentence(retryAt: number | undefined): string {
  const minutes = retryAt && Math.max(1, Math.ceil((retryAt - Date.now()) / 60_000));
  const wait = minutes ? `${minutes} ${minutes === 1 ? 'minute' : 'minutes'}` : 'a few minutes';
  return `GitHub's rate limit is used up. Try again in ${wait}.`;
}
