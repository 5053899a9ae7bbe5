/*
 * Draws, for one named place, the part that each feature has for it, in the order of the features;
 * one without a part adds nothing.
 */
import type { FC } from 'react';
import type { SlotProps, Slots } from '../feature.ts';
import { useWorkspace } from '../state/workspace.ts';

/** What the features draw at one place. */
export function Slot<Name extends keyof SlotProps>({ name, props }: { name: Name; props: SlotProps[Name] }) {
  return useWorkspace().features.all.map((feature: Slots, index) => {
    const Part: FC<SlotProps[Name]> | undefined = feature[name];
    return Part && <Part key={index} {...props} />;
  });
}
