import { createHash, createPublicKey, verify } from 'node:crypto';
import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { appMarketPaths, marketContextHeader, type MarketMetadata } from '#shared/apps/market.ts';
import { OPEN_PLATFORM_NKAPP_JWKS_PATH } from '#shared/profile/manifest/nkapp-runtime.ts';
import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { digestOf } from '../extension-market/package-files.ts';
import { startTestBackend } from '../test-backend.ts';

const client = {
  product: 'test',
  clientVersion: '1.0.0',
  channel: 'stable',
  platform: 'linux',
  arch: 'x64',
  locale: 'en-US',
  runtimeVersion: '1.0.0',
  manifestVersions: [3, 4],
  packageTargetVersion: 1,
};

interface MarketAnswer {
  items: { appId: string }[];
  nextCursor: string | null;
  results: MarketMetadata[];
}

function createPackage(manifest: object): Uint8Array {
  const common = { manifestVersion: 4, id: 'com.example.notes', name: 'Notes' };
  const content = { ...common, runtime: { minVersion: '1.0.0' }, ...manifest };
  return zipSync({ 'manifest.json': Buffer.from(JSON.stringify(content)) });
}

async function openMarket(folder = temporaryDirectory()) {
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const post = async (requestPath: string, body: object, context: object = {}) => {
    const answer = await backend.fetch(`${featureOrigins.appUpdates}/${requestPath}`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${accessToken}`,
        [marketContextHeader]: Buffer.from(
          JSON.stringify({ orgIds: [], client: { ...client, ...context } }),
        ).toString('base64url'),
      },
      body: JSON.stringify(body),
    });
    expect(answer.status).toBe(200);
    return (await answer.json()) as MarketAnswer;
  };
  const findRelease = async (request: object, context?: object): Promise<MarketMetadata> => {
    const apps = [{ appId: 'com.example.notes', intent: 'install', ...request }];
    return (await post(appMarketPaths.metadata, { apps }, context)).results[0]!;
  };
  const put = (name: string, manifest: object): void => {
    mkdirSync(path.join(folder, 'apps'), { recursive: true });
    writeFileSync(path.join(folder, 'apps', `${name}.nkapp`), createPackage(manifest));
  };
  return { backend, folder, post, findRelease, put };
}

test('offers the newest release of each application, and an update only to its own packages', async () => {
  const { folder, post, findRelease, put, backend } = await openMarket();
  put('notes-1.9', { version: '1.9.0' });
  const { release: first } = await findRelease({});
  expect(first).toMatchObject({ version: '1.9.0', nkappRawMeta: { name: 'Notes' } });
  const installed = { version: '1.9.0', archiveSha256: first!.archiveSha256 };
  const update = { intent: 'update', installed };
  expect(await findRelease(update)).toMatchObject({ reasonCode: 'NO_RELEASE' });

  put('notes-1.10', { version: '1.10.0', runtime: { minVersion: '1.0.0' } });
  expect(await findRelease(update)).toMatchObject({
    status: 'available',
    release: { version: '1.10.0' },
    baselineEvidence: { recognized: true, ...installed },
  });
  const foreign = { ...installed, archiveSha256: '0'.repeat(64) };
  expect(await findRelease({ intent: 'update', installed: foreign })).toMatchObject({
    status: 'unavailable',
    reasonCode: 'BASELINE_UNVERIFIED',
  });
  expect(await findRelease({}, { runtimeVersion: '0.9.0' })).toMatchObject({
    reasonCode: 'RUNTIME_INCOMPATIBLE',
    compatibilityCode: 'RUNTIME_VERSION_UNSUPPORTED',
  });

  const seen: string[] = [];
  for (let cursor: string | null | undefined; cursor !== null;) {
    const page = await post(appMarketPaths.catalog, { pageSize: 1, ...(cursor && { cursor }) });
    seen.push(...page.items.map(({ appId }) => appId));
    cursor = page.nextCursor;
  }
  expect(seen).toEqual(expect.arrayContaining(['com.example.notes', 'com.nuvikwork.expenses']));
  expect(new Set(seen).size).toBe(seen.length);
  const chinese = { locale: 'zh-CN' };
  const found = await post(appMarketPaths.catalog, { query: '报销', pageSize: 24 }, chinese);
  expect(found.items).toMatchObject([
    { appId: 'com.nuvikwork.expenses', iconUrl: expect.stringMatching(/^data:image\/svg/) },
  ]);

  // A new signature would make another archive, which installed copies don't have.
  await backend.close();
  const restarted = await openMarket(folder);
  expect((await restarted.findRelease(update)).baselineEvidence?.recognized).toBe(true);
});

test('signs archives with a key that devices can check, and with a new one after its revocation', async () => {
  const { backend, folder, findRelease, put } = await openMarket();
  put('notes', { version: '1.0.0' });
  const readKeys = async () => {
    const answer = await backend.fetch(serviceOrigins.account + OPEN_PLATFORM_NKAPP_JWKS_PATH);
    return ((await answer.json()) as { keys: (JsonWebKey & { kid: string; status: string })[] })
      .keys;
  };
  const download = async () => {
    const { release } = await findRelease({});
    const archive = Buffer.from(await (await backend.fetch(release!.packageUrl)).arrayBuffer());
    expect([digestOf(archive), archive.length]).toEqual([
      release!.archiveSha256,
      release!.sizeBytes,
    ]);
    return archive;
  };
  const signerOf = async (archive: Buffer) => {
    const start = archive.lastIndexOf('nkapp-signature-v1:');
    const [, kid, signature = ''] = archive.subarray(start).toString().split(':');
    const bare = Buffer.from(archive.subarray(0, start));
    expect(bare.readUInt16LE(start - 2)).toBe(archive.length - start);
    bare.writeUInt16LE(0, start - 2);
    const { kty, crv, x, y } = (await readKeys()).find((one) => one.kid === kid)!;
    const key = createPublicKey({ key: { kty, crv, x, y }, format: 'jwk' });
    const digest = createHash('sha256').update(bare).digest();
    const isGenuine = verify(
      'sha256',
      digest,
      { key, dsaEncoding: 'ieee-p1363' },
      Buffer.from(signature, 'base64url'),
    );
    expect(isGenuine).toBe(true);
    return kid;
  };
  const first = await signerOf(await download());
  expect(await readKeys()).toMatchObject([{ kid: first, status: 'active' }]);
  expect(JSON.stringify(await readKeys())).not.toContain('"d"');
  // Windows has no such modes.
  const { mode } = statSync(path.join(folder, 'app-signing-keys.json'));
  expect(process.platform === 'win32' ? 0o600 : mode & 0o777).toBe(0o600);

  backend.appMarket.keys.revoke();
  const second = await signerOf(await download());
  expect(await readKeys()).toMatchObject([
    { kid: first, status: 'revoked' },
    { kid: second, status: 'active' },
  ]);
});

test('lists the applications of the open platform, and their packages only there', async () => {
  const { folder, post, findRelease, put } = await openMarket();
  put('notes', { version: '1.0.0' });
  expect(await findRelease({})).toMatchObject({ status: 'available' });
  const offered = [
    { id: 'notes', package: 'com.example.notes' },
    { id: 'gone', package: 'com.example.gone' },
    { id: 'wiki', url: 'https://wiki.example/', name: 'Wiki' },
  ];
  writeFileSync(path.join(folder, 'open-platform.json'), JSON.stringify(offered));
  const { items } = await post(appMarketPaths.catalog, { pageSize: 24 });
  const ids = items.map(({ appId }) => appId);
  expect(ids).toEqual(expect.arrayContaining(['notes', 'wiki', 'com.nuvikwork.expenses']));
  expect(ids).not.toContain('com.example.notes');
  expect(await findRelease({})).toMatchObject({ reasonCode: 'NOT_FOUND' });
  expect(ids).not.toContain('gone');
  expect(await post(appMarketPaths.detail, { appId: 'wiki' })).toMatchObject({
    item: { name: 'Wiki' },
  });
});
