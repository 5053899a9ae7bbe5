/** One line of a menu that the desktop draws. */
export type MenuItem =
  | 'separator'
  | {
      readonly label: string;
      /** An item without it is greyed out. */
      readonly click?: () => void;
    };
