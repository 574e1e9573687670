import { expect, it } from 'vitest';
import * as z from 'zod';
import { installTestIdentity } from '#test/identity.ts';
import { NuvikWorkApiSession } from './api-session.ts';
import {
  codeAndDataEnvelope,
  createServiceClient,
  type ServiceClientOptions,
} from './service-client.ts';

const noteSchema = z.object({ title: z.string() });
const readNote = { method: 'GET', path: 'notes/1' };

/** Creates a client whose service gives `answers` in order. `account` is the session that the tokens belong to. */
function setUp(answers: (() => Response | Promise<Response>)[], options = {}) {
  const account = { sessionGeneration: 1, identityVersion: 1 };
  const sent: { url: string; token: string | null }[] = [];
  const client = createServiceClient({
    baseUrl: 'https://notes.test/v1',
    envelope: codeAndDataEnvelope,
    errorCodes: { default: 'SERVER_ERROR', gone: 'STALE_CONTEXT', 409: 'ACCOUNT_CHANGED' },
    getClientHeaders: () => ({}),
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        resolveAuthManager: () => ({
          ensureFreshAccessToken: async () => 'old',
          recoverAccessTokenFromUnauthorized: async () => 'new',
          getIdentityScopeStatus: () => ({ ...account }),
        }),
        async fetchImpl(url, init) {
          const token = new Headers(init?.headers).get('authorization');
          sent.push({ url: (url as URL).href, token });
          return answers.shift()!();
        },
      }),
    ...options,
  } satisfies ServiceClientOptions);
  return { client, account, sent };
}

const answer = (status: number, body: unknown) => () => Response.json(body, { status });
const note = answer(200, { code: 'ok', data: { title: 'Tea' } });

it('sends a read again with a new token and after a transient failure', async () => {
  const { client, sent } = setUp([answer(401, {}), answer(503, {}), note]);
  expect(await client.call(readNote, noteSchema)).toEqual({ title: 'Tea' });
  const url = 'https://notes.test/v1/notes/1';
  expect(sent).toEqual(['old', 'new', 'new'].map((token) => ({ url, token: `Bearer ${token}` })));
});

it.each([
  [answer(404, { code: 'gone', message: 'No such note' }), 'STALE_CONTEXT', 'refused'],
  [answer(200, { code: 'gone' }), 'STALE_CONTEXT', 'refused'],
  [answer(409, { error: 'Busy' }), 'ACCOUNT_CHANGED', 'refused'],
  [answer(200, { code: 'ok', data: {} }), 'SERVER_ERROR', 'invalid'],
  [() => Promise.reject(new TypeError('fetch failed')), 'SERVER_ERROR', 'unreachable'],
  [() => new Promise<Response>(() => {}), 'SERVER_ERROR', 'unreachable'],
])('turns a failure into an error of the area (%#)', async (failing, code, reason) => {
  const { client } = setUp([failing], { timeoutMs: 50 });
  await expect(client.call(readNote, noteSchema)).rejects.toMatchObject({
    name: 'ServiceError',
    code,
    failure: { reason },
  });
});

it('drops an answer that arrives for another identity, another session or nobody', async () => {
  const late = async (change: (account: { sessionGeneration: number }) => void, request = {}) => {
    const { client, account } = setUp([
      () => {
        change(account);
        return note();
      },
    ]);
    return client.call({ ...readNote, ...request }, noteSchema);
  };
  const signOut = installTestIdentity();
  await expect(late(signOut)).rejects.toMatchObject({ code: 'IDENTITY_SCOPE_STALE' });
  await expect(late((account) => (account.sessionGeneration = 2))).rejects.toMatchObject({
    code: 'IDENTITY_SCOPE_STALE',
  });
  const caller = new AbortController();
  const reason = new Error('The window was closed');
  await expect(late(() => caller.abort(reason), { signal: caller.signal })).rejects.toBe(reason);
  let isWanted = true;
  const assertCurrent = (): void => {
    if (!isWanted) throw reason;
  };
  await expect(late(() => (isWanted = false), { assertCurrent })).rejects.toBe(reason);
});
