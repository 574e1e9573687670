import { QueryClient } from '@tanstack/react-query';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { SpaceRouteRequest } from '#shared/spaces/route-request.ts';
import { MAX_SPACE_ICON_BYTES } from '#shared/spaces/records.ts';
import { createSpaceConnectorAuthorizer } from './connector-authorizer.ts';
import { observeSpaceListLoadTimings, spaceListKey } from './list-load-timings.ts';
import { uploadSpaceSkillPackage } from './skill-package.ts';
import { collaborationSpaceHttpApi } from './space-http-api.ts';

const scope = { userId: 'ann', orgId: 'harbour' };
const { signal } = new AbortController();

describe('access to a connector', () => {
  const connect = (answer: { result?: unknown; saved?: object; isCurrent?: () => boolean }) =>
    createSpaceConnectorAuthorizer({
      scope,
      activation: {
        rpc: {
          collaborationSpace: {
            saveMarketConnectorPersonalKey: { mutate: async () => answer.saved },
          },
        },
      } as never,
      windows: { authorize: async (createSession) => answer.result ?? createSession() },
      isCurrent: answer.isCurrent ?? (() => true),
    });
  const signIn = { automaticRegistration: false, signal };

  it('returns the new connection, unless nobody waits for it any more', async () => {
    expect(await connect({ result: 'c1' }).authorizeOAuth({}, signIn)).toBe('c1');
    await expect(connect({ result: '' }).authorizeOAuth('', signIn)).rejects.toThrow(
      'connector-authorization-result-missing',
    );
    const answers = [true, false];
    const left = connect({ result: 'c1', isCurrent: () => answers.shift()! });
    await expect(left.authorizeOAuth({}, signIn)).rejects.toMatchObject({
      name: 'AbortError',
      message: 'Authorization cancelled',
    });
  });

  it.each([
    ['another market', 'mine', {}, 'invalid-connector-credential-target'],
    [
      'a refused key',
      'org',
      { status: 403, configured: false },
      'connector-credentials-save-failed',
    ],
    [
      'a missing part',
      'org',
      { status: 200, configured: false },
      'connector-credentials-incomplete',
    ],
  ])('reports %s', async (_case, origin, saved, message) => {
    const save = connect({ saved }).savePersonalKey('mail', origin, {}, signal);
    await expect(save).rejects.toThrow(message);
  });
});

describe('a skill package', () => {
  const file = new File(['zip'], 'skill.zip');
  const endpoint = 'https://upload.test/skills';

  it('is sent after its fields, without cookies or redirects', async () => {
    const send = vi.fn<typeof fetch>(async () => new Response());
    await uploadSpaceSkillPackage({ endpoint, fields: { policy: 'p' }, file }, signal, send);
    const [address, request] = send.mock.calls[0]!;
    expect(address).toBe(endpoint);
    expect(request).toMatchObject({ credentials: 'omit', redirect: 'error' });
    expect([...(request!.body as FormData).keys()]).toEqual(['policy', 'file']);
  });

  it.each(['http://upload.test', 'https://ann@upload.test'])('is not sent to %s', async (other) => {
    const send = vi.fn<typeof fetch>();
    const upload = uploadSpaceSkillPackage({ endpoint: other, fields: {}, file }, signal, send);
    await expect(upload).rejects.toThrow('Invalid upload endpoint');
    expect(send).not.toHaveBeenCalled();
  });

  it('fails if the storage refuses it or does not answer', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const ticket = { endpoint, fields: {}, file };
    const refuse = async () => new Response(null, { status: 413 });
    await expect(uploadSpaceSkillPackage(ticket, signal, refuse)).rejects.toThrow('(413)');
    const hang = (_address: unknown, request?: RequestInit) =>
      new Promise<Response>((_resolve, reject) => {
        request?.signal?.addEventListener('abort', () => reject(request.signal!.reason));
      });
    const upload = uploadSpaceSkillPackage(ticket, signal, hang).catch(({ name }) => name);
    await vi.advanceTimersByTimeAsync(300_000);
    expect(await upload).toBe('AbortError');
  });
});

it('sends only pictures that can be icons', async () => {
  const sent: SpaceRouteRequest[] = [];
  const api = collaborationSpaceHttpApi(async (request) => {
    sent.push(request);
    return { ok: true, status: 200, data: { icon_id: 'i1' } };
  });
  const tooLarge = Buffer.alloc(MAX_SPACE_ICON_BYTES + 1).toString('base64');
  for (const base64 of ['', 'a b=', tooLarge]) {
    await expect(api.uploadIcon(scope, base64)).rejects.toMatchObject({
      status: 400,
      code: 'invalid_argument',
    });
  }
  expect(sent).toEqual([]);
  expect(await api.uploadIcon(scope, 'YQ==')).toEqual({ icon_id: 'i1' });
});

it("times the loads of the account's list, and nothing else", async () => {
  const queryClient = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const reports: unknown[] = [];
  let time = 0;
  const stop = observeSpaceListLoadTimings(
    queryClient.getQueryCache(),
    scope,
    () => (report) => void reports.push(report),
    () => (time += 5),
  );
  const load = (queryKey: readonly unknown[], queryFn: () => Promise<unknown>) =>
    queryClient.fetchQuery({ queryKey, queryFn }).catch(() => {});
  const key = spaceListKey(scope);
  await load(key, async () => []);
  await load(key, () => Promise.reject(new Error('Offline')));
  await load(spaceListKey({ ...scope, orgId: 'other' }), async () => []);
  await load([...key, 'more'], async () => []);
  const cancelled = load(key, () => new Promise(() => {}));
  await queryClient.cancelQueries({ queryKey: key });
  await cancelled;
  queryClient.setQueryData(key, []);
  stop();
  await load(key, async () => []);
  expect(reports).toEqual([
    { outcome: 'success', durationMs: 5 },
    { outcome: 'failure', durationMs: 5 },
  ]);
});
