/*
 * Registers the gateway's tools with Pi and forwards their calls to the endpoint that the hand-off
 * folder names at that moment. The body that comes back is rebuilt as a Pi tool result, block by
 * block. Which tools the model is told of is worked out from the same endpoint, so the listing and
 * the calls follow one file.
 */
import type { AgentToolResult, ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { withoutSecretValues } from '../../../../lib/gateway/bridge.ts';
import { GATEWAY_TOOLS, gatewayToolForModel, initialGatewayTools } from '../../../../lib/gateway/gateway-tools.ts';
import { GATEWAY_OPERATION_RESULT_SCHEMA } from '../../../../lib/gateway/tool-definition.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { listOf, textOf } from '../../../../lib/wire-readers.ts';
import { callGateway } from '../../gateway-call.ts';
import type { HandOff, Kit } from './hand-off.ts';

type ToolResult = AgentToolResult<undefined>;

/** Registered once; whether a tool is offered, and where its call goes, each turn's endpoint says. */
export function piUtilityGatewayExtension(pi: ExtensionAPI, { files }: Kit): void {
  for (const { name, description, inputSchema, route } of GATEWAY_TOOLS.map(gatewayToolForModel)) {
    pi.registerTool({
      name,
      label: name,
      description,
      parameters: inputSchema,
      // With it a script gets the answer as a value.
      outputSchema: GATEWAY_OPERATION_RESULT_SCHEMA,
      async execute(_callId, input, signal) {
        // Read at the call and not at registration, because the tools stay registered between
        // turns while the endpoint does not.
        const endpoint = files.endpoint();
        if (!endpoint) throw new Error('The utility tool is not active for this turn');
        const values = withoutSecretValues(name, isRecord(input) ? input : {});
        return toolResult(await callGateway(endpoint, route, values, signal));
      },
    });
  }
}

/** The gateway's tools that the model is told of in this turn. */
export function listedGatewayTools(files: HandOff): string[] {
  const endpoint = files.endpoint();
  // Without an endpoint nothing is granted. An endpoint without toolNames grants every tool, while
  // an empty list grants none.
  const granted = GATEWAY_TOOLS.filter(({ name }) => endpoint && (endpoint.toolNames?.includes(name) ?? true));
  return initialGatewayTools(granted).map(({ name }) => name);
}

/**
 * A body that is no record is shown as its JSON text and leaves structuredContent as {}. A record
 * without structuredContent is passed on whole in its place.
 */
function toolResult(body: unknown): ToolResult {
  const answer = isRecord(body) ? body : {};
  const content = listOf(answer, 'content');
  return {
    content: content ? content.map(contentBlock) : [{ type: 'text', text: JSON.stringify(body) }],
    structuredContent: JSON.parse(JSON.stringify(answer['structuredContent'] ?? answer)),
    isError: answer['isError'] === true,
    details: undefined,
  };
}

function contentBlock(entry: unknown): ToolResult['content'][number] {
  const block = isRecord(entry) ? entry : {};
  // An image without data takes the text branch, where a block without text is shown as its JSON,
  // so the model still sees that something came.
  const data = block['type'] === 'image' ? textOf(block, 'data') : undefined;
  return data === undefined
    ? { type: 'text', text: textOf(block, 'text') ?? JSON.stringify(entry) }
    : { type: 'image', data, mimeType: textOf(block, 'mimeType') ?? 'image/png' };
}
