/** Whether a folder lies in a git repository, as far as git can tell. */
export type RepositoryPreflight =
  | {
      status: 'git';
      projectPath: string;
      repositoryRoot: string;
      /** It has no files to work on. */
      isBare?: true;
    }
  | { status: 'not_git' | 'git_unavailable'; projectPath: string; detail: string };
