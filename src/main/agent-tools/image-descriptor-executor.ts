/*
 * Exposes image description to agents as an operation of the utility gateway. A call's input is
 * resolved into attachments, a pinned model is looked up in the registry, and the injected
 * `describe` does the actual work. Its results go back with the type of each image added. The
 * registry is asked again on every call, so nothing is kept between calls.
 */
import { APP_IMAGE_DESCRIPTOR_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { ThreadModelSelection } from '../../lib/types/thread.ts';
import type { Utility } from '../../lib/types/utility.ts';
import type { DescriptorRequest } from '../chat/chat-engine/media/image-descriptor-runs.ts';
import { isBlankImageDescriptorConfig } from '../utilities/registry/app-utilities.ts';
import type { UtilityRegistryService } from '../utilities/registry/utility-registry-service.ts';
import type {
  UtilityCapability,
  UtilityExecutor,
} from '../utilities/utility-orchestration-service/gateway-executors.ts';
import {
  type DescriptorResult,
  MAX_IMAGES_PER_CALL,
} from '../utilities/utility-orchestration-service/image-descriptor.ts';
import { MAX_IMAGE_SOURCE_LENGTH, resolveImageEntries, withNameOnDisk } from './image-entries.ts';

const TEXT = { type: 'string' };

/**
 * Image count and source length use the constants that `resolveImageEntries` enforces. The 256 for
 * an id is written out in both places, so the two have to change together.
 */
const CAPABILITY: UtilityCapability = {
  operations: ['describe'],
  inputSchema: {
    type: 'object',
    description: 'Describe images in words with a vision model.',
    properties: {
      images: {
        type: 'array',
        minItems: 1,
        maxItems: MAX_IMAGES_PER_CALL,
        items: {
          type: 'object',
          properties: {
            id: { type: 'string', maxLength: 256, description: 'Your name for the image, unique in this call.' },
            type: {
              type: 'string',
              enum: ['path', 'binary'],
              description: '"path" for a local path or a file, data or http(s) URL; "binary" for base64 bytes.',
            },
            source: { type: 'string', maxLength: MAX_IMAGE_SOURCE_LENGTH },
          },
          required: ['id', 'type', 'source'],
        },
      },
    },
    required: ['images'],
  },
  outputSchema: {
    type: 'object',
    properties: {
      results: {
        type: 'array',
        items: {
          type: 'object',
          properties: { id: TEXT, source: TEXT, type: TEXT, description: TEXT, error: TEXT },
          required: ['id', 'source', 'type', 'description'],
        },
      },
    },
    required: ['results'],
  },
};

/** Serves the utilities of the kind `image_descriptor`. */
export function imageDescriptorExecutor(
  registry: Pick<UtilityRegistryService, 'get'>,
  describe: (request: DescriptorRequest) => Promise<DescriptorResult[]>,
): UtilityExecutor {
  return {
    capability: () => CAPABILITY,
    async invoke({ request: { projectId, threadId, projectPath, sessionId, harnessId } }, utility, operation, input) {
      if (operation !== 'describe') throw new Error('The image descriptor has one operation: describe');
      // Entries are checked as a whole before any file name is looked up, so one bad entry rejects
      // the call and no image is described.
      const images = await Promise.all(resolveImageEntries(input, projectPath).map(withNameOnDisk));
      // Read at every call, so that a model pinned anew counts within a running turn.
      const pinnedSelection =
        pinnedModel(await registry.get(utility.id), harnessId) ??
        pinnedModel(await registry.get(APP_IMAGE_DESCRIPTOR_UTILITY_ID), harnessId);
      const results = await describe({ projectId, threadId, projectPath, sessionId, images, pinnedSelection });
      // Types are matched to results by position, which relies on `describe` answering in the
      // order of `images`.
      return { results: results.map((result, index) => ({ ...result, type: images[index]?.type })) };
    },
  };
}

/**
 * Returns undefined for a missing, foreign or blank utility, which moves the lookup on from the
 * called utility to the application-wide one. If both are blank, `describe` receives no pinned
 * model. A configuration that names no harness takes the one of the running turn.
 */
function pinnedModel(utility: Utility | undefined, turnHarnessId: string): ThreadModelSelection | undefined {
  if (utility?.kind !== 'image_descriptor' || isBlankImageDescriptorConfig(utility.config)) return undefined;
  return { ...utility.config, harnessId: utility.config.harnessId || turnHarnessId };
}
