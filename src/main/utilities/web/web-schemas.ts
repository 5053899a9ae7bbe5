import type { JsonSchema } from '../../../lib/gateway/tool-definition.ts';
import { WEB_FORMATS, WEB_MAX_URLS, type WebKind } from './web-tool-input.ts';

const text = (description: string, bounds = {}): JsonSchema => ({ type: 'string', ...bounds, description });
const code = (description: string): JsonSchema => text(description, { minLength: 2, maxLength: 2 });
const listOf = (properties: Record<string, JsonSchema>, required: string[]): JsonSchema => ({
  type: 'array',
  items: { type: 'object', properties, required },
});
const STRING: JsonSchema = { type: 'string' };

/** One contract for each kind, whichever back end serves it. */
export const WEB_SCHEMAS: Readonly<Record<WebKind, { inputSchema: JsonSchema; outputSchema: JsonSchema }>> = {
  web_search: {
    inputSchema: {
      type: 'object',
      description: 'Search the web. Provide a query; everything else is an optional bias.',
      properties: {
        query: text('The search query.', { minLength: 1, maxLength: 500 }),
        count: {
          type: 'number',
          minimum: 1,
          maximum: 20,
          default: 5,
          description: 'How many results to return (1-20).',
        },
        country: code('Two-letter ISO 3166-1 country code to bias results, e.g. "US".'),
        language: code('Two-letter ISO 639-1 language code to bias results, e.g. "en".'),
        startDate: text('Only results published on or after this date (ISO 8601, e.g. 2025-01-01).'),
        endDate: text('Only results published on or before this date (ISO 8601, e.g. 2025-12-31).'),
      },
      required: ['query'],
      additionalProperties: false,
    },
    outputSchema: {
      type: 'object',
      properties: {
        query: STRING,
        results: listOf({ title: STRING, url: STRING, description: STRING, publishedDate: STRING, content: STRING }, [
          'title',
          'url',
          'description',
        ]),
      },
      required: ['query', 'results'],
    },
  },
  web_fetch: {
    inputSchema: {
      type: 'object',
      description: 'Retrieve the content of one or more web pages.',
      properties: {
        urls: {
          type: 'array',
          items: STRING,
          minItems: 1,
          maxItems: WEB_MAX_URLS,
          description: 'Absolute http(s) page URLs to retrieve.',
        },
        format: text('Content format to return.', { enum: WEB_FORMATS, default: 'markdown' }),
      },
      required: ['urls'],
      additionalProperties: false,
    },
    outputSchema: {
      type: 'object',
      properties: {
        pages: listOf({ url: STRING, title: STRING, content: STRING, statusCode: { type: 'number' } }, [
          'url',
          'content',
        ]),
      },
      required: ['pages'],
    },
  },
};
