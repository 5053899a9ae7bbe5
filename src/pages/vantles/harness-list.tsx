/*
 * Lists the agents on a machine from the inventory in its peek and runs changes to them. A change
 * is noted as under way, sent to the machine, and followed by a new look that refreshes the
 * inventory. While it is noted, its row shows progress in place of the standing and the buttons.
 * Removal passes through a question first.
 */
import { useEffect, useState } from 'react';
import type { VantleHarnessInventoryItem } from '../../lib/types/vantle-setup.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Operation, type OperationStep } from '../ui/patterns/operation.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { vantlesOf } from './vantles.ts';

/**
 * These words are also the last part of the channel names that run calls, so they cannot be
 * renamed here alone.
 */
type Change = 'install' | 'update' | 'uninstall';

/** It may be at work there for hours, and takes no new messages meanwhile. */
const CHANGES: Record<Change, { label: string; sentence: string }> = {
  install: { label: 'Install', sentence: 'Being installed' },
  update: { label: 'Update', sentence: 'Being updated, once its work there has ended' },
  uninstall: { label: 'Remove…', sentence: 'Being removed, once its work there has ended' },
};

/** The agents on a machine, and how to change them there. */
export function HarnessList({ vantleId }: { vantleId: string }) {
  const workspace = useWorkspace();
  const vantles = vantlesOf(workspace);
  const { harnesses, asked } = workspace;
  const peek = useSelected(vantles.peeks, (peeks) => peeks.get(vantleId));
  const rows = useStore(harnesses.rows);
  // Keyed by agent, so that several can be changed at the same time, each with its own starting
  // time.
  const [underWay, setUnderWay] = useState<ReadonlyMap<string, { change: Change; since: number }>>(new Map());
  useEffect(() => {
    // The rows supply the names of the agents and are shared through the workspace, so they are
    // loaded just when nobody has done so.
    if (!harnesses.rows.get()) void harnesses.load();
  }, [harnesses]);
  if (!peek) return <WorkingLine>Asking the machine</WorkingLine>;
  if (peek.inventory.length === 0)
    return <StateLine mark="todo">What is installed there is known once it has been set up.</StateLine>;

  const nameOf = (harnessId: string) => agentName(rows, harnessId);
  const run = async (change: Change, harnessId: string) => {
    // Copies the map, since React would not notice a change inside the old one. The function form
    // builds on the latest state, which matters when two changes overlap.
    setUnderWay((now) => new Map(now).set(harnessId, { change, since: Date.now() }));
    await vantles.attempt(() => vantles.api.invoke(`vantle:harness:${change}`, vantleId, harnessId));
    // The look comes before the row is released. The other way round, the row would briefly show
    // the old standing and offer the same change again.
    await vantles.look(vantleId, true);
    setUnderWay((now) => new Map([...now].filter(([id]) => id !== harnessId)));
  };
  const begin = (change: Change, harnessId: string) => {
    // Installing and updating start at once. Removal waits for the reader's consent, as files may
    // go with it.
    if (change !== 'uninstall') return void run(change, harnessId);
    asked.set({
      title: `Remove ${nameOf(harnessId)} from this machine?`,
      text: 'What it keeps in its own folder there may go with it.',
      confirm: 'Remove',
      run: () => void run(change, harnessId),
    });
  };
  const stepOf = (item: VantleHarnessInventoryItem): OperationStep => {
    const { harnessId } = item;
    const name = nameOf(harnessId);
    const running = underWay.get(harnessId);
    // A change under way goes before whatever the inventory says, which is still the state from
    // before.
    if (running)
      return {
        id: harnessId,
        name,
        state: 'running',
        startedAt: running.since,
        sentence: CHANGES[running.change].sentence,
      };
    return {
      id: harnessId,
      name,
      ...standingOf(item),
      action: (
        <span>
          {changesFor(item).map((change) => (
            <button
              key={change}
              type="button"
              className="plain"
              aria-label={`${CHANGES[change].label} ${name}`}
              onClick={() => begin(change, harnessId)}
            >
              {CHANGES[change].label}
            </button>
          ))}
        </span>
      ),
    };
  };
  return <Operation label="Agents" steps={peek.inventory.map(stepOf)} />;
}

/**
 * Turns the health of an agent into a state and a sentence. Missing and broken are settled first,
 * so the versions below are mentioned just for the rest.
 */
function standingOf(item: VantleHarnessInventoryItem): Pick<OperationStep, 'state' | 'sentence'> {
  const { health, installedVersion, latestVersion, updateAvailable, updateFailure, wslDistribution } = item;
  if (health === 'missing') return { state: 'waiting', sentence: 'Not installed' };
  if (health === 'broken') return { state: 'failed', sentence: 'It is there, but does not answer.' };
  // Parts that are absent drop out and the others are joined by commas. Version 1.2 with 1.3
  // available and a failure "disk full" reads "1.2, 1.3 is out, and could not be installed: disk
  // full".
  const facts = [
    installedVersion ?? 'Installed',
    wslDistribution && `in ${wslDistribution}`,
    updateAvailable && `${latestVersion} is out`,
    updateFailure && `and could not be installed: ${updateFailure}`,
  ];
  return { state: 'done', sentence: facts.filter(Boolean).join(', ') };
}

/**
 * A missing agent can just be installed. A broken one can be installed over or removed, and is not
 * offered an update even if one is out.
 */
function changesFor({ health, updateAvailable }: VantleHarnessInventoryItem): Change[] {
  if (health === 'missing') return ['install'];
  if (health === 'broken') return ['install', 'uninstall'];
  return updateAvailable ? ['update', 'uninstall'] : ['uninstall'];
}
