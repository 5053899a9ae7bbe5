/** Ends a subscription. */
export type Unsubscribe = () => void;

/** Something about to happen that a listener can refuse before it returns. */
export interface VetoableEvent {
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}
