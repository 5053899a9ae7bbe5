/*
 * Builds the turn utility through which the agent of a run declares that its output is a report.
 * The operation table holds the name, description and input schema that the agent sees, and the
 * factory joins it with an `invoke` that checks the input again and passes it to the `declare`
 * callback. Nothing is stored here: the callback given by the caller decides what becomes of a
 * declaration.
 */
import { APP_ASSISTANT_REPORT_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import { requireString, validateBoundedString } from '../../../lib/validation.ts';
import { turnSkill } from '../../utilities/utility-orchestration-service/turn-skill.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';

/**
 * Used in the schema and again in `invoke`, so what the agent is told and what is enforced stay
 * the same.
 */
const TITLE_LIMIT = 200;
/**
 * Counted by `length`, in UTF-16 units, so an emoji outside the basic plane takes two of the
 * 200,000.
 */
export const ASSISTANT_REPORT_BODY_LIMIT = 200_000;

/** What a run says it has produced. */
export interface AssistantReportDeclaration {
  title: string;
  /** Absent when the answer is the report. */
  markdown?: string;
}

/**
 * `as const` makes this a tuple, so the destructuring in `assistantReportUtility` gets a definite
 * first element. A second operation added here would not reach the agent until it is also listed
 * there with an `invoke`.
 */
export const ASSISTANT_REPORT_OPERATIONS = [
  {
    name: 'save_report',
    description:
      'Declare that this turn produced a report. The app files it when the turn settles. A second call replaces the first.',
    inputSchema: objectSchema(
      {
        title: textSchema('What the report is about, in a few words.', TITLE_LIMIT),
        markdown: textSchema(
          'The whole document, only when it is more than the answer you are about to write.',
          ASSISTANT_REPORT_BODY_LIMIT,
        ),
      },
      ['title'],
    ),
  },
] as const;

/** Lets the agent of a run declare a report. */
export function assistantReportUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  declare: (declaration: AssistantReportDeclaration) => Promise<void>,
): TurnUtility {
  const [save_report] = ASSISTANT_REPORT_OPERATIONS;
  return turnSkill(
    { harnessId, projectId, threadId },
    {
      id: APP_ASSISTANT_REPORT_UTILITY_ID,
      name: 'Run report',
      description: 'File this run’s output as a report the user can read again after the thread is gone.',
      instructions: [
        'Use `save_report` with a `title` only when this turn produced a report: a digest, findings, an analysis, or a finished draft that the user will want to read again.',
        'Never use it for a question, a check-in, a status line, an acknowledgement or an ordinary reply.',
        'The app writes the file when the turn settles, so neither describe the file path nor tell the user that a report was saved.',
      ].join(' '),
      isExplained: true,
      operations: [
        {
          ...save_report,
          invoke: async ({ title, markdown }) => {
            // Trimmed before it is measured: 200,000 characters and a trailing newline still pass.
            // A body of nothing but spaces becomes empty and counts as absent.
            const body = markdown === undefined ? '' : requireString(markdown, 'markdown', true).trim();
            if (body.length > ASSISTANT_REPORT_BODY_LIMIT)
              throw new Error(`markdown takes at most ${ASSISTANT_REPORT_BODY_LIMIT} characters`);
            // Awaited, so a `declare` that rejects reaches the caller as an error instead of
            // `declared: true`. An empty body spreads to no key at all, which is how the
            // declaration says that the answer is the report.
            await declare({
              title: validateBoundedString(title, 'title', 0, TITLE_LIMIT),
              ...(body && { markdown: body }),
            });
            return { declared: true };
          },
        },
      ],
    },
  );
}
