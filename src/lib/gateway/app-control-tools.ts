/*
 * Defines the two tools that steer the app, one to list what can be steered and one to do it, and
 * a test for their names. A model is to take exact channel names and action ids from the catalog
 * before it calls. The gateway's tool list and its grant check both build on these exports.
 */
import { APP_NAME } from '../brand.ts';
import {
  flagSchema,
  GATEWAY_OPERATION_RESULT_SCHEMA,
  objectSchema,
  openObjectSchema,
  textSchema,
} from './tool-definition.ts';
import type { GatewayToolDefinition } from './tool-definition.ts';

const APP_CONTROL_RESULT_SCHEMA = GATEWAY_OPERATION_RESULT_SCHEMA;

/**
 * The entries hold only what differs; the map at the end gives each the same result schema and
 * condition text.
 */
export const APP_CONTROL_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'tdl_app_catalog',
    description: `List the channels and interface actions by which ${APP_NAME} can be steered.`,
    inputSchema: objectSchema({
      domain: textSchema('Only the channels of this domain, the word before their colon.'),
      includeChannels: flagSchema('False leaves the channel lists and their argument hints out.'),
    }),
    route: '/app/catalog',
  },
  {
    name: 'tdl_app_call',
    description: `Call a channel of ${APP_NAME}, run an interface action such as opening a panel, or capture its window.`,
    inputSchema: objectSchema({
      channel: textSchema('An exact channel name from tdl_app_catalog.'),
      args: { type: 'array', items: {}, description: 'The channel’s positional arguments.' },
      action: textSchema('An exact interface action id from tdl_app_catalog.'),
      params: openObjectSchema('The action’s named parameters.'),
      capture: flagSchema('True answers a picture of the live app window instead.'),
      destructiveConfirmed: flagSchema('True only after the user confirmed this destructive operation.'),
    }),
    route: '/app/call',
  },
].map((tool) => ({
  ...tool,
  outputSchema: APP_CONTROL_RESULT_SCHEMA,
  sentWhen: 'At Full Access, or after @tdl-hey was written in the thread',
}));

/**
 * Derived from the list, so a tool added there is also recognised by the grant check.
 */
const APP_CONTROL_TOOL_NAMES = APP_CONTROL_TOOLS.map(({ name }) => name);

export const isAppControlTool = (name: string): boolean => APP_CONTROL_TOOL_NAMES.includes(name);
