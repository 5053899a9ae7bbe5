import {
  NOTIFICATION_FILTERS,
  NOTIFICATION_TABS,
  type NotificationFilter,
  type NotificationTab,
} from '../../../lib/github-lists.ts';
import { assertEnum, assertRecord, rejectUnknownFields, validateBoundedInteger } from '../../../lib/validation.ts';

interface NotificationPageInput {
  tab: NotificationTab;
  filter: NotificationFilter;
  page: number;
  perPage: number;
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
