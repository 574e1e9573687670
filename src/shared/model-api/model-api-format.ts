import * as z from 'zod';

/** The wire formats of model servers: Messages, Chat Completions and Responses. */
export const modelApiFormatSchema = z.enum(['anthropic', 'openai', 'openai_responses']);
export type ModelApiFormat = z.infer<typeof modelApiFormatSchema>;

export const modelApiFormats: Record<ModelApiFormat, { name: string; path: string }> = {
  anthropic: { name: 'Messages', path: 'messages' },
  openai: { name: 'Chat Completions', path: 'chat/completions' },
  openai_responses: { name: 'Responses', path: 'responses' },
};

const endpointPath = /\/(?:messages|chat\/completions|responses)$/;
const versionSegment = /\/v\d[a-z\d]*(?:\/|$)/;

/**
 * Returns the URL of an endpoint, such as "models", on the server at `address`. Users enter an address with or
 * without its version ("/v1"), or as the full URL of an endpoint. Throws if `address` is not a URL.
 */
export function modelApiUrl(address: string, endpoint: string): string {
  const url = new URL(address);
  const path = url.pathname.replace(/(?<!\/)\/+$/, '');
  const isComplete = endpointPath.test(path) || versionSegment.test(path);
  url.pathname = `${isComplete ? path.replace(endpointPath, '') : `${path}/v1`}/${endpoint}`;
  return url.href;
}
