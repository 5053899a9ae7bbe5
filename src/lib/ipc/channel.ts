type Call = (...args: never[]) => unknown;

/** At run time an empty record; the call's arguments and answer exist for the compiler alone. */
export interface Channel<C extends Call> {
  readonly call?: C;
}

export function channel<C extends Call>(): Channel<C> {
  return {};
}

/** The call that a contract declares for one of its channels. */
export type CallOf<Contract, Name extends keyof Contract> = Contract[Name] extends Channel<infer C> ? C : never;
