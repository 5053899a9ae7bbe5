/*
 * Builds the descriptors of the operations that design and video sessions offer to an agent: a
 * name, a description and an input schema. None of them is carried out here. `startSessions` puts
 * the lists together in `describeDesign` and `describeVideo` and later finds an operation by the
 * same name, so a tool renamed here must be renamed there too. The functions keep no state: what
 * varies by kind or by project comes in as an argument.
 */
import type { WorkRoots } from '../../../lib/types/design.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { choiceSchema, type JsonSchema, objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import { VIDEO_REVIEW_EVIDENCE_SCHEMA } from '../../../lib/video/review-evidence.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';

/**
 * One object stands in many schemas of this module, so changing it in place would reach them all.
 */
const TEXT: JsonSchema = { type: 'string' };

/**
 * Takes the required list from the keys themselves, so a property added to such a schema is
 * mandatory at once. A schema with an optional property has to call `objectSchema` with its own
 * list, as `motion-inspect` does.
 */
const required = (properties: Record<string, JsonSchema>): JsonSchema =>
  objectSchema(properties, Object.keys(properties));

/**
 * Keyed by the whole `AuthoredWorkKind` union, so a new kind does not type-check until it has a
 * text here. The range 0 to 10 stands both in these texts and in the schema below, and has to be
 * changed in both.
 */
const CRITIQUE_DESCRIPTIONS: Record<AuthoredWorkKind, string> = {
  design:
    'Record one evidence-based screen critique after rendering it. Scores philosophy, hierarchy, detail, functionality and innovation equally, 0 to 10; threshold 8. Any craft finding or critical issue blocks passing. Persists model-attributed scores for Usage; repeated assessment of identical content does not add a sample.',
  video:
    'Record an agent-assessed video critique after inspecting opening, middle and closing frames, watching playback and checking audio or intentional silence. Score philosophy, hierarchy, detail, functionality and innovation equally from 0 to 10, threshold 8. Critical issues block passing. Saves a source-bound video-v1 report; identical source/model/rubric updates one sample. This does not approve an exported MP4.',
};

/**
 * Designs and films share one tool name and one schema, apart from `reviewEvidence`, which is
 * added and required for films alone. For `design` the spread of `false` adds no key, so
 * `required` does not list it either.
 */
export function authoredWorkCritiqueTool(kind: AuthoredWorkKind = 'design'): OperationDescriptor {
  // The same object serves all five dimensions. `{ score: 7.5, evidence: 'Clear order' }` fits,
  // since a fraction is a number too, while an empty evidence string fails `minLength`.
  const dimension = required({
    score: { type: 'number', minimum: 0, maximum: 10 },
    evidence: { type: 'string', minLength: 1, maxLength: 2_000 },
  });
  // Used for `fixes` and `criticalIssues`. Both are required but have no `minItems`, so an agent
  // with nothing to report sends `[]` instead of leaving the field out.
  const list: JsonSchema = { type: 'array', maxItems: 30, items: { type: 'string', maxLength: 1_000 } };
  return {
    name: 'critique',
    description: CRITIQUE_DESCRIPTIONS[kind],
    inputSchema: required({
      directory: TEXT,
      entry: TEXT,
      ...(kind === 'video' && { reviewEvidence: VIDEO_REVIEW_EVIDENCE_SCHEMA }),
      dimensions: required({
        philosophy: dimension,
        hierarchy: dimension,
        detail: dimension,
        functionality: dimension,
        innovation: dimension,
      }),
      fixes: list,
      criticalIssues: list,
    }),
  };
}

/**
 * The four tools are built from common pieces: `screen` names the page, `target` adds the element,
 * `change` adds the revision and the motion. None of their names is in the shared map of
 * `startSessions`, so `runDesign` passes them on to `operations.run`.
 */
export function designMotionTools(): OperationDescriptor[] {
  const screen = { directory: TEXT, entry: TEXT };
  // One letter and up to 79 further characters make at most 80. `hero-title` fits; `2nd-title`
  // fails for its leading digit and `hero title` for its space.
  const target = { ...screen, targetId: { type: 'string', pattern: '^[a-zA-Z][a-zA-Z0-9_-]{0,79}$' } };
  // Both ends are allowed, so an opacity may be exactly 0 or 1.
  const between = (minimum: number, maximum: number): JsonSchema => ({ type: 'number', minimum, maximum });
  // Without a list of required keys a state may name just what moves: from `{ opacity: 0, y: 2 }`
  // to `{ opacity: 1, y: 0 }` is a complete pair.
  const state = objectSchema({
    opacity: between(0, 1),
    x: between(-100, 100),
    y: between(-100, 100),
    scale: between(0.5, 1.5),
    rotate: between(-180, 180),
  });
  // Gives an `enum` of strings; it is not the JSON Schema keyword `oneOf`.
  const oneOf = (...values: string[]): JsonSchema => ({ type: 'string', enum: values });
  // `from` and `to` must both be present, though the fields inside them are optional. Duration and
  // easing are picked by name from closed lists, so neither milliseconds nor a custom curve can be
  // passed.
  const motion = required({
    purpose: oneOf('feedback', 'continuity', 'attention'),
    trigger: oneOf('enter', 'hover', 'press', 'focus'),
    frequency: oneOf('frequent', 'occasional'),
    duration: oneOf('immediate', 'feedback', 'control', 'reveal'),
    easing: oneOf('ease-out', 'ease-in-out', 'linear'),
    from: state,
    to: state,
  });
  // Preview and apply take this very schema, so an input that was previewed can be sent again
  // unchanged to be applied. Both require `revision`, which `motion-read` has to supply first.
  const change = required({ ...target, revision: TEXT, motion });
  // `motion-inspect` alone works on the whole screen, without a `targetId`. It requires the keys
  // of `screen` and leaves `sampleMs` optional.
  return [
    {
      name: 'motion-read',
      description:
        'Read a unique HTML element id and current source revision before a motion edit. Returns the current authored motion style. Add a stable unique id to source first if the selected element lacks one.',
      inputSchema: required(target),
    },
    {
      name: 'motion-preview',
      description:
        'Preview motion in this thread’s browser without writing source. Read first and pass its revision. x/y use rem; rotation uses degrees. Preview survives only until reload.',
      inputSchema: change,
    },
    {
      name: 'motion-apply',
      description:
        'Apply motion to one unique source id with revision conflict protection, baseline/completed checkpoints and atomic write. Preserves other markup. Existing project history provides undo. Read first; preview and inspect before applying.',
      inputSchema: change,
    },
    {
      name: 'motion-inspect',
      description:
        'Observe up to 100 Web Animations API effects twice in the current screen, with visible targets, properties, durations, loops and current reduced-motion preference. No FPS or canvas measurement. Sampling ends automatically. Exercise the desired interaction with browser tools first.',
      inputSchema: objectSchema({ ...screen, sampleMs: between(0, 2_000) }, Object.keys(screen)),
    },
  ];
}

/**
 * The current roots of the project are written into the text for `directory`, so the descriptor
 * goes stale when a root changes. `sharedTools` therefore builds it anew for each description.
 */
export function generateMediaTool(roots: WorkRoots): OperationDescriptor {
  // `options` names no properties because its fields depend on the assigned model. Just `kind` and
  // `prompt` are required.
  return {
    name: 'generate',
    description:
      'Generate an image, a video clip or an audio file with the model the user assigned to that craft, and save it into the project as a file. The user names the model in Settings, Design, so never choose one yourself: a craft with no assigned model is refused and you should ask the user to assign one. Write the complete brief in prompt. Pass options only when the model needs a provider-specific field (an aspect ratio, a duration, and so on). The reply carries the project-relative path; reference it from the markup and preview to check it renders.',
    inputSchema: objectSchema(
      {
        kind: choiceSchema(
          ['image', 'video', 'audio'],
          'Which craft answers: an image, a video clip, or audio such as a music bed or a voice line.',
        ),
        prompt: textSchema(
          'The complete brief for the generation model: the subject, the style, the mood, the framing, and every constraint, written as if to someone who has seen none of this work.',
        ),
        prompt_field: textSchema(
          'Only when the model documents its prompt input under another name, such as "text". The prompt is sent under this field instead of "prompt", never under both.',
        ),
        name: textSchema(
          'Optional file name without an extension, such as hero or music-bed. The model name is used when you omit it.',
        ),
        directory: textSchema(
          `Project-relative folder to save into. Defaults to the folder of this thread's session (${roots.video} for a video session, ${roots.design} otherwise), so name the design's or the composition's own folder when the asset belongs to one.`,
        ),
        options: {
          type: 'object',
          description:
            'Provider-specific input fields passed through as written, such as an aspect ratio or a duration. Only the fields the model documents.',
        },
      },
      ['kind', 'prompt'],
    ),
  };
}

/**
 * `minLength` is laid over the result of `textSchema`, so that an empty label does not pass as the
 * name of a step.
 */
export function authoredWorkCheckpointTool(): OperationDescriptor {
  return {
    name: 'checkpoint',
    description:
      'Save a durable, named step for one screen. Call before editing an existing screen and after each major section, title, image, navbar or scene change, before starting the next step. Unchanged content creates no duplicate snapshot. When Git tracks this folder, reports that Git owns history and creates no app snapshot.',
    inputSchema: required({
      directory: textSchema('Project-relative authored-work folder.'),
      entry: textSchema('Screen entry relative to that folder, such as index.html or creator.html.'),
      label: {
        ...textSchema('Short user-facing description of the completed step, such as Hero title updated.', 160),
        minLength: 1,
      },
    }),
  };
}

/** Both capabilities go back and forth alike. */
export function authoredWorkHistoryTools(): OperationDescriptor[] {
  // One schema for both tools, and neither requires it, so leaving it out is a valid way to mean
  // the thread's own folder.
  const directory = textSchema('The folder. Absent: the one this thread works in.');
  // `history` requires nothing. `restore` requires `revision` and takes it as number or string, so
  // that either identifier can be handed back just as `history` gave it.
  return [
    {
      name: 'history',
      description:
        'Read the recorded states of a folder, and the line of one screen with page. The present state is recorded first.',
      inputSchema: objectSchema({ directory, page: textSchema('A screen of the folder, such as index.html.') }),
    },
    {
      name: 'restore',
      description:
        'Put a folder back into a recorded state, or with page one screen alone. The present state is recorded first, so this can be undone the same way.',
      inputSchema: objectSchema(
        {
          directory,
          revision: {
            type: ['number', 'string'],
            description: 'The revision number or the revisionId, as the history operation gave it.',
          },
          page: textSchema('The screen to put back alone.'),
        },
        ['revision'],
      ),
    },
  ];
}

/**
 * `runDesign` compares the operation with these two names literally. `describeVideo` does not
 * offer them, although `kind` lets a design session address the video board as well.
 */
export function workGroupTools(): OperationDescriptor[] {
  const kind = choiceSchema(['design', 'video'], 'Whose board. Absent: the designs.');
  // Six actions share one schema in which just `action` is required. Which field belongs to which
  // action is told in the descriptions alone: `{ action: 'assign', designs: ['a'] }` has no
  // `group` and so means no group.
  return [
    {
      name: 'groups',
      description: 'Read how the user arranged the designs in groups on the board.',
      inputSchema: objectSchema({ kind }),
    },
    {
      name: 'organize-designs',
      description:
        'Change the groups on the board when the user asks for it: create, rename or delete a group, assign designs to one (or to none), reorder the groups, or set the view. No folder moves.',
      inputSchema: objectSchema(
        {
          kind,
          action: choiceSchema(['create', 'rename', 'delete', 'assign', 'reorder', 'view'], 'What to change.'),
          name: textSchema('The new name, for create and rename.', 80),
          group: textSchema('The group by name or id, for rename, delete and assign. Absent in assign: no group.'),
          designs: { type: 'array', items: TEXT, description: 'Folders relative to the project, for assign.' },
          order: { type: 'array', items: TEXT, description: 'The groups in their new order, for reorder.' },
          view: choiceSchema(['cards', 'list'], 'For view.'),
        },
        ['action'],
      ),
    },
  ];
}

/**
 * The experts that can be named are not listed here; `playbook` hands them to the capability docs,
 * where the agent is to find them.
 */
export function delegateTool(): OperationDescriptor {
  return {
    name: 'delegate',
    description:
      'Hand a piece of writing to the model that the user assigned to it. It sees nothing of this conversation, so the prompt carries everything it needs.',
    inputSchema: required({
      assignment: textSchema('The id or the label of the expert.'),
      prompt: textSchema('The complete request.'),
    }),
  };
}
