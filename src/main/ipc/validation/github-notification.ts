/*
 * Checks the arguments of notification calls: a thread ID, a time, and the request for one page of
 * a list. Each function stands alone and either returns a value in one known form or throws.
 */
import { NOTIFICATION_FILTERS, NOTIFICATION_TABS } from '../../../lib/github/github-lists.ts';
import type { NotificationPageInput } from '../../../lib/types/source-control/github-notification.ts';
import { assertEnum, assertRecord, rejectUnknownFields, validateBoundedInteger } from '../../../lib/validation.ts';

/**
 * Kept as a string: up to 32 digits would lose precision as a number.
 */
export function validateNotificationThreadId(value: unknown): string {
  if (typeof value !== 'string' || !/^\d{1,32}$/.test(value))
    throw new TypeError('Notification thread ID must be digits');
  return value;
}

export function validateNotificationTime(value: unknown): string {
  // Anything but a string becomes NaN, so one test below covers both a wrong type and an
  // unreadable date.
  const time = typeof value === 'string' ? Date.parse(value) : NaN;
  if (Number.isNaN(time)) throw new TypeError('Notification time must be a date');
  // Rewrites any accepted form as UTC: noon at +02:00 comes back as 10:00 with a `Z`.
  return new Date(time).toISOString();
}

export function validateNotificationPageInput(value: unknown): NotificationPageInput {
  const input = assertRecord(value, 'Notification page input');
  rejectUnknownFields(input, ['tab', 'filter', 'page', 'perPage'], 'notification page');
  return {
    tab: assertEnum(input['tab'], NOTIFICATION_TABS, 'notification tab'),
    filter: assertEnum(input['filter'], NOTIFICATION_FILTERS, 'notification filter'),
    page: validateBoundedInteger(input['page'], 'Page', 1, 1_000),
    perPage: validateBoundedInteger(input['perPage'], 'Items per page', 1, 50),
  };
}
