/*
 * Shows either the target chosen for this thread or a list to choose from. Both choices made here
 * and those made by agents land in the shared displays store, so this panel switches over as soon
 * as the thread's entry appears or goes.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { DockProps } from '../feature.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Stage } from '../ui/patterns/stage.tsx';
import { displaysOf } from './displays.ts';
import { MirroredTarget } from './mirrored-target.tsx';
import { SourceList } from './source-list.tsx';
import './devices.css';

/** A screen, a window or a device, to watch beside the conversation. */
export function DisplayPanel({ thread }: Pick<DockProps, 'thread'>) {
  const displays = displaysOf(useWorkspace());
  const target = useSelected(displays.shown, (shown) => shown.get(thread.id));
  // Added to hasDevice to form the list's version: after two clicks it is 2, and a device that
  // then turns up makes it 3, so either event changes the number.
  const [version, setVersion] = useState(0);
  // An agent may start one while the reader looks at the list.
  const hasDevice = useStore(displays.hasDevice);
  // Kind and id form the key below, so another source for the same thread mounts anew and gets a
  // session of its own.
  if (target)
    return (
      <MirroredTarget
        key={`${target.source.kind}:${target.source.sourceId}`}
        target={target}
        threadId={thread.id}
        onClose={() => displays.clear(thread.id)}
      />
    );
  return (
    <Stage
      toolbar={
        <>
          <span className="cut">Choose what to watch</span>
          <span className="push" />
          <button type="button" className="quiet" onClick={() => setVersion(version + 1)}>
            <RefreshCw className="i" />
            Look again
          </button>
        </>
      }
    >
      <SourceList version={version + Number(hasDevice)} onChoose={(source) => displays.show(thread.id, source)} />
    </Stage>
  );
}
