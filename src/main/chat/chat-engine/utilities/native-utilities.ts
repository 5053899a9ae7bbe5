/*
 * Lists what a harness can do by itself: the names of its capabilities set to exactly true, then
 * its native utilities as resolved for the project, or the declared ones.
 */
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Log } from '../../../base/logger.ts';

/** The kinds of utility that the harness really supplies on this machine. Never rejects. */
export async function nativeUtilitiesOf(
  driver: AgentDriver,
  projectPath: string,
  log: Log,
): Promise<readonly string[]> {
  const declared = driver.capabilities.nativeUtilities ?? [];
  try {
    // Awaited inside the try, so a rejection ends in the fallback too; an empty list stands as an
    // answer.
    return (await driver.resolveNativeUtilities?.(projectPath)) ?? declared;
  } catch (error) {
    log.dev('Native utility resolution failed:', error);
    return declared;
  }
}

export async function nativeCapabilitiesFor(driver: AgentDriver, projectPath: string, log: Log): Promise<string[]> {
  const switchedOn = Object.entries(driver.capabilities).flatMap(([name, value]) => (value === true ? name : []));
  return [...switchedOn, ...(await nativeUtilitiesOf(driver, projectPath, log))];
}
