/*
 * Types the calls that list display sources, run a session on one, pass input to it and deal with
 * the permission for that input. A session is begun with a request and from then on addressed by
 * its `sessionId`.
 */
import type {
  DisplayControlAction,
  DisplayControlOutcome,
  DisplayDemand,
  DisplayInputGesture,
  DisplayInputPermission,
  DisplayMirroredTarget,
  DisplayPresence,
  DisplaySessionRequest,
  DisplaySourceKind,
  DisplaySourceListing,
} from '../types/display.ts';
import { channel } from './channel.ts';

/**
 * `display:start` answers nothing, so the id for the later calls cannot be taken from its result.
 * `display:control` reports an outcome, but `display:input` does not, so a caller learns nothing
 * from it about a gesture's effect.
 */
export const invokeDisplayContract = {
  'display:listSources': channel<(kind: DisplaySourceKind) => DisplaySourceListing>(),
  'display:start': channel<(request: DisplaySessionRequest) => void>(),
  'display:demand': channel<(sessionId: string, demand: DisplayDemand) => void>(),
  'display:stop': channel<(sessionId: string) => void>(),
  'display:control': channel<(sessionId: string, action: DisplayControlAction) => DisplayControlOutcome>(),
  'display:input': channel<(sessionId: string, gesture: DisplayInputGesture) => void>(),
  'display:inputPermission': channel<() => DisplayInputPermission>(),
  'display:requestInputPermission': channel<() => DisplayInputPermission>(),
  'display:openInputSettings': channel<() => void>(),
  'display:presence': channel<() => DisplayPresence>(),
  'display:notePanel': channel<(target: DisplayMirroredTarget | null) => void>(),
};
