import { APP_SCOPE_UTILITY_ID } from '../utilities/app-utility-ids.ts';

export const SCOPE_CAPABILITY_NAME = 'Scopes and Git worktrees';

export const SCOPE_CAPABILITY_SUMMARY =
  "Manage the project's scopes and app-managed Git worktrees: list, create, adopt, rename, archive, repair, sync with main, merge or delete a scope or worktree, publish (push) a branch and open a pull request.";

export const SCOPE_CAPABILITY_DOCS = `Scope and Git-worktree management for the active project.

Call \`tdl_util_use\` with \`utility_id\` "${APP_SCOPE_UTILITY_ID}", the action as \`operation\` and the action's fields as \`input\`.

A worktree may exist only at the user's explicit request, and only through this capability. Never run \`git worktree add\` yourself: the app would have no board entry, health check, environment and setup handling, sync or lifecycle for it, and the user could neither see nor manage it.

Every action accepts:
- \`scope\`: the target scope, by id or display name; when omitted, this thread's scope. For \`create\` it names an existing project-rooted scope that is to receive the worktree instead of a new scope.
- \`confirm\`: destructive actions only.

## Read
- \`list\`, \`status\`, \`conflicts\`, \`source_info\`: no further fields.
- \`detect_adoptable\`: \`sourcePath\`.

## Write
- \`create\`: \`title\`; optional \`baseBranch\`, \`runSetup\`, \`environmentMode\` (\`copy\` or \`symlink\`), \`setupCommands\` (a list of \`executable\` and \`args\`), \`attachThread\`, \`scope\`.
- \`rename\`: \`name\`.
- \`pin\`, \`unpin\`, \`archive\`, \`restore\`: no further fields.
- \`adopt\`: \`sourcePath\`; optional \`runSetup\`. An existing Git worktree checkout becomes a managed scope.
- \`repair\`, \`retry_setup\`: no further fields. Mend an unhealthy checkout, or run its setup commands again.
- \`sync_from_main\`, \`sync_to_main\`: \`strategy\` (\`merge\`, \`rebase\` or \`ff-only\`).

## Publish
- \`publish_branch\`: \`branch\`; optional \`remote\` (default \`origin\`).
- \`open_pull_request\`: \`title\`, \`head\`, \`base\`; optional \`body\`, \`draft\`, \`scope\`.

## Destructive
- \`detach_worktree\`: no further fields. The checkout is unregistered; the scope remains.
- \`delete_scope\`: \`threads\` (\`move-to-default\` or \`delete\`); optional \`deleteBranch\`.
- \`merge_into_project\`: \`mode\` (\`merge-keep\`, \`merge-delete\` or \`merge-move-to-default\`); optional \`target\`.

## What create does
Without \`scope\`, it makes a new scope named by \`title\`, forked from the project checkout's current branch or from \`baseBranch\`, with the project's worktree defaults, and moves this thread into it unless \`attachThread\` is false. With \`scope\`, that project-rooted scope gains a managed worktree: no scope is created, the thread keeps its board row, and \`title\` defaults to the scope's name. The default scope can never hold a worktree; a scope that already has one is repaired, synced or detached first.

## Publishing
The app pushes and opens the pull request itself, with the credential it already holds for the project. \`publish_branch\` never forces a push or rewrites history. \`open_pull_request\` (\`head\` into \`base\`) answers with the pull request's number and URL, and never merges, closes or comments. Hand the user that link. Do not push to a shared branch yourself when the app can publish it, and never ask the user for a GitHub token.

## Before anything is destroyed
A destructive call without \`confirm\` true destroys nothing: it answers with the preflight and an explicit challenge. Repeat the call with \`confirm\` true only when the user asked for that exact action. At the \`auto_review\` permission level the app also asks the user for approval. Live processes in the target scope make the action refuse.`;
