export type JsonSchema = Readonly<Record<string, unknown>>;

/** One tool that the gateway serves to agents. */
export interface GatewayToolDefinition {
  name: string;
  /** Shown in the tool inspector, and to models unless they have a text of their own. */
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
  /** The path that a call is posted to. */
  route: string;
  /** When the tool is offered, as the tool inspector says it. */
  sentWhen: string;
}

/** The gateway never reshapes a result, so the schemas of results admit everything. */
export const GATEWAY_OPERATION_RESULT_SCHEMA: JsonSchema = { type: 'object', additionalProperties: true };

/** An object with these properties and no others. */
export function objectSchema(properties: Record<string, JsonSchema>, required: readonly string[] = []): JsonSchema {
  return { type: 'object', properties, ...(required.length > 0 && { required }), additionalProperties: false };
}

export function textSchema(description: string, maxLength?: number): JsonSchema {
  return { type: 'string', description, ...(maxLength !== undefined && { maxLength }) };
}

export function choiceSchema(values: readonly string[], description: string): JsonSchema {
  return { type: 'string', enum: values, description };
}

export function flagSchema(description: string): JsonSchema {
  return { type: 'boolean', description };
}

/** An object whose fields the callee defines. */
export function openObjectSchema(description: string): JsonSchema {
  return { type: 'object', additionalProperties: true, description };
}
