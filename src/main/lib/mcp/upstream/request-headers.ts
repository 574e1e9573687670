import { randomUUID } from 'node:crypto';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { UpstreamRequestContext } from './request-context.ts';

interface UpstreamRequest extends UpstreamRequestContext {
  /** The connector's own headers. They replace forwarded headers of the same name. */
  headers?: HeadersInit;
  requestId?: string;
  /** Headers that are forwarded from the incoming request. */
  multiValueHeaders?: Readonly<Record<string, readonly string[]>>;
  /** Matches the lower-case names of forwarded headers that must not leave this machine. */
  localOnlyPolicy?: RegExp;
}

const localOnlyHeader = /^(?:x-internal-|x-api-key$|mcp-session-id$|host$|content-length$)/;
const printableAscii = /^[ -~]+$/;

/** Builds the headers of one request to a remote server. */
export function buildNkUpstreamRequestHeaders({
  headers = {},
  requestId = randomUUID(),
  multiValueHeaders = {},
  correlationSource,
  taskCorrelationSource,
  localOnlyPolicy = localOnlyHeader,
  modelAttribution,
}: UpstreamRequest = {}): Headers {
  const all = new Headers();
  for (const [name, values] of Object.entries(multiValueHeaders)) {
    if (localOnlyPolicy.test(name.toLowerCase())) continue;
    for (const value of values) all.append(name, value);
  }
  for (const [name, value] of new Headers(headers)) all.set(name, value);
  if (!all.has('user-agent')) all.set('user-agent', `NuvikWork/${getApplicationVersion()}`);
  const attribution = {
    'x-dovri-model': modelAttribution?.model,
    'x-dovri-model-safety-tag': modelAttribution?.safetyTag,
    'x-nuvikwork-product': 'nuvikwork',
    'x-request-id': requestId,
    'x-correlation-id': toCorrelationId(correlationSource),
    'x-task-correlation-id': toCorrelationId(taskCorrelationSource),
  };
  for (const [name, value] of Object.entries(attribution)) {
    // Users name their own models, and a name that is no valid header value must not fail the call.
    if (value && printableAscii.test(value)) all.set(name, value);
  }
  return all;
}

/** A digest lets a server group requests without learning our own ids. */
function toCorrelationId(source: string | undefined): string | undefined {
  return source && sha256Hex(source).slice(0, 32);
}
