import { appControl } from './app-control/feature.tsx';
import { agentTools } from './agent-tools/feature.tsx';
import { assistants } from './assistants/feature.tsx';
import { aside } from './aside/feature.tsx';
import { capabilities } from './capabilities/feature.tsx';
import { browser } from './browser/feature.tsx';
import { browserAgent } from './browser/agent/feature.tsx';
import { changes } from './changes/feature.tsx';
import { cloud } from './cloud/feature.tsx';
import { designSettings } from './design-settings/feature.tsx';
import { computerUse } from './computer-use/feature.tsx';
import { conversation } from './conversation/feature.tsx';
import { devices } from './devices/feature.tsx';
import { dock } from './dock/feature.tsx';
import type { Feature } from './feature.ts';
import { extensions } from './extensions/feature.tsx';
import { files } from './files/feature.tsx';
import { firstStart } from './first-start/feature.tsx';
import { git } from './git/feature.tsx';
import { github } from './github/feature.tsx';
import { globalBrowser } from './global-browser/feature.tsx';
import { harnesses } from './harnesses/feature.tsx';
import { ide } from './ide/feature.tsx';
import { memory } from './memory/feature.tsx';
import { notes } from './notes/feature.tsx';
import { notifications } from './notifications/feature.tsx';
import { palette } from './palette/feature.tsx';
import { planning } from './planning/feature.tsx';
import { providers } from './providers/feature.tsx';
import { scopes } from './scopes/feature.tsx';
import { search } from './search/feature.tsx';
import { secrets } from './secrets/feature.tsx';
import { settings } from './settings/feature.tsx';
import { speech } from './speech/feature.tsx';
import { studio } from './studio/feature.tsx';
import { switcher } from './switcher/feature.tsx';
import { tasks } from './tasks/feature.tsx';
import { terminals } from './terminal/feature.tsx';
import { threads } from './threads/feature.tsx';
import { updates } from './updates/feature.tsx';
import { usage } from './usage/feature.tsx';
import { unattended } from './unattended/feature.tsx';
import { video } from './video/feature.tsx';
import { views } from './views/feature.tsx';
import { utilities } from './utilities/feature.tsx';
import { vantles } from './vantles/feature.tsx';
import { windowHabits } from './window/feature.tsx';

/** In the order in which their commands are offered and their parts stand in a slot. */
export const FEATURES: readonly Feature[] = [
  palette,
  threads,
  switcher,
  assistants,
  firstStart,
  conversation,
  changes,
  git,
  github,
  files,
  terminals,
  browser,
  browserAgent,
  globalBrowser,
  extensions,
  views,
  planning,
  studio,
  video,
  devices,
  tasks,
  aside,
  notes,
  capabilities,
  memory,
  secrets,
  dock,
  scopes,
  unattended,
  notifications,
  ide,
  harnesses,
  providers,
  designSettings,
  utilities,
  agentTools,
  computerUse,
  vantles,
  cloud,
  usage,
  settings,
  updates,
  windowHabits,
  appControl,
  search,
  speech,
];
