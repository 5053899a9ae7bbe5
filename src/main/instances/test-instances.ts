/** What an app that runs alone knows of the others on its configuration root. */
export const ALONE = {
  hasOtherLiveInstance: () => false,
  hasEarlierLiveInstance: () => false,
  isRunOwnerAlive: () => false,
  isAskedElsewhere: () => false,
  liveInstancePids: () => [process.pid],
  isIncumbentInstance: () => true,
  incumbentPid: () => process.pid,
  onLiveInstanceSetChanged: () => () => {},
  onOwnershipChanged: () => () => {},
  publishTurnActivity() {},
  publishCheckpointUpdated() {},
};
