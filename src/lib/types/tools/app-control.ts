/** Something that the window does without a channel. */
export interface UiActionDescriptor {
  id: string;
  description: string;
  /** Their names; one that ends in `?` may be left out. */
  params: string[];
}

export type AppControlTarget =
  | { kind: 'actions' }
  | { kind: 'channel'; channel: string; args: unknown[] }
  | { kind: 'action'; action: string; params: Record<string, unknown> };

export interface AppControlRequest {
  requestId: string;
  target: AppControlTarget;
}

export type AppControlAnswer = { ok: true; value: unknown } | { ok: false; error: string };
