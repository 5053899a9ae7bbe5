import { expect, test } from 'vitest';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { OpenCodeServer } from '../server/server.ts';
import { Turns } from '../turns.ts';
import { OpenCodeEventReader } from './event-reader.ts';

test('a turn that goes on after a failed message still reports a later failure', () => {
  const events: AgentEvent[] = [];
  const turns = new Turns(
    (event) => events.push(event),
    () => undefined,
  );
  const server: OpenCodeServer = Object.create(null);
  const reader = new OpenCodeEventReader({ turns, server, projectPath: '/p', askPermission: () => undefined });
  const read = (type: string, data: object) =>
    reader.read({ payload: { type, properties: { sessionID: 's', ...data } } });
  read('session.status', { status: { type: 'busy' } });
  read('message.updated', { info: { id: 'one', error: { message: 'First' } } });
  read('message.updated', { info: { id: 'two' } });
  read('message.updated', { info: { id: 'two', time: { completed: 1 } } });
  read('session.error', { error: { message: 'Second' } });
  read('session.idle', {});
  expect(events.slice(-2)).toMatchObject([{ type: 'session.error', error: 'Second' }, { type: 'session.idle' }]);
});
