import { randomUUID } from 'node:crypto';
import { type PersonaConfig, personaConfigSchema } from '#shared/memory/cloud-records.ts';
import { withCloudMemoryDeadline } from '../deadline.ts';
import { CloudMemoryError } from '../errors.ts';
import { quote, type SendCloudRequest } from './request.ts';

const readTimeoutMs = 3000;

const configRequest = {
  method: 'POST',
  path: '/v1/memories/config',
  headers: { 'X-Memory-App-Id': 'nuvikwork' },
  json: { client: 'desktop', include: ['settings'] },
};

/** Reads what the account may do and its persona. */
export async function readConfig(send: SendCloudRequest, caller?: AbortSignal): Promise<unknown> {
  const { data } = await withCloudMemoryDeadline(caller, readTimeoutMs, (signal) =>
    send({ ...configRequest, signal }),
  );
  return data;
}

/** Returns undefined if the service does not keep a persona. */
export async function readPersonaConfig(
  send: SendCloudRequest,
  signal?: AbortSignal,
): Promise<PersonaConfig | undefined> {
  try {
    return personaConfigSchema.parse(await readConfig(send, signal));
  } catch (error) {
    const isUnsupported =
      error instanceof CloudMemoryError &&
      (error.status === 404 ||
        error.status === 405 ||
        (error.status === 400 && error.code === 'INVALID_ARGUMENT'));
    if (isUnsupported) return undefined;
    throw error;
  }
}

/** Stores the persona. Fails with `VERSION_CONFLICT` if it has changed since the given version. */
export async function savePersonaConfig(
  send: SendCloudRequest,
  configVersion: string,
  content: string,
  signal?: AbortSignal,
  beforeSend?: () => void,
): Promise<PersonaConfig> {
  const { data } = await send({
    ...configRequest,
    headers: {
      ...configRequest.headers,
      'If-Match': quote(configVersion),
      'Idempotency-Key': `persona_${randomUUID()}`,
    },
    json: { ...configRequest.json, settings: { persona: { content } } },
    signal,
    beforeSend,
  });
  return personaConfigSchema.parse(data);
}
