/** What a page learns of a terminal that it asked for. */
export interface TerminalStart {
  id: string;
  pid: number;
}

/** Environment variables, each with its value. */
export type TerminalVariables = Record<string, string>;

/** A secure shell into another machine, ready to start. */
export interface TerminalLaunch {
  vantleId: string;
  vantleName: string;
  executable: string;
  args: string[];
  environment: Record<string, string>;
  /** The folder on this machine in which the client runs. */
  localCwd: string;
  /** On the other machine; `~` is the home folder. */
  remoteCwd: string;
  /** Removes the credentials that the launch brought along. */
  dispose(): Promise<void>;
}

export type TerminalSource = 'user_terminal' | 'project_action' | 'provider_login' | 'vantle_terminal';

/** A moment in a terminal's life. */
export interface TerminalEvent {
  type: 'create' | 'exit' | 'reattach';
  terminalId: string;
  projectId?: string;
  cwd?: string;
  shell?: string;
  pid?: number;
  exitCode?: number;
  source?: TerminalSource;
  timestamp: number;
}

/** A command that runs in a terminal now, typed into its shell or started by the app. */
export interface RunningTerminalCommand {
  /** Of the terminal. */
  id: string;
  source: TerminalSource;
  /** The program, then its arguments. */
  argv: string[];
  /** The thread beside which the terminal stands. */
  threadId?: string;
}
