/*
 * Chooses how a thread's answers are drawn and spoken: the first form among the features that
 * takes the thread wins, and plain Markdown serves when none does.
 */
import { createContext } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import type { AnswerForm } from '../feature.ts';
import type { Workspace } from '../state/workspace.ts';
import { Markdown } from './markdown/markdown.tsx';

const PLAIN: AnswerForm = { Words: Markdown, said: String };

/** How the agents of the conversation write. */
export const AnswerWords = createContext(PLAIN);

export const answerForm = ({ features }: Pick<Workspace, 'features'>, thread: Thread): AnswerForm =>
  features.answers.find(({ takes }) => takes(thread)) ?? PLAIN;
