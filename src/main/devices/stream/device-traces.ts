import { captureCommand } from '../capture-command.ts';

const ADB_STEP_TIMEOUT_MS = 10_000;

/** What a stream has put on its device, and the port of this computer that leads there. */
export interface DeviceTraces {
  adb: string;
  serial: string;
  /** Empty for none. */
  remotePath: string;
  /** 0 for none. */
  port: number;
}

/** Never rejects: the device may be gone. */
export async function removeTraces({ adb, serial, remotePath, port }: DeviceTraces): Promise<void> {
  const run = (...args: string[]): Promise<Buffer> =>
    captureCommand(adb, ['-s', serial, ...args], ADB_STEP_TIMEOUT_MS).promise;
  await Promise.allSettled([
    remotePath && run('shell', 'rm', '-f', remotePath),
    port && run('forward', '--remove', `tcp:${port}`),
  ]);
}
