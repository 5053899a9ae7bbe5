export const NOTIFICATION_KINDS = ['completed', 'attention', 'spec', 'error', 'chat-completed'] as const;
export type NotificationKind = (typeof NOTIFICATION_KINDS)[number];
export const NOTIFICATION_SOURCES = ['project', 'chat', 'assistant', 'temporary-chat'] as const;
export type NotificationSource = (typeof NOTIFICATION_SOURCES)[number];
/** A tab of the notifications panel. */
export type NotificationFamily = 'project' | 'chat' | 'assistant';
export type NotificationSound = 'default' | 'success' | 'issue';

/** News of a thread, as every window and the desktop show it. */
export interface NotificationPayload {
  id: string;
  kind: NotificationKind;
  title: string;
  body: string;
  errorDetail?: string;
  projectId: string;
  threadId: string;
  temporaryChatId?: string;
  assistantId?: string;
  source: NotificationSource;
  projectName: string;
  projectColor?: string;
}

export interface InboxNotification extends NotificationPayload {
  timestamp: number;
}

export interface NotificationInbox {
  /** Oldest first. */
  notifications: InboxNotification[];
  /** Ids that the user has dealt with. */
  dismissed: string[];
}

/** Whether the desktop lets notices through; only macOS asks its users. */
export type NotificationPermission =
  | { platform: 'other' }
  | { platform: 'darwin'; status: 'prompt' | 'granted' }
  | { platform: 'darwin'; status: 'denied'; reason: 'macos-denied' | 'signing-identity-mismatch' };

export interface NotificationTestResult {
  status: 'shown' | 'failed' | 'unsupported';
  message: string;
}

/** What a click on a notice opens. */
export interface NotificationClick {
  projectId: string;
  threadId: string;
  temporaryChatId?: string;
}
