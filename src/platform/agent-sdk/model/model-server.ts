import {
  type ModelApiFormat,
  modelApiFormatSchema,
  modelApiFormats,
  modelApiUrl,
} from '#shared/model-api/model-api-format.ts';
import { createTranslate } from '#shared/locale/texts.ts';
import { ownServerTexts } from '#shared/locale/texts/own-servers.ts';
import type { AgentTransport, ModelSettings, OwnKeyModel } from '../options.ts';
import { ModelFailure } from './model-failure.ts';

const translate = createTranslate(ownServerTexts);

/** Describes where the requests for one model go. */
export interface ModelServer {
  format: ModelApiFormat;
  url: string;
  fetch: typeof globalThis.fetch;
  /** The name of the model on that server. */
  model: string;
  /** The user's own key, which is empty if the server needs none. Undefined for the gateway. */
  apiKey?: string;
  /** True for a server on the user's own computer or network, which may read for many minutes. */
  isNearby?: boolean;
  /** The language in which failures of the user's own server are explained. */
  language?: string;
}

export function formatOf({ format, ownKey }: ModelSettings): ModelApiFormat {
  if (format || !ownKey) return format ?? 'anthropic';
  const { style, provider } = ownKey.payload;
  const stated = [style, provider].map((name) => modelApiFormatSchema.safeParse(name).data);
  return stated.find(Boolean) ?? 'openai';
}

/** Returns the user's own server for an own-key model, and the gateway for any other. */
export function resolveServer(model: ModelSettings, gateway?: AgentTransport): ModelServer {
  const format = formatOf(model);
  if (model.ownKey) return resolveOwnServer(model.ownKey, format);
  if (!gateway) throw new ModelFailure('setup-required', `No server is set up for ${model.id}.`);
  const url = `${gateway.baseUrl}/v1/${modelApiFormats[format].path}`;
  return { format, url, fetch: gateway.fetch, model: model.id };
}

function resolveOwnServer(ownKey: OwnKeyModel, format: ModelApiFormat): ModelServer {
  const { payload, fetch, language = 'en' } = ownKey;
  const { url: address = '', model, api_key: apiKey } = payload;
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) {
    throw new ModelFailure('setup-required', translate(language, 'ownServer.address', { model }));
  }
  const url = modelApiUrl(address, modelApiFormats[format].path);
  return { format, url, fetch, model, apiKey, language, isNearby: isNearbyHost(new URL(url)) };
}

/** Providers have a public domain, and the user's own computers an IP address or a local name. */
function isNearbyHost({ hostname }: URL): boolean {
  return /^[^.]+$|^[\d.]+$|\.(?:local|lan|home|internal)$/i.test(hostname);
}

/**
 * Rewrites a failure of the user's own server so that it says which setting to check. A rejected key must not look
 * like an expired sign-in, and a key that the server echoes must not reach the screen or the log.
 */
export function explainOwnServerFailure(failure: ModelFailure, server: ModelServer): ModelFailure {
  const { apiKey } = server;
  if (apiKey === undefined) return failure;
  // Local servers take placeholders such as "none", which also occur in ordinary sentences.
  const words = apiKey.length < 8 ? failure.reason : failure.reason.replaceAll(apiKey, '[API key]');
  const advice = adviceFor(failure.source.http_status, words, server);
  const { retryAfter, cause } = failure;
  const source = { ...failure.source, own_key: true };
  const kind = advice ? 'setup-required' : failure.kind;
  const reason = advice ?? describeLostConnection(failure, server) ?? words;
  return new ModelFailure(kind, reason, { retryAfter, source, cause });
}

/** Node's codes for a server that was never reached. */
const unreachableCodes = new Set([
  'ECONNREFUSED',
  'EHOSTDOWN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
]);
const brokenOffCodes = new Set(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']);

/** Returns undefined for other failures, such as a bad certificate, which only their own words explain. */
function describeLostConnection(
  { kind, source: { code, http_status: status } }: ModelFailure,
  { url, language = 'en' }: ModelServer,
): string | undefined {
  const { host } = new URL(url);
  if (status !== undefined) return undefined;
  if (kind === 'timeout') return translate(language, 'ownServer.silent', { host });
  if (kind !== 'network') return undefined;
  if (unreachableCodes.has(String(code))) {
    return translate(language, 'ownServer.unreachable', { host });
  }
  return brokenOffCodes.has(String(code))
    ? translate(language, 'ownServer.brokenOff', { host })
    : undefined;
}

function adviceFor(status: number | undefined, words: string, server: ModelServer) {
  const { model, language = 'en' } = server;
  const { host, pathname: path } = new URL(server.url);
  if (status === 401 || status === 403) {
    return translate(language, 'ownServer.key', { host, words });
  }
  if (status === 404 || status === 405) {
    const format = modelApiFormats[server.format].name;
    return translate(language, 'ownServer.request', { host, format, model, path, words });
  }
  if (status !== undefined && status >= 300 && status < 400) {
    return translate(language, 'ownServer.redirect', { host, words });
  }
  return undefined;
}
