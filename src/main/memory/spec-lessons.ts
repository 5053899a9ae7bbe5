import { DEFAULT_AGENT_ID } from '../../lib/agents.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import { isRecord, validateEntityId } from '../../lib/validation.ts';
import { knownSpecGenerationLessonInstruction } from '../chat/chat-engine/pure/document-repair.ts';
import { memoryDirectory } from './memory-files.ts';
import { sha256 } from './memory-text.ts';

export const MAX_SPEC_LESSONS = 12;

interface SpecLesson {
  code: string;
  instruction: string;
  observations: number;
  lastObservedAt: number;
}

/** What a model got wrong in specifications of a project, so that it is told in advance. */
export interface SpecGenerationMemory {
  schemaVersion: 1;
  harnessId: string;
  providerId: string;
  modelId: string;
  /** Oldest first. */
  lessons: SpecLesson[];
  updatedAt: number;
}

type ModelSettings = Pick<ThreadSettings, 'harnessId' | 'providerId' | 'modelId'>;

/** One document for each model; its ids may hold what no file name can. */
export function specGenerationMemoryPath(projectId: string, settings: ModelSettings): string {
  const { harnessId, providerId, modelId } = modelOf(settings);
  const name = sha256([harnessId, providerId, modelId].join('\0')).slice(0, 16);
  return `${memoryDirectory(validateEntityId(projectId, 'Project ID'))}/spec-lessons/${name}.json`;
}

/** Null when the stored value is none. The instructions are the app's own, whatever the file says. */
export function parseSpecGenerationMemory(stored: unknown, settings: ModelSettings): SpecGenerationMemory | null {
  if (!isRecord(stored) || !Array.isArray(stored['lessons'])) return null;
  const lessons = stored['lessons'].flatMap((lesson: unknown): SpecLesson[] => {
    if (!isRecord(lesson)) return [];
    const { code, observations, lastObservedAt } = lesson;
    const instruction = typeof code === 'string' ? knownSpecGenerationLessonInstruction(code) : undefined;
    if (typeof code !== 'string' || !instruction || !isFiniteNumber(observations) || observations < 1) return [];
    if (!isFiniteNumber(lastObservedAt)) return [];
    return [{ code, instruction, observations: Math.floor(observations), lastObservedAt }];
  });
  const { updatedAt } = stored;
  return {
    schemaVersion: 1,
    ...modelOf(settings),
    lessons: lessons.slice(-MAX_SPEC_LESSONS),
    updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
  };
}

/** A block of the prompt; empty without lessons. */
export function formatSpecGenerationMemory(memory: SpecGenerationMemory | null): string {
  if (!memory?.lessons.length) return '';
  return [
    'Model-specific specification generation lessons from earlier validation failures:',
    ...memory.lessons.map(({ instruction }) => `- ${instruction}`),
    'These lessons concern only the output contract. Do not infer or reuse prior specification content.',
  ].join('\n');
}

function modelOf({ harnessId, providerId = '', modelId = '' }: ModelSettings) {
  return { harnessId: harnessId || DEFAULT_AGENT_ID, providerId, modelId };
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
