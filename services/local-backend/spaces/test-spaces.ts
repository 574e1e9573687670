import { onTestFinished } from 'vitest';
import type { Space } from '#shared/spaces/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startTestBackend, type TestBackend } from '../test-backend.ts';

export interface Answer<Data> {
  status: number;
  data: Data;
  requestId: string | null;
}

export type SpaceCaller = <Data = Record<string, unknown>>(
  method: string,
  path: string,
  body?: object,
  headers?: Record<string, string>,
) => Promise<Answer<Data>>;

/** Returns a function that sends requests to the API as one of the test identities. */
export function callerOf(backend: TestBackend, identityId: string): SpaceCaller {
  const identity = backend.accounts.identities.find(({ id }) => id === identityId);
  const { accessToken } = backend.signIn(identity);
  return async <Data>(method: string, path: string, body?: object, headers = {}) => {
    const response = await backend.fetch(`${serviceOrigins.api}${path}`, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, ...headers },
      body: body instanceof FormData ? body : body && JSON.stringify(body),
    });
    const requestId = response.headers.get('x-request-id');
    return { status: response.status, data: (await response.json()) as Data, requestId };
  };
}

/** Starts a back end in which Alex owns a space, and Robin belongs to it. */
export async function openTeamSpace(options: { folder?: string } = {}) {
  const backend = await startTestBackend(options);
  onTestFinished(() => backend.close());
  const alex = callerOf(backend, 'local-harbour');
  const robin = callerOf(backend, 'robin-harbour');
  const { data: space } = await alex<Space>('POST', '/space/v2/spaces', {
    name: 'Spring fair',
    member_ids: ['user-robin'],
  });
  return { backend, alex, robin, space, path: `/space/v1/spaces/${space.id}` };
}
