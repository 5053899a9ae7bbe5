/** How the two texts begin that tell an agent of the Assignment API, with the key to it. */
export const API_CONTRACT_HEADING = '## Assignment API';
export const API_RECONNECT_HEADING = 'Assignment API reconnect';

/** A worker's brief as people read it: the interface that it reports to is for the agent alone, and so is the key. */
export function withoutApiAccess(brief: string): string {
  const start = [API_CONTRACT_HEADING, API_RECONNECT_HEADING]
    .map((heading) => brief.indexOf(`\n\n${heading}`))
    .find((index) => index >= 0);
  return start !== undefined && brief.includes('\nAuthorization header: Bearer ') ? brief.slice(0, start) : brief;
}
