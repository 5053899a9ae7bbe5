/*
 * Creates one instance of each concern of the Codex driver and returns them as a single table. The
 * constructors get the driver, the base host, both or neither, but no sibling. A unit finds the
 * others through `driver.units` when one of its methods runs, so the order of construction does
 * not matter: turns is built before runtime and still calls it.
 */
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { CodexDriverApprovals } from './codex-driver-approvals.ts';
import { CodexDriverCapabilities } from './codex-driver-capabilities.ts';
import { CodexDriverCatalog } from './codex-driver-catalog.ts';
import { CodexDriverCommands } from './codex-driver-commands.ts';
import { CodexDriverDriver } from './codex-driver-driver.ts';
import { CodexDriverMessages } from './codex-driver-messages.ts';
import { CodexDriverPanels } from './codex-driver-panels.ts';
import { CodexDriverPrompting } from './codex-driver-prompting.ts';
import { CodexDriverProtocol } from './codex-driver-protocol.ts';
import { CodexDriverQuestions } from './codex-driver-questions.ts';
import { CodexDriverRuntime } from './codex-driver-runtime.ts';
import { CodexDriverSessions } from './codex-driver-sessions.ts';
import { CodexDriverTitle } from './codex-driver-title.ts';
import { CodexDriverTools } from './codex-driver-tools.ts';
import { CodexDriverTurns } from './codex-driver-turns.ts';
import { CodexDriverUsage } from './codex-driver-usage.ts';

/**
 * Inferred from the table below, so a unit added there is typed here without a second list to keep
 * in step.
 */
export type CodexDriverUnits = ReturnType<typeof buildCodexDriverUnits>;

/** The concerns of the driver. They reach each other through its table alone. */
export function buildCodexDriverUnits(driver: CodexDriver, base: CodexBaseHost) {
  // No constructor can be handed a sibling, as the table is returned after all of them have run.
  return {
    catalog: new CodexDriverCatalog(driver, base),
    prompting: new CodexDriverPrompting(driver, base),
    capabilities: new CodexDriverCapabilities(driver),
    title: new CodexDriverTitle(driver),
    usage: new CodexDriverUsage(driver, base),
    turns: new CodexDriverTurns(driver, base),
    tools: new CodexDriverTools(driver),
    driver: new CodexDriverDriver(base),
    panels: new CodexDriverPanels(driver, base),
    commands: new CodexDriverCommands(driver, base),
    approvals: new CodexDriverApprovals(driver, base),
    questions: new CodexDriverQuestions(driver, base),
    sessions: new CodexDriverSessions(driver, base),
    runtime: new CodexDriverRuntime(driver, base),
    protocol: new CodexDriverProtocol(),
    messages: new CodexDriverMessages(driver, base),
  };
}
