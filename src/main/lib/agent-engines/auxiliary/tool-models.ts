import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { normalizeRecord } from '#main/lib/data/chats/file-context.ts';
import {
  type MediaCall,
  type MediaModel,
  MediaReadService,
} from '#main/lib/host-tools/media-read/media-read-service.ts';
import type { MediaRoute } from '#main/lib/host-tools/media-read/model-requests.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { practiceModelId } from '#shared/agent-services.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { modelApiFormats, modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import { readErrorMessage } from '#shared/model-api/server-errors.ts';
import {
  getModelCatalogService,
  getModelGateway,
  getSessionModelRouteService,
} from '../engines.ts';
import { messageFormatStrategies } from '../model-gateway/message-formats.ts';
import { openModelUpstream, type UpstreamTarget } from '../model-proxy/model-upstreams.ts';
import { isOwnKeyModelKey } from '../models/custom-model-source.ts';
import type { UtilityRouteLease, UtilityRouteRequest } from '../models/utility-routes.ts';

const mediaTimeoutMs = 5 * 60_000;
const defaultOmniRoute: MediaRoute = { apiProtocol: 'openai', modelId: 'omni' };

let mediaReadService: MediaReadService | undefined;

export function getMediaReadService(): MediaReadService {
  mediaReadService ??= new MediaReadService({
    getWorkspaceRoots(chatId) {
      const chat = getChatRow(chatId);
      return normalizeRecord(chat && { ...chat, chatId }, getChatWorkspacePath()).allowedRoots;
    },
    resolveImageModel: (call) => resolveMediaModel('media-read-image', call),
    resolveAudioVideoModel: (call) => resolveMediaModel('media-read-av', call),
    getDefaultOmniModel(call) {
      const modelKey = getSessionModelRouteService().getSelectedModelKey(call.subChatId);
      return isOwnKeyModelKey(modelKey) ? undefined : connect(defaultOmniRoute, call);
    },
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    log: createCategoryLogger('MediaRead'),
  });
  return mediaReadService;
}

/** Returns whether the conversation has a real model to which media can be sent. */
export async function hasMediaModel(subChatId: string | undefined): Promise<boolean> {
  try {
    const route = await resolveRoute('media-read-image', subChatId, { fallbackMode: 'none' });
    return route.modelId !== practiceModelId;
  } catch {
    // The catalogue is unavailable, or has no model that sees.
    return false;
  }
}

/** Returns whether a real model would answer the utility request, rather than the practice model. */
export async function hasUtilityModel(purpose: string, subChatId: string): Promise<boolean> {
  const route = await resolveRoute(purpose, subChatId, { fallbackMode: 'model-api' });
  return route.modelId !== practiceModelId;
}

function resolveRoute(
  purpose: string,
  subChatId: string | undefined,
  request: Pick<UtilityRouteRequest, 'fallbackMode' | 'options'>,
): Promise<UtilityRouteLease> {
  const selectedModelKey = getSessionModelRouteService().getSelectedModelKey(subChatId);
  const catalog = getModelCatalogService();
  return catalog.resolveUtilityRoute({ ...request, purpose, level: 'standard', selectedModelKey });
}

async function resolveMediaModel(purpose: string, call: MediaCall): Promise<MediaModel> {
  const options = { scene: 'nkwork', signal: call.signal } as const;
  const lease = await resolveRoute(purpose, call.subChatId, { fallbackMode: 'model-api', options });
  const route = { ...lease, apiProtocol: modelApiFormatSchema.parse(lease.apiProtocol) };
  return connect(route, call, lease.catalogSource === 'local-byok' ? lease.modelKey : undefined);
}

function connect(route: MediaRoute, call: MediaCall, ownKeyModelKey?: string): MediaModel {
  const upstream = openModelUpstream(
    { sessionId: call.subChatId, ownKeyModelKey },
    { gateway: getModelGateway(), catalog: getModelCatalogService() },
  );
  const ask: MediaModel['ask'] = async ({ protocol, body }) => {
    const strategy = messageFormatStrategies[protocol];
    const signal = AbortSignal.any([call.signal, AbortSignal.timeout(mediaTimeoutMs)]);
    const post = ({ url, token, headers }: UpstreamTarget): Promise<Response> => {
      const all = new Headers({
        'content-type': 'application/json',
        ...strategy.headers,
        ...headers,
      });
      if (upstream.isGateway) all.set('x-turn-id', call.turnId);
      else if (token && protocol === 'anthropic') all.set('x-api-key', token);
      else if (token) all.set('authorization', `Bearer ${token}`);
      const init = { method: 'POST', headers: all, body: JSON.stringify(body), signal };
      return getNetworkRuntime().getFetch()(url, { ...init, redirect: 'error' });
    };
    const target = await upstream.resolve(modelApiFormats[protocol].path);
    const response = await sendWithRenewal(target, post, async () => target.renew?.());
    const text = await response.text();
    const answer = parseJson(text);
    if (response.ok && isRecord(answer)) return strategy.parseResponse(answer);
    throw new Error(`The model answered with ${response.status}: ${readErrorMessage(text)}`);
  };
  return { route, ask };
}
