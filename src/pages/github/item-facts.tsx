/*
 * Shows an item's assignees, labels and milestone, each as the trigger of a menu that changes it.
 * The ticks are drawn from the item as it was handed in, whereas a change to assignees or labels
 * is worked out from a fresh read and written as a whole list. A menu asks for its choices only
 * once its trigger is focused or pressed. Every change goes through the repository's write, and
 * those of the two lists also through choices.run under the item's number.
 */
import { useState } from 'react';
import type { GitHubItemSummary, GitHubWrite } from '../../lib/types/source-control/github.ts';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import type { RepositoryProps } from './github-repository.ts';
import { useNameOf } from './people.tsx';

type Write = Promise<GitHubWrite<unknown>>;

interface Props extends RepositoryProps {
  item: GitHubItemSummary;
  /** As it is on GitHub by now. Null when that can't be read. */
  readItem: () => Promise<GitHubItemSummary | null>;
  setAssignees: (logins: string[]) => Write;
  setLabels: (names: string[]) => Write;
  /**
   * Null takes the milestone away.
   */
  setMilestone: (number: number | null) => Write;
}

const loginsOf = ({ assignees }: GitHubItemSummary): string[] => assignees.map(({ login }) => login);
const labelsOf = ({ labels }: GitHubItemSummary): string[] => labels.map(({ name }) => name);

/** The assignees, labels and milestone of a pull request or an issue, as terms of a list of the class `facts`. */
export function ItemFacts({ repository, item, readItem, setAssignees, setLabels, setMilestone }: Props) {
  const nameOf = useNameOf();
  /** GitHub takes the whole list, and must not lose what was chosen just before, or by somebody else. */
  const change = (name: string, add: boolean, read: typeof loginsOf, set: (names: string[]) => Write) =>
    repository.choices.run(String(item.number), () =>
      repository.write(async () => {
        // Read inside the write, because the item on screen may be older than the last change. If
        // the item shows only label a, but GitHub has a and b by now, ticking c writes a, b, c.
        const now = await readItem();
        // Without the present list, writing would drop names nobody knows of, so this throws
        // before set is called.
        if (!now) throw new Error('GitHub could not be read, so nothing was changed. Try again.');
        // Taking the name out first means that adding one that is already there doesn't double it,
        // and removing one that is gone leaves the list as it was.
        const others = read(now).filter((other) => other !== name);
        return set(add ? [...others, name] : others);
      }),
    );
  const ticks = (all: string[], read: typeof loginsOf, set: (names: string[]) => Write): MenuEntry[] => {
    const taken = read(item);
    // Taken names come first, and the Set drops their second mention: taken b with a and b on
    // offer gives b, a. A taken name that is no longer on offer keeps its entry, so it can still
    // be unticked.
    return [...new Set([...taken, ...all])].map((name) => ({
      label: name,
      checked: taken.includes(name),
      // Whether to add or remove follows the tick the reader saw, not the fresh list.
      run: () => void change(name, !taken.includes(name), read, set),
    }));
  };
  const milestones = (open: { number: number; title: string }[]): MenuEntry[] =>
    [{ number: null, title: 'No milestone' }, ...open].map(({ number, title }) => ({
      label: title,
      checked: number === (item.milestone?.number ?? null),
      // One value replaces another here, so no fresh read is needed first.
      run: () => void repository.write(() => setMilestone(number)),
    }));
  return (
    <>
      <Fact
        name="Assignees"
        value={loginsOf(item).map(nameOf).join(', ')}
        read={repository.people}
        entries={(people) =>
          ticks(
            people.map(({ login }) => login),
            loginsOf,
            setAssignees,
          )
        }
      />
      <Fact
        name="Labels"
        value={labelsOf(item).join(', ')}
        read={repository.labels}
        entries={(all) =>
          ticks(
            all.map(({ name }) => name),
            labelsOf,
            setLabels,
          )
        }
      />
      <Fact name="Milestone" value={item.milestone?.title ?? ''} read={repository.milestones} entries={milestones} />
    </>
  );
}

/** Its choices are read when it is opened. */
function Fact<Choice>({
  name,
  value,
  read,
  entries,
}: {
  name: string;
  value: string;
  read: () => Promise<Choice[]>;
  entries: (choices: Choice[]) => MenuEntry[];
}) {
  const [opened, setOpened] = useState(0);
  // Before the first opening this answers undefined without asking for anything.
  const answer = useAnswer(String(opened > 0), async () => (opened > 0 ? read() : undefined), opened);
  const choices = answer?.value && entries(answer.value);
  // Shown as a single disabled entry when there are no choices: the failure if there was one, else
  // that the list came back empty, else that it is still awaited.
  const instead = answer?.failure ?? (choices ? 'The repository has none' : 'Asking GitHub');
  // Focus counts as well as a press, so that the choices are also asked for when the trigger is
  // reached by keyboard.
  const open = () => setOpened(opened + 1);
  return (
    <>
      <dt>{name}</dt>
      <dd>
        <Menu
          align="start"
          entries={choices?.length ? choices : [{ label: instead, disabled: true }]}
          trigger={
            <button
              type="button"
              className={value ? 'changeable' : 'changeable dim'}
              aria-label={`${name}: ${value || 'none'}`}
              onFocus={open}
              onPointerDown={open}
            >
              {value || 'None'}
            </button>
          }
        />
      </dd>
    </>
  );
}
