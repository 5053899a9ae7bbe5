import type { PermissionRisk } from '../permission.ts';

export const BROWSER_ACTION_PERMISSION = 'browser_action';

export interface BrowserActionReview {
  approved: boolean;
  risk: PermissionRisk;
  reason: string;
}

/** What an agent wants to do on a page that the user handed to its conversation. */
export interface BrowserActionRequest {
  sessionId?: string;
  projectId: string;
  threadId: string;
  operation: string;
  /** The sentence that says what it will do. */
  action: string;
  origin: string;
  pageUrl: string;
  review: BrowserActionReview;
  /** As a person would name it, since a reference tells them nothing. */
  control?: { kind: string; label: string };
}

export interface BrowserActionDecision {
  approved: boolean;
  /** What the user wants done instead. */
  alternative?: string;
}

/** The conversation whose agent last worked on a tab. */
export interface AgentTabClaim {
  tabId: string;
  projectId: string;
  threadId: string;
  /** 0 when no agent has used it. */
  lastUsedAt: number;
}

/** The tab that the user gave a conversation. It is loaded from this address when it has no page. */
export interface ThreadBrowserPage {
  tabId: string;
  url: string;
  boxId: string | null;
}
