import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { DownloadManager } from '#main/lib/host-tools/runtimes/downloads/download-manager.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { effectiveWorkbenchesPath } from '#shared/workbenches/market.ts';
import type { WorkbenchInstallProgress } from '#shared/workbenches/records.ts';
import { signInTestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { VadavorInstallLock } from '../install/install-lock.ts';
import { VadavorInstallProgressHub } from '../install/install-progress.ts';
import { queryVadavorInstallStatus } from '../install/install-status.ts';
import { VadavorLocalInstallService } from '../install/local-install-service.ts';
import { VadavorRemoteInstallService } from '../install/remote-install-service.ts';
import { workbenchRegistry as registry } from '../registry.ts';
import { samplePackage, useWorkbenchHome, writePackage } from '../test/workbench-packages.ts';
import { type FreshWorkbench, normalizeRemotePage } from './market-items.ts';
import {
  createPageRequest,
  type RequestPage,
  WorkbenchMarketplaceService,
} from './marketplace-service.ts';
import { WorkbenchUpdateService } from './update-service.ts';

const log = silentLogger;
const sampleId = 'com.nuvikwork.meeting-times';

useWorkbenchHome();

async function openMarket() {
  const { backend, manager, api } = await signInTestAccount();
  openTestDatabase();
  // The fetch of the back end is the global one with a dispatcher.
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', (url: string, init: RequestInit) =>
    'dispatcher' in init ? fetch(url, init) : backend.fetch(url, init),
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const market = new WorkbenchMarketplaceService({
    requestPage: createPageRequest({ createSession: () => api }),
    log,
  });
  const { scope } = manager.getLocalIdentityStatus();
  const deps = {
    registry,
    getRuntime: () => undefined,
    lock: new VadavorInstallLock(log),
    hub: new VadavorInstallProgressHub(log),
    track() {},
    log,
  };
  const local = new VadavorLocalInstallService(deps);
  let change = (offer: FreshWorkbench): FreshWorkbench => offer;
  let passedMs = 0;
  const remote = new VadavorRemoteInstallService({
    ...deps,
    local,
    downloads: new DownloadManager({ log }),
    now: () => passedMs,
    async findRelease(id) {
      const { workbenches } = await market.fetchAllAvailableWorkbenches();
      return change(workbenches.find((offer) => offer.id === id)!);
    },
  });
  return {
    backend,
    manager,
    market,
    remote,
    local,
    hub: deps.hub,
    alter: (next: typeof change) => void (change = next),
    wait: (ms: number) => void (passedMs += ms),
    run: <Result>(work: () => Promise<Result>) => runWithChatIdentityScope(scope!, work),
  };
}

test('the shipped workbench is installed from the market, and a newer version is found later', async () => {
  const { backend, manager, market, local, remote, run } = await openMarket();
  await run(async () => {
    const [offer] = (await market.refresh()).workbenches;
    expect(offer).toMatchObject({ id: sampleId, installable: true, isOfficial: true });
    const request = { taskId: 'one', vadavorId: sampleId, version: offer!.version };
    await remote.installVadavorFromUrl(request);
    expect(registry.get(sampleId)).toMatchObject({ mcpServerName: 'meeting-times', enabled: true });

    const updates = new WorkbenchUpdateService({
      accounts: manager,
      registry,
      readCached: () => market.readCacheOnly(),
      queryStatus: (requests) => queryVadavorInstallStatus(requests, registry),
    });
    await updates.restore(updates.epoch);
    expect(updates.candidates).toEqual([]);
    const folder = path.join(path.dirname(backend.addressMapFile), 'workbenches');
    mkdirSync(folder, { recursive: true });
    const newer = samplePackage({ id: sampleId, version: '1.10.0' });
    writePackage(path.join(folder, 'meeting-times'), newer);
    await market.refresh();
    await updates.restore(updates.epoch);
    const available = { installedVersion: offer!.version, availableVersion: '1.10.0' };
    expect(updates.candidates).toEqual([{ id: sampleId, ...available, updatable: true }]);
    await expect(remote.installVadavorFromUrl(request)).rejects.toThrow(
      'VADAVOR_PREVIEW_VERSION_CHANGED',
    );

    backend.faultInjector.arrange([{ path: effectiveWorkbenchesPath, status: 429, times: 9 }]);
    const cached = await market.refresh();
    expect(cached).toMatchObject({ status: 'cached', failure: { reason: 'rate_limited' } });
    expect(cached.workbenches).toMatchObject([{ id: sampleId, installable: false }]);
    expect(JSON.stringify(cached)).not.toMatch(/downloadUrl|sha256/);
    await local.uninstallVadavor({ vadavorId: sampleId });
  });
});

test('a download that was altered, redirected elsewhere or cancelled installs nothing', async () => {
  const { remote, hub, alter, wait, run } = await openMarket();
  await run(async () => {
    const request = { vadavorId: sampleId, version: '1.0.0' };
    const install = (taskId: string) => remote.installVadavorFromUrl({ taskId, ...request });
    const altered: [Partial<FreshWorkbench>, string][] = [
      [{ sha256: '0'.repeat(64) }, 'VADAVOR_DOWNLOAD_FAILED'],
      [{ downloadUrl: 'http://apps.nuvikwork.test/x.zip' }, 'VADAVOR_DOWNLOAD_URL_INVALID'],
      [{ downloadUrl: 'https://127.0.0.1/x.zip' }, 'VADAVOR_DOWNLOAD_URL_INVALID'],
      // It would be offered as an update for ever.
      [{ version: '3.0.0' }, 'VADAVOR_ID_MISMATCH'],
    ];
    for (const [part, error] of altered) {
      alter((offer) => ({ ...offer, ...part }));
      const version = part.version ?? request.version;
      const installed = remote.installVadavorFromUrl({ taskId: error, ...request, version });
      await expect(installed).rejects.toThrow(error);
    }
    alter((offer) => offer);
    remote.cancelInstallDownload('cancelled');
    await expect(install('cancelled')).rejects.toThrow('VADAVOR_DOWNLOAD_CANCELLED');
    await registry.refresh();
    expect(registry.list()).toEqual([]);

    const unloaded = new Emitter<{ documentId: string }>();
    const page = { onUnloaded: unloaded.on };
    const stage = () => remote.stageVadavorDownload({ taskId: 'later', ...request }, page);
    const installStaged = () =>
      remote.installVadavorFromUrl({ taskId: 'x', ...request, stagedDownloadId: 'later' });
    await stage();
    await remote.discardStagedVadavorDownload({ downloadId: 'later' });
    await expect(installStaged()).rejects.toThrow('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
    await stage();
    const staged = await remote.inspectStagedVadavorDownload({ downloadId: 'later' });
    expect(staged.access).toEqual({ servers: [], apiPaths: [] });
    const events: WorkbenchInstallProgress[] = [];
    hub.subscribe((event) => events.push(event));
    wait(30 * 60_000);
    remote.sweepExpiredStagedDownloads();
    const cancelled = { taskId: 'later', error: 'VADAVOR_DOWNLOAD_CANCELLED' };
    expect(events.at(-1)).toMatchObject(cancelled);
    await expect(installStaged()).rejects.toThrow('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
    // Nobody can answer any more, and the market would show the installation as running.
    await stage();
    unloaded.emit({ documentId: 'page' });
    expect(events.at(-1)).toMatchObject(cancelled);
    await expect(installStaged()).rejects.toThrow('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
    // The user may agree before the download has ended.
    const isStaged = new Promise<void>((resolve) => {
      alter((offer) => {
        resolve();
        return offer;
      });
    });
    const staging = stage();
    await isStaged;
    await Promise.all([staging, installStaged()]);
    expect(registry.get(sampleId)).toBeDefined();
    await expect(installStaged()).rejects.toThrow('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
  });
});

const offer = (id: string, more = {}) => ({ id, name: id, version: '1', ...more });

function createMarket(pages: unknown[]): WorkbenchMarketplaceService {
  const requestPage: RequestPage = async (page) => ({ data: pages[page - 1] ?? pages.at(-1) });
  return new WorkbenchMarketplaceService({ requestPage, log });
}

test('before a workbench of the market is installed, the user learns which sites its pages may be from', async () => {
  const { remote, alter, run } = await openMarket();
  await run(async () => {
    alter((offer) => ({ ...offer, allowedOrigins: ['https://crm.example'] }));
    const request = { taskId: 'crm', vadavorId: sampleId, version: '1.0.0' };
    const page = { onUnloaded: new Emitter<{ documentId: string }>().on };
    const install = { ...request, stagedDownloadId: 'crm' };
    const inspect = async () => {
      await remote.stageVadavorDownload(request, page);
      return remote.inspectStagedVadavorDownload({ downloadId: 'crm' });
    };
    const access = { servers: ['crm.example'], apiPaths: [] };
    expect((await inspect()).access).toEqual(access);
    await remote.installVadavorFromUrl(install);
    expect((await inspect()).installedAccess).toEqual(access);
    await remote.discardStagedVadavorDownload({ downloadId: 'crm' });
  });
});

test('all pages are read once, also if the market counts wrongly', async () => {
  const page = (current_page: number, last_page: number, ...ids: string[]) => ({
    workbenches: ids.map((id) => offer(id)),
    pagination: { current_page, last_page },
  });
  const market = createMarket([page(1, 3, 'a', 'b'), page(5, 3, 'b', 'c'), page(3, 3, 'd')]);
  const { workbenches, pageCount } = await market.fetchAllAvailableWorkbenches();
  expect([workbenches.map(({ id }) => id), pageCount]).toEqual([['a', 'b', 'c'], 2]);
  const endless = createMarket([page(1, 1000, 'a')]);
  await expect(endless.fetchAllAvailableWorkbenches()).rejects.toThrow('safety limit');
});

test('invalid offers are left out, and an answer without any valid one is refused', () => {
  const { items } = normalizeRemotePage(
    { workbenches: [offer('a'), { id: 'b' }, 7, offer('c', { enabled: false })] },
    1,
  );
  expect(items).toMatchObject([{ id: 'a', installable: false, allowedOrigins: [] }]);
  expect(normalizeRemotePage({ enabled: false }, 4)).toEqual({
    items: [],
    currentPage: 4,
    lastPage: 4,
  });
  expect(normalizeRemotePage({ workbenches: [{ enabled: false }] }, 1).items).toEqual([]);
  for (const data of [[], null, {}, { workbenches: [7] }]) {
    expect(() => normalizeRemotePage(data, 1)).toThrow('Workbench marketplace response');
  }
});

test('checks that fail are put off for longer each time, until one succeeds', () =>
  runWithTestIdentity(async () => {
    let now = 0;
    const scope = { identityKey: 'k', identityVersion: 1, activationId: 'a' };
    const updates = new WorkbenchUpdateService({
      accounts: {
        getLocalIdentityStatus: () => ({ scope }),
        onLocalIdentityStatusChanged: () => () => {},
      },
      registry,
      readCached: () => ({ status: 'unavailable', workbenches: [] }),
      queryStatus: async () => [],
      now: () => now,
    });
    for (const _ of [1, 2, 3]) updates.recordFailure(['notes', 'notes']);
    now = 4 * 2000 - 1;
    expect(updates.isDue('notes')).toBe(false);
    now += 1;
    expect(updates.isDue('notes')).toBe(true);
    updates.recordFailure(['notes'], 60 * 60_000);
    now += 59 * 60_000;
    expect(updates.isDue('notes')).toBe(false);
    await updates.applyFreshResult(scope, updates.epoch, ['notes'], []);
    expect(updates.isDue('notes')).toBe(true);
  }, 'checks'));
