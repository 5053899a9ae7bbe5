export const SCHEDULE_CADENCES = ['once', 'hourly', 'daily', 'weekdays', 'weekly'] as const;
export type ScheduleCadence = (typeof SCHEDULE_CADENCES)[number];

/** When an assistant runs, on the user's own clock. */
export interface AssistantSchedule {
  cadence: ScheduleCadence;
  /** `HH:mm` on the 24-hour clock, ascending; read by `daily`, `weekdays` and `weekly`. */
  times: string[];
  /** 0 is Sunday; read by `weekly`, where no days mean every day. */
  weekdays?: number[];
  /** The one moment of `once`. */
  onceAt?: number;
}
