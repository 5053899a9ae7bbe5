/*
 * Edits a whole specification as one controlled form and tidies the result. No draft is held here:
 * each field, phase and row passes a changed copy upwards, through PhaseFields and SpecEditor,
 * until the caller gets the complete new content. Lists of plain points are edited as text with
 * one point a line, and keep their empty lines while somebody types. Those are cleared by
 * tidySpec, a separate step that the editor does not take itself.
 */
import { Plus, X } from 'lucide-react';
import {
  FILE_OPERATIONS,
  type EngineeringSpecContent,
  type SpecCheckpoint,
  type SpecFileOperation,
  type SpecPhase,
} from '../../lib/types/planning/spec.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Pick } from '../ui/pick.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { EditSheet, EditText } from './editing.tsx';

/**
 * Gathers the keys whose value is text, optional text included. An optional key brings undefined
 * into this union, which is why the helper below wraps it in NonNullable.
 */
type Texts = {
  [Key in keyof EngineeringSpecContent]: EngineeringSpecContent[Key] extends string | undefined ? Key : never;
}[keyof EngineeringSpecContent];
type Lists = 'successCriteria' | 'documentationRequirements' | 'constraints' | 'risks';

/**
 * Keeps the first eight hex digits of a random UUID, as in "phase-3f2a91c0". Nothing compares the
 * result with the ids already in use.
 */
const newId = (kind: string): string => `${kind}-${crypto.randomUUID().slice(0, 8)}`;

/** All that a specification says, each part in its place. */
export function SpecEditor({
  content,
  onChange,
}: {
  content: EngineeringSpecContent;
  onChange: (content: EngineeringSpecContent) => void;
}) {
  const { phases } = content;
  // A missing optional text shows as an empty field, and emptying a field stores '' rather than
  // removing the key. For additionalInfo, tidySpec removes it.
  const text = (key: NonNullable<Texts>, part: string, label: string) => (
    <EditText
      part={part}
      label={label}
      value={content[key] ?? ''}
      onChange={(next) => onChange({ ...content, [key]: next })}
    />
  );
  // Lines are cut apart without trimming: "a" followed by Enter becomes ['a', ''], which joins
  // back to the same text. Were empty lines dropped here, the new line would vanish as soon as it
  // was typed. The check for empty text is needed because ''.split('\n') gives [''], one empty
  // point instead of none.
  const list = (key: Lists, part: string, label: string) => (
    <EditText
      part={part}
      label={`${label}, one a line`}
      value={content[key].join('\n')}
      onChange={(next) => onChange({ ...content, [key]: next ? next.split('\n') : [] })}
    />
  );
  // Receives a new array each time. The calls below use with, toSpliced and spreading, which copy,
  // so the phases passed in are left untouched.
  const changePhases = (next: SpecPhase[]) => onChange({ ...content, phases: next });
  return (
    <EditSheet>
      {text('problem', 'problem', 'Problem')}
      {text('resolutionSummary', 'resolution', 'Resolution')}
      {phases.map((phase, index) => (
        <PhaseFields
          key={index}
          name={`Phase ${index + 1}`}
          phase={phase}
          onChange={(next) => changePhases(phases.with(index, next))}
          onRemove={() => changePhases(phases.toSpliced(index, 1))}
        />
      ))}
      <button
        type="button"
        className="quiet add"
        onClick={() =>
          changePhases([
            ...phases,
            { id: newId('phase'), title: '', objective: '', checkpoints: [], fileOperations: [], commit: '' },
          ])
        }
      >
        <Plus className="i" />
        Add a phase
      </button>
      {list('successCriteria', 'success_criteria', 'Success criteria')}
      {text('testStrategy', 'test_strategy', 'Test strategy')}
      {list('documentationRequirements', 'documentation', 'Documentation')}
      {text('additionalInfo', 'additional_info', 'Additional notes')}
      {text('commitPattern', 'commit_pattern', 'Commit pattern')}
      {list('constraints', 'constraints_risks', 'Constraints')}
      {list('risks', 'risks', 'Risks')}
    </EditSheet>
  );
}

/** Empty lines are no points, and an empty note is none. */
export function tidySpec({ additionalInfo, ...content }: EngineeringSpecContent): EngineeringSpecContent {
  // [' a ', '', '  '] becomes ['a']. Trimming comes first, so a line of spaces alone is dropped as
  // well.
  const lines = (items: readonly string[]): string[] => items.map((item) => item.trim()).filter(Boolean);
  // The note was taken out of the rest above, so it is present only if the last spread puts it
  // back. A blank or missing note spreads nothing and leaves no key behind, while a filled one
  // keeps its own spaces at either end.
  return {
    ...content,
    successCriteria: lines(content.successCriteria),
    documentationRequirements: lines(content.documentationRequirements),
    constraints: lines(content.constraints),
    risks: lines(content.risks),
    ...(additionalInfo?.trim() && { additionalInfo }),
  };
}

function PhaseFields({
  name,
  phase,
  onChange,
  onRemove,
}: {
  name: string;
  phase: SpecPhase;
  onChange: (phase: SpecPhase) => void;
  onRemove: () => void;
}) {
  // The texts are changed one key at a time, and the two lists through the helpers below. The id
  // of the phase is not offered for editing and is carried over by the spreads.
  const { title, objective, commit, fileOperations, checkpoints } = phase;
  // Replaces the list and keeps the rest of the phase. Rows are addressed by position: in a list
  // of three, changing the path at index 1 copies the list with only that entry exchanged.
  const files = (next: SpecFileOperation[]) => onChange({ ...phase, fileOperations: next });
  // The same for checkpoints. Each of them has an id, which the spread of the old entry preserves
  // while its words change.
  const checks = (next: SpecCheckpoint[]) => onChange({ ...phase, checkpoints: next });
  return (
    <fieldset className="phase-fields">
      <legend>{name}</legend>
      <button type="button" className="quiet small" onClickCapture={dropSecondClick} onClick={onRemove}>
        Remove
      </button>
      <EditText label="Title" lines={1} value={title} onChange={(next) => onChange({ ...phase, title: next })} />
      <EditText label="Objective" value={objective} onChange={(next) => onChange({ ...phase, objective: next })} />
      {fileOperations.map((file, index) => (
        <div key={index} className="edit-row">
          <Pick
            label={`What happens to file ${index + 1}`}
            className="pick boxed"
            value={file.operation}
            choices={FILE_OPERATIONS.map((value) => ({
              value,
              label: value.replace(/^./, (letter) => letter.toUpperCase()),
            }))}
            onChange={(operation) => files(fileOperations.with(index, { ...file, operation }))}
          />
          <Field
            label="Path"
            code
            value={file.path}
            onChange={(path) => files(fileOperations.with(index, { ...file, path }))}
          />
          <Field
            label="Why"
            value={file.reason}
            onChange={(reason) => files(fileOperations.with(index, { ...file, reason }))}
          />
          <Remove what={`file ${index + 1}`} onClick={() => files(fileOperations.toSpliced(index, 1))} />
        </div>
      ))}
      <button
        type="button"
        className="quiet add"
        onClick={() => files([...fileOperations, { path: '', operation: 'edit', reason: '' }])}
      >
        <Plus className="i" />
        Add a file
      </button>
      {checkpoints.map((check, index) => (
        <div key={index} className="edit-row">
          <Field
            label="Checkpoint"
            value={check.description}
            onChange={(description) => checks(checkpoints.with(index, { ...check, description }))}
          />
          <Field
            label="Shown by"
            value={check.evidence}
            onChange={(evidence) => checks(checkpoints.with(index, { ...check, evidence }))}
          />
          <Remove what={`checkpoint ${index + 1}`} onClick={() => checks(checkpoints.toSpliced(index, 1))} />
        </div>
      ))}
      <button
        type="button"
        className="quiet add"
        onClick={() => checks([...checkpoints, { id: newId('checkpoint'), description: '', evidence: '' }])}
      >
        <Plus className="i" />
        Add a checkpoint
      </button>
      <EditText
        label="Commit message"
        lines={1}
        value={commit}
        onChange={(next) => onChange({ ...phase, commit: next })}
      />
    </fieldset>
  );
}

function Field({
  label,
  value,
  onChange,
  code = false,
}: {
  label: string;
  value: string;
  onChange: (value: string) => void;
  code?: boolean;
}) {
  // The label doubles as placeholder and as accessible name, because the rows have no visible
  // labels and a placeholder disappears once something is typed. Code such as a path is not
  // spell-checked.
  return (
    <input
      className={code ? 'field code' : 'field'}
      aria-label={label}
      placeholder={label}
      spellCheck={!code}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

function Remove({ what, onClick }: { what: string; onClick: () => void }) {
  // The capture handler runs before onClick on the same button. After a removal the next row moves
  // up: taking out index 0 puts the former index 1 in its place, with its own button where the
  // last one was.
  return (
    <IconButton label={`Remove ${what}`} icon={X} title="Remove" onClickCapture={dropSecondClick} onClick={onClick} />
  );
}
