import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import sharp from 'sharp';
import { afterEach, expect, it, test, vi } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { ecommerceApiPath } from '#shared/reference-kits/market.ts';
import { errorCode } from '#shared/errors.ts';
import { MERCHANT_SHOPS_KEY, type RewardProgress } from '#shared/shops/gateway-api.ts';
import { MAX_EVIDENCE_BYTES, SHOP_LIMIT } from '#shared/shops/records.ts';
import { parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount } from '#test/account.ts';
import { endAtEachWait } from '#test/end-at-each-wait.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createEcommerceApi } from '#main/lib/reference-kits/market/ecommerce-api.ts';
import { MerchantError } from './errors.ts';
import { EvidenceCache, readEvidenceFile, sniffEvidenceType } from './evidence.ts';
import { createGatewayClient, type MerchantGateway } from './gateway-client.ts';
import { MerchantRepository, type Shop } from './merchant-repository.ts';
import { merchantOffer } from './offer.ts';
import {
  MERCHANT_AUTHORIZATION_TIMEOUT_MS,
  MERCHANT_VERIFICATION_TIMEOUT_MS,
  type MerchantContext,
  MerchantService,
} from './merchant-service.ts';

const merchants = {
  platforms: [
    {
      id: 'kibuy',
      name: 'Kibuy',
      shops: [
        { id: 'lamps', name: 'Lamps & more', owner: 'user-local' },
        { id: 'chairs', name: 'Chairs', owner: 'user-robin' },
      ],
    },
  ],
  reward: 'A month of membership',
};

const allow = new Lease();
const picture = await drawPicture();

async function drawPicture(): Promise<Buffer> {
  const create = { width: 2, height: 2, channels: 3, background: 'red' } as const;
  return sharp({ create }).png().toBuffer();
}

/** Creates the context of an operation for one identity. */
function createContext(options: Partial<MerchantContext> & { gateway?: Partial<MerchantGateway> }) {
  const { gateway, ...rest } = options;
  const folder = temporaryDirectory();
  const live = vi.fn<MerchantContext['live']>(async () => ({
    gateway: gateway as MerchantGateway,
    evidenceCache: new EvidenceCache(path.join(folder, 'evidence'), 'me'),
    pickEvidence: async () => ({
      name: 'shop.png',
      bytes: await drawPicture(),
      contentType: 'image/png',
    }),
  }));
  const context: MerchantContext = {
    key: 'me',
    repository: new MerchantRepository(path.join(folder, 'shops', 'accounts.v1.json')),
    isPersonal: true,
    lease: allow,
    live,
    ...rest,
  };
  return { context, live, folder };
}

/** Signs in to a back end with this `merchants.json`. */
async function connect(file?: object) {
  const folder = temporaryDirectory();
  if (file) writeFileSync(path.join(folder, 'merchants.json'), JSON.stringify(file));
  const account = await signInTestAccount('local', { folder });
  const { backend, manager } = account;
  const api = createEcommerceApi({
    getBaseUrl: () => serviceOrigins.api + ecommerceApiPath,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => manager,
      }),
  });
  const gateway = createGatewayClient(
    (...request) => runWithTestIdentity(() => api(...request)),
    allow,
  );
  return { ...account, ...createContext({ gateway }), gateway, state: folder };
}

const stateWith = (...shops: Partial<Shop>[]) => ({
  shops: shops.map((shop, index) => ({
    id: `${index}`,
    cloudId: `cloud-${index}`,
    platform: 'other',
    platformName: 'Market',
    name: 'Shop',
    verification: 'unverified',
    createdAt: '',
    ...shop,
  })),
});

afterEach(() => void vi.useRealTimers());

it('has a platform confirm a shop, once for each shop of the user', async () => {
  const { backend, context } = await connect(merchants);
  const service = new MerchantService();
  const confirm = async (attemptId: string, choice: string) => {
    await service.authorize({ attemptId, platform: 'kibuy' }, context);
    const check = () => service.execute({ type: 'checkAuthorization', attemptId }, context);
    expect((await check()).kibuyAttempt).toEqual({ status: 'pending' });
    const url = service.authorization?.url ?? '';
    const page = await (await backend.fetch(url)).text();
    expect(page).toContain('Lamps &#38; more');
    expect(page).not.toContain('Chairs');
    await backend.fetch(url, { method: 'POST', body: new URLSearchParams({ shop: choice }) });
    const state = await check();
    expect(service.authorization).toBeNull();
    return state;
  };
  const first = await confirm('first', 'lamps');
  expect(first.shops).toMatchObject([
    { name: 'Lamps & more', platform: 'kibuy', platformName: '', verification: 'passed' },
  ]);
  expect(first).toMatchObject({
    resumeShopId: first.shops[0]?.id,
    kibuyAttempt: { status: 'passed' },
  });
  expect((await confirm('again', 'lamps')).shops).toEqual(first.shops);
  // The shop of another user cannot be chosen.
  const refused = await confirm('foreign', 'chairs');
  expect(refused.shops).toEqual(first.shops);
  expect(refused.kibuyAttempt).toEqual({ status: 'failed' });
});

it('has an entered shop reviewed, and tells once that the reward is there', async () => {
  const { context, gateway, state: folder } = await connect(merchants);
  const service = new MerchantService();
  const evidence = await service.pickEvidence(context);
  expect(evidence).toMatchObject({ name: 'shop.png', preview: expect.stringMatching(/^data:/) });
  const entered = { platformName: 'Market', name: 'Corner', evidenceId: evidence?.id ?? '' };
  const { shops } = await service.execute({ type: 'saveShop', ...entered }, context);
  expect(shops).toMatchObject([{ name: 'Corner', verification: 'reviewing' }]);
  const shopId = shops[0]?.id ?? '';
  const change = service.execute({ type: 'saveShop', shopId, ...entered }, context);
  await expect(change).rejects.toMatchObject({ code: 'busy' });
  // The answer to the first request may have been lost.
  await gateway.submitShop(entered);
  expect(await gateway.listShops()).toHaveLength(1);

  const file = path.join(folder, 'merchant-shops.json');
  const decide = (from: string, to: string) =>
    writeFileSync(file, readFileSync(file, 'utf8').replace(`"${from}"`, `"${to}"`));
  const claim = { type: 'claimReward', shopId, entry: 'shops', utmSource: 'mail' } as const;
  await expect(service.execute(claim, context)).rejects.toMatchObject({ code: 'invalid' });
  decide('reviewing', 'passed');
  const passed = await service.execute({ type: 'refresh' }, context);
  expect(passed).toMatchObject({ resumeShopId: shopId, shops: [{ id: shopId }] });
  await service.execute(claim, context);
  expect(service.reward).toMatchObject({ status: 'processing', shopId, entry: 'shops' });
  expect(service.takeNotice()).toBeNull();
  decide('processing', 'succeeded');
  await service.execute({ type: 'refresh' }, context);
  expect(service.takeNotice()).toMatchObject({ kind: 'received_now', shopId, utmSource: 'mail' });
  await service.execute({ type: 'refresh' }, context);
  expect(service.takeNotice()).toBeNull();
});

it('lets nobody exchange the picture of a shop during its review, or register more shops than allowed', async () => {
  const { context, gateway, state: folder } = await connect(merchants);
  const pick = async () => (await new MerchantService().pickEvidence(context))?.id ?? '';
  const entered = { platformName: 'Market', name: 'Corner', evidenceId: await pick() };
  const { cloudId } = await gateway.submitShop(entered);
  const exchange = gateway.submitShop({ ...entered, cloudId, evidenceId: await pick() });
  await expect(exchange).rejects.toMatchObject({ code: 'busy' });

  // They may have been registered on another device.
  const file = path.join(folder, 'merchant-shops.json');
  const shops = stateWith(...Array.from({ length: SHOP_LIMIT }, () => ({}))).shops;
  writeFileSync(file, JSON.stringify({ local: { shops, evidence: [] } }));
  const { signal } = new AbortController();
  const prepared = gateway.prepareKibuyVerification('kibuy', signal);
  await expect(prepared).rejects.toMatchObject({ code: 'limit' });
});

it('keeps the result of a change when an older answer of the service arrives later', async () => {
  const [shop] = stateWith({ verification: 'rejected' }).shops;
  const current = { shop: shop!, order: null as RewardProgress | null };
  let release = (): void => {};
  const slow = new Promise<void>((resolve) => (release = resolve));
  const listShops = vi.fn<MerchantGateway['listShops']>(async () => {
    const answer = [current.shop];
    if (listShops.mock.calls.length === 1) await slow;
    return answer;
  });
  const { context } = createContext({
    gateway: {
      listShops,
      progress: async () => current.order,
      submitShop: async () => (current.shop = { ...shop!, verification: 'reviewing' }),
    },
  });
  await context.repository.write('me', () => stateWith(shop!), allow);
  const service = new MerchantService();
  const refreshed = service.execute({ type: 'refresh' }, context);
  await vi.waitFor(() => expect(listShops).toHaveBeenCalled());
  const change = { shopId: '0', platformName: 'Market', name: 'Shop', evidenceId: 'new' };
  await service.execute({ type: 'saveShop', ...change }, context);
  release();
  expect((await refreshed).shops).toMatchObject([{ verification: 'reviewing' }]);
  // The user has deleted it elsewhere.
  listShops.mockResolvedValue([]);
  expect((await service.execute({ type: 'refresh' }, context)).shops).toEqual([]);
});

it('ends an attempt that the service no longer knows', async () => {
  const { context } = createContext({
    gateway: {
      prepareKibuyVerification: async () => ({ id: 'page', url: 'https://kibuy.test/' }),
      readVerification: () => Promise.reject(new MerchantError('invalid')),
    },
  });
  const service = new MerchantService();
  await service.authorize({ attemptId: 'a', platform: 'kibuy' }, context);
  const state = await service.execute({ type: 'checkAuthorization', attemptId: 'a' }, context);
  expect(state.kibuyAttempt).toEqual({ status: 'failed' });
  expect(service.authorization).toBeNull();
});

it('has no routes and no entry in the configuration without a file of its own', async () => {
  const { backend, gateway } = await connect();
  await expect(gateway.listShops()).rejects.toMatchObject({ code: 'invalid' });
  const read = ({ accounts, configuration }: typeof backend) =>
    configuration.read('operation', accounts.identities[0]);
  expect(read(backend)).not.toHaveProperty([MERCHANT_SHOPS_KEY]);
  const values = read((await connect(merchants)).backend);
  // The shops and their owners stay with the service.
  expect(values[MERCHANT_SHOPS_KEY]).toEqual({
    platforms: [{ id: 'kibuy', name: 'Kibuy' }],
    reward: merchants.reward,
  });
});

it('runs one attempt at a time, and ends it after a while', async () => {
  vi.useFakeTimers();
  const signals: AbortSignal[] = [];
  let prepare = (): void => {};
  const gateway: Partial<MerchantGateway> = {
    prepareKibuyVerification(_platform, signal) {
      signals.push(signal);
      return new Promise((resolve, reject) => {
        prepare = () => resolve({ id: 'page', url: 'https://kibuy.test/' });
        signal.addEventListener('abort', () => reject(new MerchantError('unavailable')));
      });
    },
  };
  const { context } = createContext({ gateway });
  const service = new MerchantService();
  const begin = (attemptId: string) => service.authorize({ attemptId, platform: 'kibuy' }, context);
  const count = (expected: number) => vi.waitFor(() => expect(signals).toHaveLength(expected));
  const first = begin('first').catch(errorCode);
  await count(1);
  await expect(begin('first')).rejects.toMatchObject({ code: 'busy' });
  expect(signals[0]?.aborted).toBe(false);
  const second = begin('second').catch(errorCode);
  expect(await first).toBe('unavailable');
  await count(2);
  await vi.advanceTimersByTimeAsync(MERCHANT_AUTHORIZATION_TIMEOUT_MS);
  expect(await second).toBe('unavailable');
  expect(service.authorization).toBeNull();

  const third = begin('third');
  await count(3);
  prepare();
  await third;
  await vi.advanceTimersByTimeAsync(MERCHANT_VERIFICATION_TIMEOUT_MS - 1);
  expect(service.authorization).toMatchObject({ url: 'https://kibuy.test/' });
  await vi.advanceTimersByTimeAsync(1);
  expect(service.authorization).toBeNull();
  const timeout = { kibuyAttempt: { status: 'failed', failureCode: 'timeout' } };
  await vi.waitFor(async () => expect(await service.read(context)).toMatchObject(timeout));
});

it('refuses further shops before it asks the service', async () => {
  const { context, live } = createContext({});
  const full = stateWith(...Array.from({ length: SHOP_LIMIT }, () => ({})));
  await context.repository.write('me', () => full, allow);
  const attempt = new MerchantService().authorize({ attemptId: 'a', platform: 'kibuy' }, context);
  await expect(attempt).rejects.toMatchObject({ code: 'limit' });
  expect(live).not.toHaveBeenCalled();
});

test.each<[string, Partial<Shop>, Partial<MerchantContext>, string | null, string | undefined]>([
  ['a rejected shop', { verification: 'rejected' }, {}, null, undefined],
  ['a shop in review', { verification: 'reviewing' }, {}, null, 'busy'],
  ['a verified shop', { verification: 'passed' }, {}, null, 'busy'],
  ['a shop that its platform confirms', { platform: 'kibuy' }, {}, null, 'invalid'],
  ['a shop of an organisation', {}, { isPersonal: false }, null, 'invalid'],
  ['a shop after the reward', {}, {}, 'succeeded', 'invalid'],
])('decides whether %s may be changed', async (_name, change, options, status, code) => {
  const progress = async () => (status ? { orderId: 'one', status } : null);
  const { context } = createContext({ ...options, gateway: { progress } });
  const [shop] = stateWith(change).shops;
  const outcome = new MerchantService().ensureEditable(shop!, context);
  expect(await outcome.then(() => undefined, errorCode)).toBe(code);
});

it('forgets a reward that belongs to another order', async () => {
  const claimReward = async () => ({ orderId: 'mine', status: 'processing' });
  const { context } = createContext({ gateway: { claimReward } });
  await context.repository.write('me', () => stateWith({ verification: 'passed' }), allow);
  const service = new MerchantService();
  const claim = { type: 'claimReward', shopId: '0', entry: 'shops', utmSource: '' } as const;
  await service.execute(claim, context);
  service.applyProgress({ orderId: 'other', status: 'succeeded' });
  service.applyProgress({ orderId: 'mine', status: 'succeeded' });
  expect(service.takeNotice()).toBeNull();
});

it('keeps the shops of each identity apart in one file, and loses no change', async () => {
  const file = path.join(temporaryDirectory(), 'accounts.v1.json');
  const foreign = { written: 'by a newer version' };
  writeFileSync(file, JSON.stringify({ version: 1, accounts: { foreign } }));
  const repository = new MerchantRepository(file);
  const add = (key: string, name: string) =>
    repository.write(
      key,
      ({ shops }) => ({ shops: [...stateWith({ name }).shops, ...shops] }),
      allow,
    );
  const ending = new AbortController();
  ending.abort(new MerchantError('unavailable'));
  const switched = new Lease(ending);
  const late = repository.write('ann', () => ({ shops: [] }), switched).catch(errorCode);
  await Promise.all([add('ann', 'A'), add('bob', 'B'), add('ann', 'C')]);
  expect(await late).toBe('unavailable');
  const namesOf = async (key: string) =>
    (await repository.read(key, allow)).shops.map(({ name }) => name);
  expect([await namesOf('ann'), await namesOf('bob'), await namesOf('new')]).toEqual([
    ['C', 'A'],
    ['B'],
    [],
  ]);
  await expect(repository.read('foreign', allow)).rejects.toMatchObject({ code: 'read_failed' });
  expect(parseJson(readFileSync(file, 'utf8'))).toMatchObject({ accounts: { foreign } });

  writeFileSync(file, '{"version": 1, "acc');
  await expect(add('ann', 'D')).rejects.toMatchObject({ code: 'read_failed' });
  expect(readFileSync(file, 'utf8')).toBe('{"version": 1, "acc');
});

it('sends and stores nothing for a user who leaves during any wait', async () => {
  const { leaks, cutOff } = await endAtEachWait(async ({ term, note, watch }) => {
    const { context, live, folder } = createContext({ lease: new Lease(term) });
    const [shop] = stateWith({ verification: 'reviewing' }).shops;
    const gateway = createGatewayClient(async (path, { beforeSend } = {}) => {
      await nextTurn();
      beforeSend?.();
      note(path);
      await nextTurn();
      return { ok: true, status: 200, data: path.endsWith('evidence') ? { id: 'new' } : shop };
    }, context.lease);
    live.mockImplementation(async () => ({
      gateway,
      evidenceCache: new EvidenceCache(path.join(folder, 'evidence'), 'me'),
      pickEvidence: async () => ({ name: '', bytes: picture, contentType: 'image/png' }),
    }));
    watch('a file', () =>
      readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
        /\.jpg$|accounts\.v1\.json$/.test(name),
      ),
    );
    const service = new MerchantService();
    const evidenceId = (await service.pickEvidence(context))?.id ?? '';
    const change = { platformName: 'Market', name: 'Shop', evidenceId };
    await service.execute({ type: 'saveShop', ...change }, context);
  });
  expect(leaks).toEqual([]);
  expect(cutOff).toBeGreaterThan(10);
});

test.each([
  ['\0\0\0\u0020ftypavif', 'image/avif'],
  ['\u0089PNG\r\n\u001A\n', 'image/png'],
  ['\u00FF\u00D8\u00FF', 'image/jpeg'],
  ['GIF89a', 'image/gif'],
  ['RIFF\0\0\0\0WEBP', 'image/webp'],
])('recognises pictures by their content: %j', (content, type) => {
  expect(sniffEvidenceType(Buffer.from(content, 'latin1'))).toBe(type);
});

test.each(['\0\0\0\u0020ftypmp42', '<svg onload="">', ''])('refuses %j as evidence', (content) => {
  expect(() => sniffEvidenceType(Buffer.from(content, 'latin1'))).toThrow('evidence_file_type');
});

it('reads a picked picture up to the limit, and keeps its small version for its owner', async () => {
  const folder = temporaryDirectory();
  const picture = (name: string, size: number): string => {
    const content = Buffer.alloc(size);
    content.write('GIF89a');
    writeFileSync(path.join(folder, name), content);
    return path.join(folder, name);
  };
  const largest = picture('largest.png', MAX_EVIDENCE_BYTES);
  symlinkSync(largest, path.join(folder, 'link.png'));
  const read = await readEvidenceFile(path.join(folder, 'link.png'));
  expect(read).toMatchObject({ name: 'link.png', contentType: 'image/gif' });
  expect(read.bytes).toHaveLength(MAX_EVIDENCE_BYTES);
  const refused = [
    [picture('large.gif', MAX_EVIDENCE_BYTES + 1), 'evidence_file_size'],
    [picture('empty.gif', 0), 'evidence_file_size'],
    [folder, 'upload_failed'],
  ] as const;
  for (const [file, code] of refused) {
    await expect(readEvidenceFile(file)).rejects.toMatchObject({ code });
  }

  const [mine, theirs] = ['me', 'them'].map((owner) => new EvidenceCache(folder, owner));
  const preview = await mine!.add('../one', await drawPicture(), allow);
  expect(preview).toMatch(/^data:image\/jpeg/);
  expect([await mine!.read('../one'), await theirs!.read('../one')]).toEqual([preview, null]);
  await mine!.keepOnly([], allow);
  expect(await mine!.read('../one')).toBeNull();
});

it('drops an attempt when the user signs out, and knows nothing of a reward before it has asked', async () => {
  const gateway: Partial<MerchantGateway> = {
    prepareKibuyVerification: async () => ({ id: 'page', url: 'https://kibuy.test/' }),
  };
  const { live } = createContext({ gateway });
  vi.doMock('./live-runtime.ts', async () => {
    const runtime = await live();
    return { createMerchantLiveRuntime: () => runtime };
  });
  vi.spyOn(merchantOffer, 'get').mockReturnValue({ platforms: [] });
  vi.spyOn(AppProfile, 'appModeId', 'get').mockReturnValue('ecommerce');
  const { readShops, update } = await import('./merchants.ts');
  const caller = { scope: testIdentityScope(), personal: true, lease: allow };
  expect(await readShops(caller)).toHaveProperty('reward', undefined);
  await update({ type: 'authorize', attemptId: 'a', platform: 'kibuy' }, caller);
  expect((await readShops(caller)).authorization).toMatchObject({ attemptId: 'a' });
  const again = { ...caller, scope: { ...caller.scope, activationId: 'next' } };
  expect((await readShops(again)).authorization).toBeNull();
});
