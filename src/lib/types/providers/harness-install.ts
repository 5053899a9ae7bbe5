import type { InstallMethod } from '../harness.ts';

export interface HarnessInstallInfo {
  harnessId: string;
  pageUrl: string;
  /** Empty when the maker documents none for this platform. */
  methods: InstallMethod[];
  /** How the installed copy came here. */
  detectedMethod?: InstallMethod;
}

export interface HarnessUpdateStatus {
  harnessId: string;
  state: 'idle' | 'current' | 'update_available' | 'error';
  currentVersion?: string;
  latestVersion?: string;
  detail?: string;
  checkedAt?: number;
}
