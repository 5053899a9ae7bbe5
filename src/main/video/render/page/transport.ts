/** The app's preview transport, which drives the page while the app shows it. */
export interface Transport {
  readonly playing: boolean;
  readonly time: number;
  state(): { rate: number };
  freezeAt?(seconds: number): Promise<unknown>;
  setDuration?(seconds: number): unknown;
}

export function previewTransport(): Transport | undefined {
  return (globalThis as { __tdlTransport?: Transport }).__tdlTransport;
}
