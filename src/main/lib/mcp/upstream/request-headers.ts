import { randomUUID } from 'node:crypto';
import { getApplicationVersion } from '#main/lib/config/release.ts';

interface UpstreamRequest {
  headers?: HeadersInit;
  /** Headers that came with a request and go along, such as those of an agent. */
  multiValueHeaders?: Readonly<Record<string, readonly string[]>>;
  /** The model for which a tool is called, and how careful it has to be. */
  modelAttribution?: { model: string; safetyTag?: string };
}

/** Between the agents and us; a server outside has no use for them, or must not have them. */
const localOnlyHeader = /^(?:x-internal-|x-api-key$|mcp-session-id$|host$|content-length$)/;

/** What a server outside gets with a request: nothing of our own traffic, and who asks. */
export function buildNkUpstreamRequestHeaders({
  headers = {},
  multiValueHeaders = {},
  modelAttribution,
}: UpstreamRequest = {}): Headers {
  const all = new Headers();
  for (const [name, values] of Object.entries(multiValueHeaders)) {
    if (localOnlyHeader.test(name.toLowerCase())) continue;
    for (const value of values) all.append(name, value);
  }
  for (const [name, value] of new Headers(headers)) all.set(name, value);
  if (!all.has('user-agent')) all.set('user-agent', `NuvikWork/${getApplicationVersion()}`);
  if (modelAttribution) {
    const { model, safetyTag } = modelAttribution;
    all.set('x-dovri-model', model);
    if (safetyTag) all.set('x-dovri-model-safety-tag', safetyTag);
  }
  all.set('x-nuvikwork-product', 'nuvikwork');
  all.set('x-request-id', randomUUID());
  return all;
}
