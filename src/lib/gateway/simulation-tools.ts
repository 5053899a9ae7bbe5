/*
 * Describes the one tool with which an agent asks for a device’s screen to be shown to the user,
 * or taken away again. It is data only: opening and closing the panel is up to whatever serves the
 * route. Instead of the shared open result schema, it spells out the fields of its answer, with a
 * small helper for the parts that consist of texts.
 */
import { APP_NAME } from '../brand.ts';
import { choiceSchema, flagSchema, objectSchema, textSchema } from './tool-definition.ts';
import type { GatewayToolDefinition, JsonSchema } from './tool-definition.ts';

/**
 * withTexts('device', 'label') yields two string properties of those names. None is required and
 * further fields are admitted, so an entry that lacks its detail still fits.
 */
const withTexts = (...names: string[]): JsonSchema => ({
  type: 'object',
  properties: Object.fromEntries(names.map((name) => [name, { type: 'string' }])),
  additionalProperties: true,
});

/**
 * Only platform is required, since a missing device stands for the sole one and a missing close
 * means start. In the result only ok is required, so a call that mirrored nothing can leave out
 * mirrored and answer with available and message.
 */
export const EXT_SIMULATION_TOOLS: readonly GatewayToolDefinition[] = [
  {
    name: 'ext_simulation',
    description: `Show the emulator, simulator or adb device you are working on in ${APP_NAME} so the user can watch it and take over the screen. This only opens the display panel on that one device; it never boots, taps, types, installs or stops anything, so keep driving the device with its own tools (adb, simctl, idb) exactly as those tools document, unaffected by this call. Call it once when you start working on a device, and again with close: true when you are done. Pass the platform and the device id your own tool uses (an adb serial, cabled or wireless, or a simulator udid); omit device when exactly one exists. If the device is not available, the result lists the ones that are.`,
    inputSchema: objectSchema(
      {
        platform: choiceSchema(
          ['android', 'ios'],
          'Which kind of device to mirror. android covers an emulator and any device adb reaches, cabled or wireless; ios covers a booted Simulator.',
        ),
        device: textSchema(
          'The device exactly as its own tool names it: an adb serial such as emulator-5554, a cable serial such as ABCD1234EFG or host:port for a wireless device, or a simulator udid. Omit it when exactly one device of that platform exists and it is the one being worked on.',
        ),
        close: flagSchema(
          'Stop mirroring instead of starting it, when the work on the device is finished. The panel closes the preview; the device is untouched.',
        ),
      },
      ['platform'],
    ),
    outputSchema: {
      type: 'object',
      properties: {
        ok: { type: 'boolean' },
        mirrored: withTexts('platform', 'device', 'label', 'detail'),
        available: {
          type: 'array',
          items: withTexts('device', 'label', 'detail'),
          description:
            'Every device of that platform this machine can mirror right now, with the id to pass next time.',
        },
        message: { type: 'string' },
      },
      required: ['ok'],
      additionalProperties: true,
    },
    route: '/ext-simulation',
    sentWhen: 'When the agent starts, moves, or stops working on an emulator, simulator or adb device',
  },
];
