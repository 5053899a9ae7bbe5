import type { Unsubscribe, VetoableEvent } from './event.ts';

/** Where subscriptions are noted just now. */
let noted: Unsubscribe[] | undefined;

/** Answers what ends all subscriptions that the job begins before it returns. */
export function subscriptionsOf(job: () => void): Unsubscribe {
  const outer = noted;
  const own: Unsubscribe[] = (noted = []);
  try {
    job();
  } finally {
    noted = outer;
  }
  return () => own.forEach((end) => end());
}

/** The listeners of one kind of event. */
export class Signal<T = void> {
  readonly #listeners = new Set<{ readonly call: (value: T) => void }>();

  readonly subscribe = (listener: (value: T) => void): Unsubscribe => {
    const entry = { call: listener };
    this.#listeners.add(entry);
    const end = (): void => {
      this.#listeners.delete(entry);
    };
    noted?.push(end);
    return end;
  };

  emit(value: T): void {
    for (const { call } of this.#listeners.values().toArray()) call(value);
  }
}

export class Vetoable implements VetoableEvent {
  #prevented = false;

  get defaultPrevented(): boolean {
    return this.#prevented;
  }

  preventDefault(): void {
    this.#prevented = true;
  }
}

/** Raises a vetoable event; true when nobody objected. */
export function allows(signal: Signal<VetoableEvent>): boolean {
  const event = new Vetoable();
  signal.emit(event);
  return !event.defaultPrevented;
}
