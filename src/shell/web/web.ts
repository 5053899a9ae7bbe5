import type { Point } from '../../lib/windows/view-layers.ts';
import type { Dialogs } from '../dialogs.ts';
import type { AppWindow } from '../windows.ts';
import type { WebSession } from './session.ts';

export type * from './download.ts';
export type * from './extensions.ts';
export type * from './session.ts';
export type * from './view.ts';

export type PopupMenuItem =
  | 'separator'
  | {
      readonly label: string;
      /** False greys it out. */
      readonly enabled?: boolean;
      readonly checked?: boolean;
      /** A `data:` address. */
      readonly icon?: string;
      readonly submenu?: readonly PopupMenuItem[];
      readonly click?: () => void;
    };

export interface WebOptions {
  /** Holds one folder for each lasting session, named as its partition. */
  readonly folder: string;
  /** For the files that pages ask for or send. */
  readonly dialogs: Dialogs;
}

/** Pages of the web, in processes that know nothing of the app's own pages. */
export interface Web {
  /** The engine's own number, such as `156.0.8078.159`. */
  readonly version: string;
  /** Always the same object for a partition, until it is forgotten. A temporary one leaves nothing on disk. */
  session(partition: string, options?: { readonly temporary?: boolean }): WebSession;
  /** Closes the session's views and ends its process, after which its folder may go. */
  forget(partition: string): Promise<void>;
  /** At a point of the window's page, else at the pointer. Settles when the menu has closed, after the chosen `click`. */
  popupMenu(window: AppWindow, items: readonly PopupMenuItem[], at?: Point): Promise<void>;
  /** Onto the desktop's clipboard. */
  copyText(window: AppWindow, text: string): void;
  /** Forgets every session. Cookies of the last half minute reach the disk only this way. */
  close(): Promise<void>;
}
