import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

/** Answers for the terminals where their native part can't be loaded: who opens one reads why, and the rest of the app works. */
export function registerUnavailablePtyHandlers(ipc: Pick<TrustedIpcMain, 'handle' | 'on'>, reason: string): void {
  const refuse = (): never => {
    throw new Error(`Terminals are unavailable in this build: ${reason}`);
  };
  ipc.handle('pty:create', refuse);
  ipc.handle('pty:createCommand', refuse);
  ipc.handle('pty:createAction', refuse);
  ipc.handle('pty:createVantle', refuse);
  ipc.handle('pty:running', () => []);
  ipc.handle('pty:destroy', () => undefined);
  ipc.on('pty:ack', () => undefined);
  ipc.on('pty:write', () => undefined);
  ipc.on('pty:resize', () => undefined);
}
