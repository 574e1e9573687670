import { createServiceClient, type ServiceRequest } from '#main/auth/api/service-client.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type MediaServer,
  mediaServerPath,
  type MediaStatus,
  mediaStatusSchema,
} from '#shared/media-service.ts';

const statusTimeoutMs = 3000;
const statusRetryMs = 60_000;

/** Kept for the whole sign-in, because a changing tool list would invalidate the model's prompt cache. */
let offer: { activationId: string; routes: Promise<string[]>; until: number } | undefined;

const changed = new Emitter();
/** Fires when the user has changed the media server. */
export const onMediaServerChanged = changed.on;

export function getMediaBaseUrl(): string {
  return getServiceEndpoints().getModelCatalogEndpoint().origin;
}

export function getMediaStatus(): Promise<MediaStatus> {
  return request({ method: 'GET', timeoutMs: statusTimeoutMs });
}

/** Saves the server, or with null removes it. If the server does not answer, the result says why. */
export async function setMediaServer(server: MediaServer | null): Promise<MediaStatus> {
  const status = await request({ method: 'PUT', json: { server } });
  if (status.failure) return status;
  offer = undefined;
  changed.emit();
  return status;
}

/** Lists the routes that the service can serve, or none while that is unknown. */
export function listMediaRoutes(): Promise<string[]> {
  const { activationId } = requireChatIdentityScope();
  if (offer?.activationId === activationId && Date.now() < offer.until) return offer.routes;
  const routes = getMediaStatus().then(
    (status) => status.routes,
    (error: unknown) => {
      createCategoryLogger('Media').warn('Failed to read the media routes', {
        error: errorMessage(error),
      });
      if (offer?.routes === routes) offer.until = Date.now() + statusRetryMs;
      return [];
    },
  );
  offer = { activationId, routes, until: Infinity };
  return routes;
}

async function request(call: Omit<ServiceRequest, 'path'>): Promise<MediaStatus> {
  requireChatIdentityScope();
  const client = createServiceClient({ baseUrl: getMediaBaseUrl });
  return client.call({ ...call, path: mediaServerPath }, mediaStatusSchema);
}
