/*
 * Connects the notification channels to the inbox service: arguments from the page are validated,
 * the service is called, and failures become sentences a user can read. Listing a page answers a
 * missing sign-in or refused access with a status, so the page can offer to sign in, whereas the
 * other channels throw an error with the same message.
 */
import type { NotificationAccessAnswer } from '../../../lib/types/source-control/github-notification.ts';
import { validateBoolean } from '../../../lib/validation.ts';
import {
  validateNotificationPageInput,
  validateNotificationThreadId,
  validateNotificationTime,
} from '../../ipc/validation/github-notification.ts';
import { ifGiven } from '../../source-control/git-handler-context.ts';
import type { GitHubContext } from '../github-context.ts';
import { hasStatus, isAccessRefusal } from '../github-failures.ts';
import {
  type GitHubNotificationsService,
  GitHubNotificationTokenMissingError,
} from './github-notifications-service.ts';

const ACCESS_REFUSED: NotificationAccessAnswer = {
  status: 'access_refused',
  message: 'GitHub does not let this sign-in read notifications. Sign in again and allow them.',
};

export function registerGitHubNotificationHandlers(
  github: Pick<GitHubContext, 'handle'>,
  inbox: GitHubNotificationsService,
): void {
  // Validation runs before there is a promise to catch from, so its errors keep their own wording.
  // Failures that signing in wouldn't mend are thrown on.
  github.handle('githubNotification:page', (_event, input) =>
    inbox
      .listPage(validateNotificationPageInput(input))
      .catch((error: unknown) => notificationAccessResult(error) ?? describeNotificationFailure(error)),
  );
  github.handle('githubNotification:markRead', (_event, id) =>
    inbox.markRead(validateNotificationThreadId(id)).catch(describeNotificationFailure),
  );
  github.handle('githubNotification:markAllRead', (_event, until) =>
    inbox.markAllRead(ifGiven(until, validateNotificationTime)).catch(describeNotificationFailure),
  );
  github.handle('githubNotification:setSubscribed', (_event, id, subscribed) =>
    inbox
      .setSubscribed(validateNotificationThreadId(id), validateBoolean(subscribed, 'Subscribed'))
      .catch(describeNotificationFailure),
  );
  github.handle('githubNotification:setSaved', (_event, id, saved) =>
    inbox
      .setSaved(validateNotificationThreadId(id), validateBoolean(saved, 'Saved'))
      .catch(describeNotificationFailure),
  );
  github.handle('githubNotification:setDone', (_event, id, done) =>
    inbox.setDone(validateNotificationThreadId(id), validateBoolean(done, 'Done')).catch(describeNotificationFailure),
  );
}

/** What signing in would mend. A rate limit has the status of a refusal, but is none. */
function notificationAccessResult(error: unknown): NotificationAccessAnswer | undefined {
  if (error instanceof GitHubNotificationTokenMissingError)
    return { status: 'sign_in_required', message: error.message };
  // A 401 is enough by itself, but a 403 counts only if it is confirmed as a refusal. A rate limit
  // thus gives undefined and its own error goes on.
  return hasStatus(error, 401) || (hasStatus(error, 403) && isAccessRefusal(error)) ? ACCESS_REFUSED : undefined;
}

function describeNotificationFailure(error: unknown): never {
  // The original error is kept as the cause, and one that fits no case is thrown unchanged.
  const message = hasStatus(error, 404)
    ? 'That GitHub notification thread no longer exists.'
    : notificationAccessResult(error)?.message;
  throw message ? new Error(message, { cause: error }) : error;
}
