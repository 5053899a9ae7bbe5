/*
 * Builds a driver for the protocol generation and command of the remembered installation;
 * detection has to run before construction, because the constructor cannot wait for it.
 */
import { detectOpenCodeInstallation, isOpenCodeV2Installed, resolvedOpenCodeCommand } from './installations.ts';
import { OpenCodeDriver, type OpenCodeDriverOptions } from './opencode-driver.ts';
import { OPENCODE_PROTOCOL } from './v1/protocol.ts';
import { OPENCODE_V2_PROTOCOL } from './v2/protocol.ts';

/** Speaks the protocol of the copy that was last found on this machine. */
class InstalledOpenCodeDriver extends OpenCodeDriver {
  constructor(options: Omit<OpenCodeDriverOptions, 'command'>) {
    // The protocol is fixed for this driver's life, while the command stays a function that is
    // read later.
    super(isOpenCodeV2Installed() ? OPENCODE_V2_PROTOCOL : OPENCODE_PROTOCOL, {
      ...options,
      command: resolvedOpenCodeCommand,
    });
  }
}

export async function loadOpenCodeDriver(): Promise<typeof InstalledOpenCodeDriver> {
  await detectOpenCodeInstallation();
  return InstalledOpenCodeDriver;
}
