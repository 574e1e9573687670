import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it, onTestFinished } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { ecommerceApiPath } from '#shared/reference-kits/market.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { createAssetDownloader } from '../downloads/download-assets.ts';
import { ReferenceKitDataError } from '../errors.ts';
import { ReferenceKitFolderRepository } from '../repository.ts';
import { addFromMarket, resolveReferenceKitName } from './add-market-kit.ts';
import { createEcommerceApi, type EcommerceResult, isEcommercePath } from './ecommerce-api.ts';
import { createReferenceKitMarket, unwrapMarketResponse } from './market-client.ts';
import { settle } from './settle.ts';

const baseUrl = serviceOrigins.api + ecommerceApiPath;

/** Creates a client whose user has the tokens in turn. It records what is sent. */
function createApi(fetchImpl: typeof fetch, tokens: string[] = ['first', 'second']) {
  const sent: Headers[] = [];
  const api = createEcommerceApi({
    getBaseUrl: () => baseUrl,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl(input, init) {
          sent.push(new Headers(init?.headers));
          return fetchImpl(input, init);
        },
        resolveAuthManager: () => ({
          ensureFreshAccessToken: async () => tokens[0] ?? null,
          recoverAccessTokenFromUnauthorized: async () => tokens[1] ?? null,
        }),
      }),
  });
  const call: typeof api = (...request) => runWithTestIdentity(() => api(...request));
  return { call, sent };
}

it('replaces a rejected token once, and never for a request that may be sent only once', async () => {
  const { call, sent } = createApi(async () => Response.json({ code: 'expired' }, { status: 401 }));
  const headers = { authorization: 'Bearer stolen', 'X-Request-Id': 'mine', 'X-Shop': '7' };
  expect(await call('/shops', { headers })).toMatchObject({ ok: false, status: 401 });
  expect(sent.map((each) => each.get('authorization'))).toEqual(['Bearer first', 'Bearer second']);
  const ids = sent.map((each) => each.get('x-request-id'));
  expect(new Set([...ids, 'mine']).size).toBe(3);
  expect(sent[0]?.get('x-shop')).toBe('7');
  await call('/shops', { singleSend: true });
  expect(sent).toHaveLength(3);

  const signedOut = createApi(async () => Response.json({}), []);
  expect(await signedOut.call('/shops')).toMatchObject({ ok: false, status: 401 });
  expect(signedOut.sent).toEqual([]);
});

it('sends the token of the user only to the services for online shops', async () => {
  const { call, sent } = createApi(async () => Response.json({}));
  const code = 'ECOMMERCE_API_PATH_REJECTED';
  expect(await call('//evil.test/x')).toEqual({ ok: false, status: 400, data: { code } });
  expect(sent).toEqual([]);
  await expect(call('/x', { body: {}, formData: new FormData() })).rejects.toThrow(TypeError);
  const admitted = [
    '/a?b=/../',
    '/a/../b',
    '/../../user',
    '/%2e%2e/x',
    '.evil.test/',
    '@evil.test',
    'a',
  ];
  expect(admitted.filter((each) => isEcommercePath(each, baseUrl))).toEqual([
    '/a?b=/../',
    '/a/../b',
  ]);
});

it.each<[string, Partial<EcommerceResult>, string]>([
  ['a rejected token', { ok: false, status: 401 }, 'unauthenticated'],
  ['an outage', { ok: false, status: 0 }, 'unavailable'],
  ['a web page', { data: '<html>' }, 'invalidResponse'],
  ['a missing kit', { data: { code: 'not_found', msg: 'Gone' } }, 'notFound'],
  ['an answer without data', { data: { code: 'ok', data: null } }, 'invalidResponse'],
])('explains %s', async (_name, result, code) => {
  const answer = { ok: true, status: 200, data: undefined, ...result };
  const outcome = await settle(async () => unwrapMarketResponse(answer), 'saveFailed', 'test');
  expect(outcome).toMatchObject({ ok: false, code });
});

it('reads categories until the last page, and keeps the valid items of a page', async () => {
  const pages = [
    { items: [{ code: 'a', name: 'A' }, { code: 1 }], page: 1, page_size: 2, total: 3 },
    { items: [{ code: 'b', name: 'B' }], page: 2, page_size: 2, total: 3 },
  ];
  const read = (answers: object[]) => {
    const left = [...answers];
    return createReferenceKitMarket(async () => ({
      ok: true,
      status: 200,
      data: { code: 'ok', data: left.shift() },
    })).listCategories();
  };
  expect((await read(pages)).map(({ code }) => code)).toEqual(['a', 'b']);
  await expect(read([pages[0]!, { ...pages[1]!, items: [] }])).rejects.toThrow('invalidResponse');
  const endless = Array.from({ length: 20 }, () => ({ ...pages[0]!, total: 1000 }));
  await expect(read(endless)).rejects.toThrow('invalidResponse');
});

it('names a market kit after its source, and never like another kit', () => {
  const existing = [
    { name: 'Tea', marketId: null },
    { name: 'old-name', marketId: 'm1' },
  ];
  const resolve = (base: string, marketId: string) =>
    resolveReferenceKitName({ base, marketId, existing });
  expect(resolve('new-name', 'm1')).toEqual({ kind: 'sameSource', name: 'old-name' });
  expect(resolve('coffee', 'm2')).toEqual({ kind: 'free', name: 'coffee' });
  for (const name of ['tea', '.hidden'])
    expect(() => resolve(name, 'm2')).toThrow('invalidResponse');
});

it('passes on that data is being moved, and names every other failure', async () => {
  const fail = (error: Error) => settle(() => Promise.reject(error), 'readFailed', 'test');
  const serverMessage = 'Closed today';
  expect(await fail(new ReferenceKitDataError('unavailable', { serverMessage }))).toEqual({
    ok: false,
    code: 'unavailable',
    message: serverMessage,
  });
  expect(await fail(new Error('disk'))).toEqual({ ok: false, code: 'readFailed' });
  const moving = Object.assign(new Error(), { code: 'SELECTIVE_MIGRATION_IN_PROGRESS' });
  await expect(fail(moving)).rejects.toBe(moving);
});

it('adds a kit that the operator offers with all its files, once', async () => {
  const folder = temporaryDirectory();
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const { call, sent } = createApi(backend.fetch, [accessToken]);
  const market = createReferenceKitMarket(call);
  expect(await market.list({ page: 1 })).toMatchObject({ items: [], total: 0, hasMore: false });

  const kit = path.join(folder, 'reference-kits/tea');
  mkdirSync(path.join(kit, 'assets'), { recursive: true });
  const create = { width: 4, height: 4, channels: 3, background: 'green' } as const;
  writeFileSync(path.join(kit, 'assets/Tea pot.png'), await sharp({ create }).png().toBuffer());
  writeFileSync(path.join(kit, 'assets/menu.csv'), 'Tea,2');
  const header = 'name: tea\nname_en: Tea house\next: { categories: [Food] }';
  const text = '![Pot](<assets/Tea pot.png>)\n![Far](https://10.0.0.1/private.png)';
  writeFileSync(path.join(kit, 'REFERENCE_KIT.md'), `---\n${header}\n---\n${text}`);
  expect(await market.listCategories()).toMatchObject([{ code: 'Food' }]);
  expect((await market.list({ page: 1, query: 'coffee' })).items).toEqual([]);

  const repository = new ReferenceKitFolderRepository({
    root: path.join(folder, 'mine'),
    download: createAssetDownloader((url) => backend.fetch(url)),
  });
  const add = () => addFromMarket(() => repository, market, 'tea');
  const { items, adding } = await add();
  expect(items).toMatchObject([{ id: 'tea-house', marketId: 'tea', resourceCount: 2 }]);
  expect(adding).toEqual([]);
  const { markdown, files } = await repository.readDetail('tea-house');
  // Nobody has asked the private address.
  expect(markdown).toMatch(/^!\[Pot\]\(<assets\/\S+\.png>\)\n!\[Far\]\(https:\/\/10\.0\.0\.1/);
  expect(files.map(({ name, textContent }) => [name, textContent])).toEqual([
    ['Tea pot.png', undefined],
    ['menu.csv', 'Tea,2'],
  ]);
  const requests = sent.length;
  expect(await add()).toEqual({ items, adding });
  expect(sent).toHaveLength(requests);
  expect(readdirSync(path.join(repository.root, '.staging'))).toEqual([]);
});
