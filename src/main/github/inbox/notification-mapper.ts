/*
 * Turns a thread from GitHub's API into an inbox row and works out the web page of its subject. A
 * thread without an id, subject or repository gives null, while other missing fields get a
 * default, such as the epoch for the time.
 */
import type { GitHubNotification } from '../../../lib/types/source-control/github-notification.ts';
import { readFlag, readId, readRecord, readString, readText } from '../../../lib/formats/payload.ts';

const SUBJECT_PAGES = new Map([
  ['PullRequest', 'pull'],
  ['Issue', 'issues'],
  ['Discussion', 'discussions'],
  ['Commit', 'commit'],
]);

export function toNotification(thread: unknown): GitHubNotification | null {
  // An empty string counts as missing here, so an id sent as a number is tried next and turned
  // into text.
  const id = readString(thread, 'id') || readId(thread, 'id')?.toString();
  const subject = readRecord(thread, 'subject');
  const repository = readRecord(thread, 'repository');
  if (!id || !subject || !repository) return null;
  const subjectType = readString(subject, 'type') ?? 'Unknown';
  const repositoryUrl = readText(repository, 'html_url');
  return {
    id,
    unread: readFlag(thread, 'unread'),
    reason: readString(thread, 'reason') ?? 'subscribed',
    updatedAt: readString(thread, 'updated_at') ?? new Date(0).toISOString(),
    subjectType,
    title: readString(subject, 'title') ?? 'Untitled',
    url: subjectWebUrl(subjectType, readText(subject, 'url'), repositoryUrl),
    repositoryName: readText(repository, 'name'),
    repositoryFullName: readText(repository, 'full_name'),
    repositoryUrl,
    repositoryPrivate: readFlag(repository, 'private'),
    actorLogin: readString(thread, 'actor', 'login'),
    saved: false,
    done: false,
  };
}

/** A thread names its subject only by the address in the API. */
function subjectWebUrl(type: string, apiUrl: string, repositoryUrl: string): string | null {
  if (!repositoryUrl) return null;
  // Its page is named by its tag, which the address does not tell. The newest stand first.
  if (type === 'Release') return `${repositoryUrl}/releases`;
  // An address ending in '/pulls/2' gives '2', which with the type PullRequest makes '/pull/2'.
  // Empty parts from a trailing slash are skipped; without an identifier or a known type the
  // repository's page is used.
  const identifier = apiUrl.split('/').findLast(Boolean);
  const page = SUBJECT_PAGES.get(type);
  return identifier && page ? `${repositoryUrl}/${page}/${identifier}` : repositoryUrl;
}
