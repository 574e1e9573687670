import { randomBytes } from 'node:crypto';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { fixedToken, NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  captureLocalIdentityScope,
  repeatAfterPause,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { listRequestSchema } from '#shared/artifact-space/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ArtifactSpaceService } from './artifact-space-service.ts';
import { ArtifactClient } from './cloud/artifact-client.ts';
import { captureArtifactScope } from './cloud/artifact-scope.ts';
import { artifactDownloadUrl, cacheArtifactFile, type CloudFileDeps } from './cloud/cloud-files.ts';
import { FlickoCreations } from './cloud/creations.ts';
import { ArtifactDownloads } from './cloud/downloads.ts';
import { parseSessionArtifactPage } from './cloud/session-artifacts.ts';
import { DuxoUploadService } from './uploads/duxo-upload-service.ts';
import { ArtifactSpaceUploadService } from './uploads/upload-jobs.ts';
import { fileUploadSource } from './uploads/upload-sources.ts';

const baseUrl = serviceOrigins.account;
const scope = {
  key: 'scope',
  userId: 'user',
  orgId: '',
  appModeId: 'standard',
  baseUrl,
  assertCurrent: () => {},
};
const context = { assertCurrent: () => {}, run: <Result>(work: () => Result) => work() };

async function setUp(known?: TestBackend) {
  const backend = known ?? (await startTestBackend());
  if (!known) onTestFinished(() => backend.close());
  const folder = temporaryDirectory();
  /** A test replaces `intercept` to disturb requests. */
  const network = { intercept: (_url: string, send: () => Promise<Response>) => send() };
  const sessionOf = (identity = 0) => {
    const tokens = fixedToken(backend.signIn(backend.accounts.identities[identity]).accessToken);
    const fetchImpl: typeof fetch = (url, init) =>
      network.intercept((url as URL).href, () => backend.fetch(url, init));
    return (config: NuvikWorkApiConfig) =>
      new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: () => tokens });
  };
  // Like the application's, it waits long, because a chunk takes long on a slow connection.
  const client = new ArtifactClient(scope, { createSession: sessionOf(), timeoutMs: 5 * 60_000 });
  const cloud = { capture: () => scope, client: () => client };
  const service = new ArtifactSpaceService({
    ...cloud,
    local: undefined as never,
    artifactLocalFiles: undefined as never,
  });
  const jobs = new ArtifactSpaceUploadService({
    capture: () => ({ operation: scope, context }),
    watch: () => () => {},
    changed: () => {},
    client: () => client,
  });
  const sourceOf = (name: string, content: string | Buffer) => {
    writeFileSync(path.join(folder, name), content);
    return fileUploadSource(path.join(folder, name), context, () => {});
  };
  const settled = async (id: string) => {
    const find = () => jobs.list().find((job) => job.id === id)!;
    await expect.poll(() => find().status, { timeout: 20_000 }).not.toBe('uploading');
    return find();
  };
  const upload = async (name: string, content: string | Buffer = name) =>
    settled((await jobs.start(() => sourceOf(name, content))).id);
  const names = async () =>
    (await service.listCloud(listRequestSchema.parse({}))).items.map(({ name }) => name);
  return {
    backend,
    folder,
    network,
    sessionOf,
    client,
    cloud,
    service,
    jobs,
    sourceOf,
    settled,
    upload,
    names,
  };
}

describe('uploads', () => {
  it('stores a file of several chunks for its owner only, and numbers a name that is taken', async () => {
    const { backend, upload, service, sessionOf } = await setUp();
    const content = randomBytes(9 * 1024 * 1024);
    const artifact = (await upload('a b#.bin', content)).artifact!;
    expect((await upload('a b#.bin', '')).artifact).toMatchObject({
      name: 'a b# (2).bin',
      size: 0,
    });
    const folder = temporaryDirectory();
    const downloads = new ArtifactDownloads({
      chooseFolder: async () => folder,
      fetch: backend.fetch,
    });
    const source = { ...(await service.presign(artifact, 'download')), name: '../a.bin' };
    await expect(downloads.save(source, folder)).rejects.toMatchObject({ status: 403 });
    await downloads.chooseFolder();
    const first = await downloads.save(source, folder);
    const second = await downloads.save(source, folder);
    expect([path.dirname(first), path.basename(second)]).toEqual([folder, '.._a (2).bin']);
    expect(readFileSync(second).equals(content)).toBe(true);
    await expect(
      new ArtifactClient(scope, { createSession: sessionOf(2) }).detail(artifact),
    ).rejects.toMatchObject({
      trpcDetails: { artifactCode: 'RESOURCE_NOT_FOUND', httpStatus: '404' },
    });
  });

  it.each([
    ['arrived', true],
    ['never arrived', false],
  ])('settles a completion call that %s, without a duplicate', async (_, arrives) => {
    const { network, upload, jobs, settled, names } = await setUp();
    network.intercept = async (url, send) => {
      if (!/\/complete|\/files\//.test(url)) return send();
      if (arrives) await send();
      throw new TypeError('fetch failed');
    };
    const job = await upload('a.txt');
    expect(job).toMatchObject({ status: 'failed', errorReason: 'uncertain' });
    network.intercept = (_url, send) => send();
    expect(jobs.retry(job.id).phase).toBe('confirming');
    expect((await settled(job.id)).status).toBe('completed');
    expect(await names()).toEqual(['a.txt']);
  });

  it.each([
    ['/chunks/0', 'cancelled', []],
    ['/complete', 'completed', ['a.txt']],
  ])('ends a cancel during %s as %s', async (step, status, stored) => {
    const { network, jobs, sourceOf, names } = await setUp();
    const source = await sourceOf('a.txt', 'text');
    const cancelled = new Promise((resolve) => {
      network.intercept = async (url, send) => {
        // Starting the same file again returns the running job.
        if (url.endsWith(step)) resolve(jobs.cancel((await jobs.start(async () => source)).id));
        return send();
      };
    });
    const { id } = await jobs.start(async () => source);
    expect(await cancelled).toMatchObject({ id, status });
    expect(await names()).toEqual(stored);
  });

  it.each([/\/upload$/, /\/chunks\/0$/])(
    'ends a cancel at once, although the store has stopped answering (%s)',
    async (step) => {
      const { network, jobs, sourceOf } = await setUp();
      const reached = new Promise<void>((resolve) => {
        network.intercept = (url, send) => {
          const isCleanUp = /\/upload\/[^/]+$/.test(url);
          if (!step.test(url) && !isCleanUp) return send();
          resolve();
          return new Promise(() => {});
        };
      });
      const { id } = await jobs.start(() => sourceOf('a.txt', 'text'));
      await reached;
      expect(await jobs.cancel(id)).toMatchObject({ status: 'cancelled' });
    },
  );

  it('stores nothing of a file that changes meanwhile, until the user tries again', async () => {
    const { network, jobs, settled, folder, names } = await setUp();
    const file = path.join(folder, 'a.txt');
    writeFileSync(file, 'text');
    network.intercept = (url, send) => {
      if (url.includes('/chunks/')) appendFileSync(file, 'more');
      return send();
    };
    const { id } = await jobs.start(() => fileUploadSource(file, context, () => {}));
    expect(await settled(id)).toMatchObject({ status: 'failed', errorReason: 'changed' });
    expect(await names()).toEqual([]);
    network.intercept = (_url, send) => send();
    jobs.retry(id);
    expect(await settled(id)).toMatchObject({ status: 'completed', artifact: { size: 8 } });
    expect(await names()).toEqual(['a.txt']);
  });

  it('gives up on a listing whose cursor does not advance', async () => {
    const { backend, upload } = await setUp();
    backend.faultInjector.arrange([
      {
        path: '/duxo/v1/artifacts',
        times: 5,
        status: 200,
        body: { items: [], has_more: true, next_cursor: 'same' },
      },
    ]);
    expect((await upload('a.txt')).errorCode).toBe('INVALID_UPLOAD_CURSOR');
  });

  it('replaces a file only at the expected revision, which a running preview notices', async () => {
    const { upload, client, cloud, sourceOf } = await setUp();
    const { resourceId } = (await upload('a.txt')).artifact!;
    const transfers = new DuxoUploadService();
    const replace = async (id: string) => {
      const { prepare } = await sourceOf('b.txt', 'new');
      const view = transfers.start(
        {
          request_id: id,
          operation: 'replace',
          target_file_id: resourceId,
          expected_revision: '1',
        },
        { ...scope, client, prepare },
      );
      return transfers.wait(view, scope);
    };
    const cacheRemoteFile = async () => {
      expect((await replace('first')).result?.content_revision).toBe('2');
      return { filePath: '', fileName: '' };
    };
    await expect(
      cacheArtifactFile({ ...cloud, cacheRemoteFile }, resourceId),
    ).rejects.toMatchObject({ code: 'VERSION_CONFLICT' });
    expect((await replace('second')).error?.code).toBe('VERSION_CONFLICT');
  });
});

describe('a file that is opened while the sign-in has to be renewed', () => {
  const openFile = async (onDownload: (account: TestAccount) => Promise<void> = async () => {}) => {
    AppProfile.bootstrap(profileDefinition);
    const account = await signInTestAccount();
    const { backend, manager } = account;
    const { resourceId } = (await (await setUp(backend)).upload('a.txt')).artifact!;
    const cloud: CloudFileDeps = {
      capture: () => captureArtifactScope(manager),
      client: (current) =>
        new ArtifactClient(current, {
          createSession: (config) =>
            new NuvikWorkApiSession({
              config,
              fetchImpl: backend.fetch,
              resolveAuthManager: () => manager,
            }),
        }),
      async cacheRemoteFile({ fileName }) {
        await onDownload(account);
        return { filePath: `/cache/${fileName}`, fileName };
      },
    };
    const identity = captureLocalIdentityScope();
    const open = () =>
      runWithChatIdentityScope(identity, () =>
        repeatAfterPause(identity, () => cacheArtifactFile(cloud, resourceId)),
      );
    return { account, open };
  };

  it('opens after the user has signed in again', async () => {
    const { account, open } = await openFile();
    const { accounts, faultInjector } = account.backend;
    accounts.expireTokens();
    const refused = { status: 400, body: { error: 'invalid_grant' } };
    faultInjector.arrange([{ path: '/auth/oauth/token', ...refused }]);
    const file = open();
    await expect.poll(() => account.manager.isAuthenticated()).toBe(false);
    await account.signInAs('local');
    expect(await file).toMatchObject({ fileName: 'a.txt' });
  });

  it('opens if the user signs in again during the download, and for nobody else', async () => {
    const { open } = await openFile((account) => account.signInAs('local'));
    expect(await open()).toMatchObject({ fileName: 'a.txt' });
    const other = await openFile((account) => account.signInAs('robin'));
    await expect(other.open()).rejects.toThrow('IDENTITY');
  });
});

describe('the artifact service', () => {
  it('loads the page list again after a failure, and refuses to favourite a banned page', async () => {
    const { service } = await setUp();
    const page = { resourceType: 'page_app', resourceId: 'page' } as const;
    let loads = 0;
    service.setPageSource(async () => {
      if (++loads === 1) throw new Error('Offline');
      return [{ page_id: 'page', name: 'Site', banned: true, created_at: '', updated_at: '' }];
    });
    await expect(service.detail(page)).rejects.toThrow('Offline');
    expect(await Promise.all([service.detail(page), service.detail(page)])).toMatchObject([
      { name: 'Site' },
      { favorite: false },
    ]);
    expect(loads).toBe(2);
    await expect(service.setFavorite(page, true)).rejects.toMatchObject({ status: 403 });
  });

  it('lists a published page among the favourites, and the files alone if pages cannot be loaded', async () => {
    const { service, upload } = await setUp();
    const list = async (tab: string) =>
      (await service.listCloud(listRequestSchema.parse({ tab, includePageApps: true }))).items.map(
        ({ name }) => name,
      );
    await upload('a.txt');
    service.setPageSource(async () => [
      { page_id: 'page', name: 'Site', created_at: '', updated_at: '' },
    ]);
    await service.setFavorite({ resourceType: 'page_app', resourceId: 'page' }, true);
    expect(await list('favorites')).toEqual(['Site']);
    service.setPageSource(() => Promise.reject(new Error('Offline')));
    expect(await list('mine')).toEqual(['a.txt']);
  });

  it('reports partial and unknown removals of creations in the result', async () => {
    const { backend, network, sessionOf } = await setUp();
    const creations = new FlickoCreations({
      capture: () => scope,
      createSession: sessionOf(),
      isEnabled: () => true,
    });
    backend.faultInjector.arrange([
      {
        path: '/partners/flicko/creations/delete',
        status: 200,
        body: { deleted: ['a'], not_found: [] },
      },
    ]);
    expect(await creations.remove({ ids: ['a', 'a', 'b'] })).toMatchObject({
      deleted: ['a'],
      error: { status: 502 },
    });
    expect(backend.faultInjector.received.at(-1)?.body).toEqual({ ids: ['a', 'b'] });
    network.intercept = () => Promise.reject(new TypeError('fetch failed'));
    expect(await creations.remove({ ids: ['a'] })).toMatchObject({
      unknown: true,
      error: { code: 'NETWORK_UNAVAILABLE' },
    });
  });

  it.each([
    'https://a.test/x#y',
    'https://user@a.test/',
    'http://a.test/',
    'http://127.0.0.1/',
    'nonsense',
  ])('refuses to download from %s', (url) => {
    expect(() => artifactDownloadUrl(url, baseUrl)).toThrow('INVALID_RESPONSE');
  });

  it("keeps each link of a session's page once, and refuses a repeated cursor", () => {
    const link = { resource_type: 'tamblo_doc', resource_id: '1', target_url: 'https://a.test' };
    const items = [
      { ...link, name: 'Old' },
      { ...link, resource_type: 'duxo_file', name: 'File' },
      { ...link, name: 'New' },
    ];
    const page = { items, has_more: true, next_cursor: 'b' };
    expect(parseSessionArtifactPage(page, 'a')).toMatchObject({
      items: [{ name: 'New' }],
      nextCursor: 'b',
    });
    expect(() => parseSessionArtifactPage(page, 'b')).toThrow('INVALID_ARTIFACT_CURSOR');
  });
});
