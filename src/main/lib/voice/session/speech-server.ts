import { createServiceClient, type ServiceRequest } from '#main/auth/api/service-client.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  type SpeechServer,
  speechServerPath,
  type SpeechStatus,
  speechStatusSchema,
} from '#shared/voice/speech-server.ts';

const statusTimeoutMs = 3000;
/** Longer than the service waits for the server, so that its answer says whether the server was saved. */
const trialTimeoutMs = 75_000;

/** Returns the origin of the service that forwards speech to the user's server. */
export function getSpeechOrigin(): string {
  return getServiceEndpoints().getModelCatalogEndpoint().origin;
}

export function getSpeechStatus(): Promise<SpeechStatus> {
  return request({ method: 'GET', timeoutMs: statusTimeoutMs });
}

/** Saves the server, or with null removes it. If it cannot transcribe a test, the result says why. */
export function setSpeechServer(server: SpeechServer | null): Promise<SpeechStatus> {
  return request({ method: 'PUT', json: { server }, timeoutMs: trialTimeoutMs });
}

function request(call: Omit<ServiceRequest, 'path'>): Promise<SpeechStatus> {
  const client = createServiceClient({ baseUrl: getSpeechOrigin });
  return client.call({ ...call, path: speechServerPath }, speechStatusSchema);
}
