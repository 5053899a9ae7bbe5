/*
 * Draws one remark with its author, menu, text and reactions, and lets the text be edited in
 * place. Which actions appear depends on the callbacks that the caller gives. Editing rests on two
 * drafts of the repository, the new text and the version it started from. That version is compared
 * with the shown text on each render and with a fresh reading before saving, so that a change by
 * somebody else is noticed before it is overwritten.
 */
import { Ellipsis } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  type AuthorAssociation,
  type GitHubAuthorFields,
  type GitHubWrite,
  REACTION_CONTENTS,
  type ReactionContent,
  type ReactionGroup,
} from '../../lib/types/source-control/github.ts';
import { versionOf } from '../state/unsaved.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { OutrunLine } from '../ui/outrun-line.tsx';
import { CommentForm } from './comment-form.tsx';
import { type RepositoryProps, useDraft } from './github-repository.ts';
import { Avatar, useMomentOf, useNameOf } from './people.tsx';
import { RemoteText } from './remote-text.tsx';
import { useUntilRead } from './use-reading.ts';

type Write = Promise<GitHubWrite<unknown>>;

const REACTIONS: Record<ReactionContent, string> = {
  THUMBS_UP: 'Thumbs up',
  THUMBS_DOWN: 'Thumbs down',
  LAUGH: 'Laugh',
  HOORAY: 'Hooray',
  CONFUSED: 'Confused',
  HEART: 'Heart',
  ROCKET: 'Rocket',
  EYES: 'Eyes',
};
/**
 * An association without an entry here gives no role, and the line behind the name then holds the
 * time alone.
 */
const ROLES: Partial<Record<AuthorAssociation, string>> = {
  OWNER: 'owner',
  MEMBER: 'member',
  COLLABORATOR: 'collaborator',
  CONTRIBUTOR: 'contributor',
  FIRST_TIMER: 'first contribution',
  FIRST_TIME_CONTRIBUTOR: 'first contribution',
};

export interface Said extends GitHubAuthorFields {
  authorAssociation: AuthorAssociation | null;
  body: string;
  createdAt: string;
  /** Its own page, which also tells it from all others. */
  url: string;
}

/**
 * Saving needs both: the fresh reading is searched for the remark by its url before the new text
 * is sent.
 */
export interface Editing {
  /** All that is said there, as it is on GitHub by now. */
  readAll: () => Promise<readonly Said[]>;
  save: (body: string) => Write;
}

interface Props extends RepositoryProps {
  said: Said;
  /** Behind the author's name: "approved". */
  deed?: string | undefined;
  /** In the gutter, in place of the avatar. */
  mark?: ReactNode;
  reactions?: readonly ReactionGroup[] | undefined;
  // Each of these is offered when it is given.
  react?: ((content: ReactionContent, add: boolean) => Write) | undefined;
  edit?: Editing;
  remove?: () => Write;
  entries?: readonly MenuEntry[];
}

/** What somebody wrote on a pull request or an issue. It stands in an article of the class `remark`. */
export function Comment({ repository, said, deed, mark, reactions = [], react, edit, remove, entries = [] }: Props) {
  const nameOf = useNameOf();
  const momentOf = useMomentOf();
  const draftKey = `edit ${said.url}`;
  // Undefined means that nobody is editing. An emptied field is an empty string and still counts
  // as editing, hence the comparisons with undefined.
  const [edited, setEdited] = useDraft(repository, draftKey);
  // Right after saving, `said` still holds the old text; the saved one stands in for it until the
  // remark is read again.
  const [saved, setSaved] = useUntilRead<string>(said);
  const body = saved ?? said.body;
  // What stood there when the editing began: it may go on days later.
  const [from, setFrom] = useDraft(repository, `from ${said.url}`);
  // True when the shown text is no longer the one that the editing began from. It holds the form
  // back until the user keeps their own text, which moves `from` to the present version, or gives
  // up the edit.
  const isOutrun = from !== undefined && from !== versionOf(body);
  // Text and version are set together from the same body; a version taken from another text would
  // make the edit count as outrun at once.
  const startEditing = () => {
    setEdited(body);
    setFrom(versionOf(body));
  };
  const stopEditing = () => {
    setEdited(undefined);
    setFrom(undefined);
  };
  const author = nameOf(said.authorLogin);
  // Being a bot goes before any association. A missing association gives null, which is filtered
  // out where the line is joined.
  const role = said.authorIsBot ? 'bot' : said.authorAssociation && ROLES[said.authorAssociation];
  const isMine = (content: ReactionContent) =>
    reactions.some((group) => group.content === content && group.viewerHasReacted);
  // Asks for the opposite of the present state: a reaction that the viewer already gave is sent
  // with `add` false. Without `react` a click does nothing.
  const toggle = (content: ReactionContent) => react && void repository.write(() => react(content, !isMine(content)));
  // Only puts the question into the workspace's store; the deletion runs when it is confirmed.
  const askToRemove = (run: () => Write) =>
    repository.workspace.asked.set({
      title: 'Delete this comment?',
      text: 'It is deleted on GitHub, for everybody.',
      confirm: 'Delete',
      run: () => void repository.write(run),
    });
  // The menu offers every kind of reaction, whereas the buttons under the text show only the
  // groups that were passed in.
  const choices = REACTION_CONTENTS.map((content) => ({
    label: REACTIONS[content],
    checked: isMine(content),
    run: () => toggle(content),
  }));
  // Edit is missing while an edit is open, since starting anew would replace the typed text with
  // the shown one.
  const menu: MenuEntry[] = [
    ...(react ? [{ label: 'React', entries: choices }] : []),
    ...(edit && edited === undefined ? [{ label: 'Edit', run: startEditing }] : []),
    ...entries,
    { label: 'Copy the link', run: () => void navigator.clipboard.writeText(said.url) },
    ...(remove ? [{ label: 'Delete…', apart: true, run: () => askToRemove(remove) }] : []),
  ];
  return (
    <>
      <header>
        {mark ?? <Avatar login={said.authorLogin} url={said.authorAvatarUrl} />}
        <b>{author}</b>
        {deed}
        <span className="fact cut">{[role, momentOf(said.createdAt)].filter(Boolean).join(', ')}</span>
        <span className="push" />
        <Menu
          entries={menu}
          trigger={
            <IconButton
              label={`More of this comment by ${author}`}
              icon={Ellipsis}
              className="icon small"
              title="More"
            />
          }
        />
      </header>
      {edit && edited !== undefined ? (
        <>
          <OutrunLine
            unsaved={{ isOutrun, keepMine: () => setFrom(versionOf(body)), change: stopEditing }}
            theirs={body}
          />
          <CommentForm
            repository={repository}
            draftKey={draftKey}
            label="Edited text"
            confirm="Save"
            autoFocus
            isHeld={isOutrun}
            onSend={async (text) => {
              // An error thrown in here reaches CommentForm, which shows it and keeps the draft,
              // so the user can try again with the same text.
              const now = (await edit.readAll()).find(({ url }) => url === said.url);
              if (!now) throw new Error('GitHub could not be read, so nothing was saved. Try again.');
              // What is shown may be minutes old.
              if (from !== undefined && from !== versionOf(now.body)) {
                // The new reading brings the other person's text into view; isOutrun can then turn
                // true and the user gets to choose between the two.
                repository.refresh();
                throw new Error('Somebody has changed it meanwhile, so nothing was saved yet.');
              }
              // Nothing below runs if sending fails, so the starting version stays for the next
              // try.
              await repository.send(() => edit.save(text));
              setSaved(text);
              // The text's own draft is not cleared here: CommentForm holds it under the same key
              // and settles it once this function has resolved.
              setFrom(undefined);
            }}
          >
            <button type="button" className="quiet" onClick={stopEditing}>
              Cancel
            </button>
          </CommentForm>
        </>
      ) : (
        body && <RemoteText text={body} />
      )}
      {reactions.length > 0 && (
        <div className="reactions">
          {reactions.map(({ content, count, viewerHasReacted, actors }) => (
            <button
              key={content}
              type="button"
              className="quiet small"
              aria-pressed={viewerHasReacted}
              title={actors.map(({ login }) => login).join(', ')}
              onClick={() => toggle(content)}
            >
              {REACTIONS[content]} <span className="fact">{count}</span>
            </button>
          ))}
        </div>
      )}
    </>
  );
}
