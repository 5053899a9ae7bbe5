/** Whether two records from the main process have the same content: each message brings objects of its own. */
export const saysTheSame = <T>(one: T, other: T): boolean =>
  one === other || (one !== undefined && JSON.stringify(one) === JSON.stringify(other));
