/*
 * Puts a permission request before the reader and sends the answer back. `askedFor` turns the
 * request into a title, steps and edits, and the component lays them out in a `CardFrame` with the
 * policy's risk and reason; a plan or a feature's own body takes the place of the steps. Buttons,
 * keys and form all answer through one `reply`, which a busy flag holds to one answer at a time.
 * What is written in place of an answer is kept through `useUnsaved`, and whether it is null
 * decides between the buttons and the form.
 */
import { Fragment, useMemo, useState, type ReactNode } from 'react';
import { showMarks } from '../../lib/direction-marks.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { commandSteps, type CommandStep } from '../../lib/commands/command-steps.ts';
import { toolInWords } from '../../lib/conversation/tool-call-labels.ts';
import { toolKindOf } from '../../lib/conversation/tool-names.ts';
import type { PermissionRequest } from '../../lib/types/agent-event.ts';
import {
  EMPTY_FOLDER_PERMISSION,
  PLAN_PERMISSION,
  PLAN_QUESTION,
  PROJECT_PROGRAMS_PERMISSION,
  type PermissionReply,
} from '../../lib/types/permission.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { directoryOf } from '../../lib/workspace/former-directories.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { editsAsked } from '../conversation/steps/line-changes.ts';
import { argumentLines, commandOf, within } from '../conversation/steps/tool-line.ts';
import { diffRows, type Sides } from '../diff/diff-lines.ts';
import { DiffView } from '../diff/diff-view.tsx';
import { languageOf } from '../files/path-names.ts';
import { showKeys } from '../state/shortcuts.ts';
import { useWorkspace } from '../state/workspace.ts';
import { CommandText } from '../ui/command-text.tsx';
import { count } from '../ui/count.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { CardFrame } from './card-frame.tsx';
import { Deadline } from './deadline.tsx';
import { insteadKey } from './left-words.ts';

/** Longer ones take long to be drawn, and nobody reads them. */
const LONGEST_ARGUMENT = 100_000;
/** The browser tells about the first hundred pieces of a card to whoever hears it, which is a dozen steps. */
const MOST_HEARD = 10;
/** No agent is there yet that could do something else instead. */
const BEFORE_TURNS: readonly string[] = [EMPTY_FOLDER_PERMISSION, PROJECT_PROGRAMS_PERMISSION];

/**
 * `single` replaces the title and the body only. The reason, the edits and the answers still come
 * from the request, so a feature's card is answered in the same way as any other.
 */
export function PermissionCard({
  request,
  thread,
  focus,
  single,
}: {
  request: PermissionRequest;
  thread: Thread;
  focus: boolean;
  /** An action that its feature shows in its own way. */
  single?: { title: string; body: ReactNode };
}) {
  const { waiting, api } = useWorkspace();
  // Null means that the answers are shown, and an empty string that the form is open with nothing
  // written yet. Testing for truth would confuse the two. The key is the one `followLeftWords`
  // looks for, so the words outlive a card that goes without them.
  const { content: instead, change: setInstead } = useUnsaved<string>(insteadKey(thread.id, request.id));
  const [busy, setBusy] = useState(false);
  const always = request.policy?.always;
  const { title, about, steps, isCode, command, edits } = useMemo(
    () => askedFor(request, directoryOf(thread)),
    [request, thread],
  );
  const plan = planIn(request);
  // A plan carries no risk here, so it gets neither the warning in the header nor the plainer
  // button that a critical request has.
  const risk = plan === undefined ? request.policy?.risk : undefined;
  const critical = risk === 'critical';

  // The command and the tool stand above; they need no second telling.
  const reason = plan === undefined && request.policy && shortReason(request.policy.reason, command);

  const reply = (answer: PermissionReply, instruction?: string) => {
    // Disabled buttons don't stop the keys: R and Ctrl Enter arrive through the frame, so a second
    // answer has to be turned away here too.
    if (busy) return;
    setBusy(true);
    // The words are forgotten only once the answer was taken. If it wasn't, or the call fails,
    // they stay in the form, and the card can be answered again.
    void waiting
      .replyPermission(thread, request.id, answer, instruction)
      .then((isTaken) => isTaken && setInstead(null))
      .finally(() => setBusy(false));
  };
  const sayInstead = () => {
    // Blank words send nothing, so Ctrl Enter on a card with an empty form doesn't turn into a
    // bare rejection.
    if (instead?.trim()) reply('reject', instead.trim());
  };
  // True tells the frame that the key was used, so it stops the event there; a letter that gets
  // false counts as typing. The frame is given this only while the answers are shown, so R can't
  // reject while the form is open.
  const onKey = (key: string): boolean => {
    if (key === 'r') reply('reject');
    return key === 'r';
  };

  return (
    <CardFrame
      mark="command"
      label="Permission request"
      title={single?.title ?? (plan === undefined ? title : PLAN_QUESTION)}
      focus={focus}
      {...(instead === null && { onKey })}
      // Whoever writes what to do instead allows nothing.
      onConfirm={instead === null ? () => reply('once') : sayInstead}
      aside={critical ? <b>Critical</b> : risk === 'high' && <b>High risk</b>}
      asked={
        <>
          {about && <p className="why">{about}</p>}
          {!single && plan === undefined && steps.length > MOST_HEARD && <p className="spoken">{extentOf(steps)}</p>}
          {single?.body ??
            (plan !== undefined ? (
              <div className="why">
                <Markdown text={plan} />
              </div>
            ) : (
              <ol className={steps.some((step) => step.effect) ? 'steps' : 'steps bare'}>
                {steps.map((step, index) => (
                  <li key={index} className={step.harm && 'harm'}>
                    <i>{steps.length > 1 && index + 1}</i>
                    {isCode ? (
                      <code className={command === undefined ? 'argument' : undefined}>
                        {command === undefined ? showMarks(step.text) : marked(step)}
                      </code>
                    ) : (
                      <span>{showMarks(step.text)}</span>
                    )}
                    {step.effect && <span>{showMarks(step.effect)}</span>}
                  </li>
                ))}
              </ol>
            ))}
          {reason && <p className="why">{reason}</p>}
          {always && <p className="why">“Allow always” holds {always}.</p>}
          {edits?.map((sides, index) => (
            <Fragment key={index}>
              {/* Of many lines only the first are heard, and nothing behind them. */}
              <p className="spoken">
                {count(diffRows(sides).filter(({ changed }) => changed).length, 'changed line')}:
              </p>
              <DiffView sides={sides} language={languageOf(steps[0]?.text ?? '')} layout="unified" />
            </Fragment>
          ))}
        </>
      }
    >
      {instead === null ? (
        <div className="answers">
          <button
            type="button"
            className={critical ? 'plain' : 'primary'}
            disabled={busy}
            onClick={() => reply('once')}
          >
            {plan === undefined ? 'Allow once' : 'Go ahead'}
            <kbd>{showKeys('Mod Enter', api.windowInfo.platform)}</kbd>
          </button>
          {always && (
            <button type="button" className="plain" disabled={busy} onClick={() => reply('always')}>
              Allow always
            </button>
          )}
          <button type="button" className="plain" disabled={busy} onClick={() => reply('reject')}>
            Reject<kbd>R</kbd>
          </button>
          {!BEFORE_TURNS.includes(request.permission) && (
            <button type="button" className="quiet" onClick={() => setInstead('')}>
              Say what to do instead
            </button>
          )}
          <span className="push" />
          <Deadline
            expiresAt={request.policy?.expiresAt}
            end={request.policy?.goesOn ? 'Goes on without you' : 'Rejected'}
          />
        </div>
      ) : (
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            sayInstead();
          }}
        >
          <input
            className="field"
            autoFocus
            aria-label="What to do instead"
            placeholder="What to do instead"
            value={instead}
            onChange={(event) => setInstead(event.target.value)}
            onKeyDown={(event) => {
              // Easily hit: words go only by the button.
              if (event.key === 'Escape' && !instead.trim()) {
                // Goes back to the answers, and keeps handlers further out from acting on the same
                // Escape.
                event.stopPropagation();
                setInstead(null);
              }
            }}
          />
          <div className="answers">
            <button type="submit" className="primary" disabled={busy || !instead.trim()}>
              Reject and say so<kbd>Enter</kbd>
            </button>
            <button type="button" className="quiet" onClick={() => setInstead(null)}>
              Back
            </button>
          </div>
        </form>
      )}
    </CardFrame>
  );
}

/** What Claude Code wants to do, all of it: nobody agrees to what they can't read. */
function planIn({ permission, metadata: { input } }: PermissionRequest): string | undefined {
  // An empty plan is still a plan, which is why the callers compare with undefined and don't test
  // for truth.
  const plan = permission === PLAN_PERMISSION && isRecord(input) ? input['plan'] : undefined;
  return typeof plan === 'string' ? plan : undefined;
}

function shortReason(reason: string, command: string | undefined): string {
  // `"x" is a tool that writes` becomes `This is a tool that writes`, and `Destructive permission
  // delete: rm a` becomes `Destructive permission delete.`
  const short = reason
    .replace(/^"[^"]+" is a tool/, 'This is a tool')
    .replace(/^(Destructive permission [^:]+): .*/, '$1.');
  // The command is searched for as plain text, so its special characters have no meaning here.
  // With `npm test`, `Runs a command: npm test` ends up as `Runs a command.`
  return command ? short.replace(`: ${command}`, '.') : short;
}

/** How many steps there are, and first of all those that do harm, which others see at a glance. */
function extentOf(steps: readonly CommandStep[]): string {
  // An empty `harm` list counts as well: a step that cleans by git deletes without naming words.
  // For twelve steps with one `rm -r build` this gives `12 in all. rm -r build: Deletes files.`
  const harmful = steps.filter(({ harm }) => harm).map(({ text, effect = '' }) => `${text}: ${effect}.`);
  return showMarks([`${steps.length} in all.`, ...harmful].join(' '));
}

/** A command. The words that do harm are highlighted where they stand. */
function marked({ text, harm = [] }: CommandStep): ReactNode {
  // Longer words come first because the pattern takes the first alternative that fits. With `my`
  // before `my file`, only `my` would be highlighted in `rm "my file"`.
  const words = harm.filter((word) => text.includes(word)).toSorted((a, b) => b.length - a.length);
  if (!words.length) return <CommandText text={text} />;
  // A word counts only between blanks, quotes or the end, so `build` isn't found in `rebuild`. The
  // single capturing group makes `split` keep the matches at odd places: `rm -r build` becomes `rm
  // -r `, `build` and an empty piece, and only the middle one is emphasized.
  const pattern = new RegExp(`((?<=\\s|["'])(?:${words.map((word) => RegExp.escape(word)).join('|')})(?=\\s|["']|$))`);
  return text
    .split(pattern)
    .map((piece, index) =>
      index % 2 ? <em key={index}>{showMarks(piece)}</em> : <CommandText key={index} text={piece} />,
    );
}

/** How much of the file a change concerns, if it isn't one place. */
function reachOf(isWhole: boolean, input: Record<string, unknown>): string | undefined {
  // The cell is asked about first, since its text is not the whole file even where the change
  // counts as whole. An empty `new_source` falls through to the other cases.
  if (input['new_source']) return 'A cell of the notebook then holds this.';
  if (isWhole) return 'The file then holds this and nothing else.';
  return input['replace_all'] || input['replaceAll'] ? 'Wherever it stands in the file.' : undefined;
}

/** What is to be allowed, in words and as it would be done. */
export function askedFor(
  request: PermissionRequest,
  folder: string,
): {
  title: string;
  about?: string | undefined;
  steps: CommandStep[];
  isCode: boolean;
  command?: string;
  edits?: Sides[];
} {
  // The two permissions that concern the project itself are settled before anything is read as a
  // tool call. After them come the tools of servers, and only then does the kind of tool decide.
  const { metadata, permission, patterns } = request;
  if (permission === PROJECT_PROGRAMS_PERMISSION && Array.isArray(metadata.programs)) {
    const programs = metadata.programs.filter(isRecord);
    const steps = programs.map(({ command, file }) => ({ text: String(command), effect: String(file) }));
    // The narrower titles need every program to fit. If one reads secrets and another neither does
    // so nor was forbidden, the general question about running commands is asked.
    const title = programs.every(({ reads }) => reads)
      ? "Let this project's instructions read secrets?"
      : programs.every(({ forbade }) => forbade)
        ? 'Forbid this no more?'
        : "Run this project's own commands?";
    return { title, steps, isCode: true };
  }
  if (permission === EMPTY_FOLDER_PERMISSION)
    return { title: 'Work in this empty folder?', steps: patterns.map((text) => ({ text })), isCode: true };
  const input = isRecord(metadata.input) ? metadata.input : metadata;
  const tool = typeof metadata.tool === 'string' ? metadata.tool : permission;
  // Only a real `input` is listed as arguments. `input` above falls back to the metadata itself,
  // which is good enough for finding a command but would show the reader fields that are no
  // arguments.
  const called = argumentLines(isRecord(metadata.input) ? metadata.input : {}).map((line) => ({
    text: cutText(line, LONGEST_ARGUMENT, '…'),
  }));
  // Where no path or address is named, what the tool is called with tells what it would do.
  const paths = patterns.length ? patterns.map((pattern) => ({ text: within(pattern, folder) })) : called;
  const about = [metadata.description, metadata.reason].find((text) => typeof text === 'string');
  const kind = toolKindOf(tool);
  // The name of a server's tool proves nothing of what it does; what it is called with tells more.
  if (tool.startsWith('mcp__') && !(kind === 'run' && commandOf(input)))
    return { title: `Allow ${toolInWords(tool)}?`, about, steps: called.length ? called : paths, isCode: true };
  switch (kind) {
    case 'run': {
      // The same text is returned as `command`, which lets `shortReason` leave it out of the
      // reason and makes the card draw the steps as commands, with the harmful words marked.
      const command = commandOf(input) || patterns.join('\n');
      return { title: 'Run this command?', steps: commandSteps(command, folder), isCode: true, command };
    }
    case 'edit':
    case 'write': {
      // Nobody agrees to a change they can't read. Without a path, the arguments stand there already.
      const { edits, isWhole } = editsAsked(patterns.length ? input : {});
      // Only an empty string counts; a missing `content` says nothing about the file. Such a
      // change may bring no edits to show, so it has to be told in words.
      const isEmptied = patterns.length > 0 && input['content'] === '';
      // Finds argument lines that only repeat the path: for `/p/a.ts`, the line `file_path:
      // /p/a.ts` is left out, because the path stands above it already.
      const isPath = ({ text }: CommandStep) => patterns.some((path) => text.endsWith(`: ${path}`));
      // Where it brings no new text, as when a file is moved, the arguments tell it.
      const isTold = edits.length > 0 || isEmptied || !patterns.length;
      // Deleting a notebook cell brings no edits, so the steps are `notes.ipynb` followed by
      // `new_source: `, `cell_id: c1` and `edit_mode: delete`. Where there are edits, the path
      // alone is enough.
      return {
        title: patterns.length > 1 ? 'Change these files?' : 'Change this file?',
        about: isEmptied ? 'The file is then empty.' : edits.length ? reachOf(isWhole, input) : undefined,
        steps: isTold ? paths : [...paths, ...called.filter((step) => !isPath(step))],
        isCode: true,
        edits: edits.map(({ before = '', after = '' }) => ({ before: showMarks(before), after: showMarks(after) })),
      };
    }
    case 'read':
    case 'search':
      return { title: patterns.length > 1 ? 'Read these?' : 'Read this?', steps: paths, isCode: true };
    case 'fetch':
    case 'web-search':
      return { title: 'Open this address?', steps: paths, isCode: true };
    default:
      // The description becomes the first step here and isn't returned as `about`, or it would be
      // read twice. With it the steps are drawn as words; without it they are paths or arguments
      // and drawn as code.
      return {
        title: `Allow ${toolInWords(tool)}?`,
        steps: [...(about ? [{ text: about }] : []), ...paths],
        isCode: !about,
      };
  }
}
