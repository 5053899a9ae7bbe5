/** Something that goes on, and that somebody would miss if it were cut off. */
export interface Work {
  /** `waiting` is a turn that rests until somebody answers or its provider is back, and is there after the next start. */
  kind: 'agent' | 'waiting' | 'server' | 'command' | 'download' | 'film' | 'dictation' | 'answer' | 'file';
  /** What people know it by: a thread's title, a command, a file. */
  name: string;
  threadId?: string;
  projectName?: string;
  /** What cuts it off. Nothing does where another machine or instance is at it. */
  endsWith: 'window' | 'app' | 'nothing';
  /** It goes on without the app, but only until it has to ask what it may do. */
  asksHere?: true;
}

/** The app asks its page whether the window may close. */
export interface CloseRequest {
  work: Work[];
  /** The app goes on without the window. */
  park?: true;
  /** An update waits for the end of the app. */
  install?: true;
}
