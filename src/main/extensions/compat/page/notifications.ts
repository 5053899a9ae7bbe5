/*
 * Supplies chrome.notifications by sending each request over the line. No list of notifications is
 * kept here, so getAll asks for it anew. Clicks and closings come back as commands, whose handlers
 * raise the events that the supplied object exposes.
 */
import { asynchronous, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

type Options = Record<string, unknown>;

export function supplyNotifications(line: Line): Handlers {
  const [onClicked, onClosed] = [new SuppliedEvent(), new SuppliedEvent()];
  supply(chrome, 'notifications', {
    TemplateType: { BASIC: 'basic', IMAGE: 'image', LIST: 'list', PROGRESS: 'progress' },
    PermissionLevel: { GRANTED: 'granted', DENIED: 'denied' },
    onClicked,
    onClosed,
    onButtonClicked: new SuppliedEvent(),
    onPermissionLevelChanged: new SuppliedEvent(),
    onShowSettings: new SuppliedEvent(),
    create: asynchronous(async (first: unknown, second?: Options) => {
      // The id is optional: in create(options) the first argument is the options, and a random id
      // is made, as it is for an empty string. A callback at the end is already taken off by
      // asynchronous, so it isn't mistaken for the second argument.
      const id = typeof first === 'string' && first !== '' ? first : crypto.randomUUID();
      await line.call('notifications.send', 'create', id, second ?? (first as Options));
      return id;
    }),
    update: asynchronous((id: string, options: Options) => line.call('notifications.send', 'update', id, options)),
    clear: asynchronous((id: string) => line.call('notifications.send', 'clear', id, null)),
    getAll: asynchronous(() => line.call('notifications.all')),
    getPermissionLevel: asynchronous(() => 'granted'),
  });
  return {
    'notification-click': ({ id }) => onClicked.raise(id),
    'notification-close': ({ id, byUser }) => onClosed.raise(id, byUser),
  };
}
