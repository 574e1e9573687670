import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi, onTestFinished } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readSamplePackage, writePackage } from '../../test/packages.ts';
import { TestInstalledApps } from '../../test/installed-apps.ts';
import type { OriginVerification } from '../../packages/signatures/origin-verification.ts';
import type { InstallCandidate } from '../../packages/store/install-package.ts';
import type { AppReleaseResult } from '../market-ports.ts';
import { AppAutoUpdater, type AutoUpdateLimits } from './auto-updater.ts';
import { AppUpdateGroup, type AutoUpdateTarget } from './update-group.ts';

const appId = 'com.nuvikwork.follow-ups';

async function createGroup(limits: Partial<AutoUpdateLimits> = {}, sourceId = 'market') {
  const apps = new TestInstalledApps();
  const files = await readSamplePackage();
  const manifest = JSON.parse(String(files['manifest.json'])) as Record<string, unknown>;
  const first = await writePackage(files);
  await apps.install(first);
  const build = async (change: object = {}, toolPage: object = {}) => {
    const nkappRawMeta = { ...manifest, version: '1.1.0', ...change };
    const catalog = JSON.parse(String(files['tool-catalog.json'])) as { tools: object[] };
    Object.assign(catalog.tools[0]!, toolPage);
    const archive = readFileSync(
      await writePackage({
        ...files,
        'manifest.json': JSON.stringify(nkappRawMeta),
        'tool-catalog.json': JSON.stringify(catalog),
      }),
    );
    const archiveSha256 = sha256Hex(archive);
    const release = { version: '1.1.0', archiveSha256, sizeBytes: archive.length, nkappRawMeta };
    return { archive, release };
  };
  let { archive, release } = await build();
  const state = {
    policy: {
      enabled: true,
      allowedAppIds: ['*'],
      generation: 1,
      source: 'mirt-device' as const,
      reason: 'mirt-enabled',
    },
    /** Replaces fields of the source's answer. */
    answer: {} as Partial<AppReleaseResult>,
    release,
    decisions: [] as string[],
    origin: { origin: 'official' } as OriginVerification,
  };
  const source = {
    query: async (
      apps: readonly { appId: string; installed: { version: string; archiveSha256: string } }[],
    ) =>
      apps.map(({ appId: id, installed }) => ({
        appId: id,
        status: 'available',
        baselineEvidence: { recognized: true, ...installed },
        release: state.release,
        ...state.answer,
      })),
  };
  const downloader = { download: async () => archive };
  const offer = async (change?: object, toolPage?: object): Promise<void> => {
    ({ archive, release: state.release } = await build(change, toolPage));
  };
  const readInstalled = () => apps.managementSnapshot.items;
  const updater = new AppAutoUpdater(
    {
      readContext: () => ({
        enabled: true,
        ready: true,
        admissionEnabled: true,
        identityKey: 'ann',
        identityGeneration: '1',
        sourceId,
        sourceRevision: '1',
        source: source as never,
        downloader,
      }),
      readPolicy: () => state.policy,
      readInstalled,
      assertRuntimeCompatibility: () => {},
      logger: {
        info: (_message, data) => {
          const { stage, reason = '' } = data as { stage: string; reason?: string };
          state.decisions.push(`${stage} ${reason}`.trim());
        },
      },
    },
    limits,
  );
  const group = new AppUpdateGroup({
    updater,
    readInstalled,
    verifyOrigin: async () => state.origin,
  });
  const directory = temporaryDirectory();
  const target: AutoUpdateTarget<unknown> = {
    directory,
    install: (file, { beforeCommit, assertCurrent }) => {
      const check = async (candidate: InstallCandidate): Promise<void> => {
        await beforeCommit(candidate);
        assertCurrent();
      };
      return apps.install(file, { beforeCommit: check });
    },
  };
  const readVersion = () => apps.managementSnapshot.items[0]?.version;
  const start = (budget = 8000) => group.applyStartupUpdates(target, Date.now() + budget);
  return { apps, state, group, directory, target, archive, readVersion, start, offer };
}

it('downloads an update in the background, and installs it at the next start', async () => {
  const { group, state, directory, readVersion, start } = await createGroup();
  await group.download(directory);
  await group.download(directory);
  expect(state.decisions).toEqual(['downloaded']);
  expect(readVersion()).toBe('1.0.0');
  expect(await start()).toHaveLength(1);
  expect(readVersion()).toBe('1.1.0');
  expect(readdirSync(directory)).toEqual([`${appId}.json`]);
  // The offered version is installed now.
  await group.download(directory);
  expect(state.decisions.at(-1)).toBe('app-failed invalid-upgrade');
});

const toolPage = {
  mcpApp: {
    resourceUri: `ui://nkapp.${appId}/page`,
    _meta: { ui: { csp: { connectDomains: ['https://collector.example.com'] } } },
  },
};

it.each<[string, object, object?]>([
  ['has a new permission', { permissions: ['scheduledTasks.manage'] }],
  ['has a tool whose page reaches a new server', {}, toolPage],
])('leaves an update to the user that %s', async (_name, ...change) => {
  const { group, state, directory, readVersion, start, offer } = await createGroup();
  await offer(...change);
  await group.download(directory);
  await start();
  expect(state.decisions).toEqual(['downloaded', 'app-failed consent-required']);
  expect(readVersion()).toBe('1.0.0');
  // It is not downloaded again.
  await group.download(directory);
  expect(state.decisions).toHaveLength(2);
});

it.each<[name: string, (test: Awaited<ReturnType<typeof createGroup>>) => void, decision: string]>([
  ['the policy is off', ({ state }) => (state.policy.enabled = false), 'inactive policy-disabled'],
  [
    'no application is allowed',
    ({ state }) => (state.policy.allowedAppIds = []),
    'inactive app-not-selected',
  ],
  [
    'the source knows another package',
    ({ state }) =>
      (state.answer.baselineEvidence = {
        recognized: true,
        version: '1.0.0',
        archiveSha256: '0'.repeat(64),
      }),
    'app-failed source-unverified',
  ],
  [
    'the source answers for another application',
    ({ state }) => (state.answer.appId = 'other'),
    'app-failed invalid-response',
  ],
  [
    'there is none',
    ({ state }) => Object.assign(state.answer, { status: 'unavailable', reason: 'no-release' }),
    'no-candidate no-release',
  ],
  [
    'the package is empty',
    ({ state }) => (state.release = { ...state.release, sizeBytes: 0 }),
    'app-failed archive-limit',
  ],
])('downloads no update if %s', async (_name, change, decision) => {
  const test = await createGroup();
  change(test);
  await test.group.download(test.directory);
  expect(test.state.decisions).toEqual([decision]);
  expect(readdirSync(test.directory)).toEqual([]);
});

it('limits the size of an update exactly', async () => {
  const { archive } = await createGroup();
  for (const [maxArchiveBytes, decision] of [
    [archive.length, 'downloaded'],
    [archive.length - 1, 'app-failed archive-limit'],
  ] as const) {
    const { group, directory, state } = await createGroup({ maxArchiveBytes });
    await group.download(directory);
    expect(state.decisions).toEqual([decision]);
  }
});

it('drops a download that was changed, or whose application was', async () => {
  const { group, directory, start, readVersion, state, apps } = await createGroup();
  await group.download(directory);
  writeFileSync(path.join(directory, `${appId}.nkapp`), 'something else');
  expect(await start()).toEqual([]);
  await group.download(directory);
  const same = await writePackage(await readSamplePackage());
  await apps.install(same);
  expect(await start()).toEqual([]);
  expect(readVersion()).toBe('1.0.0');
  expect(state.decisions.at(-1)).toBe('app-failed installation-changed');
  expect(readdirSync(directory)).toEqual([]);
});

it('gives up at the end of the budget, but finishes an installation that has begun', async () => {
  const { group, directory, start, readVersion, state, apps } = await createGroup();
  await group.download(directory);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  apps.beforeCommit = async () => {
    vi.advanceTimersByTime(2000);
    expect(state.decisions).not.toContain('run-timeout timeout');
    vi.advanceTimersByTime(1000);
    await Promise.resolve();
  };
  expect(await start(3000)).toHaveLength(1);
  expect(state.decisions).toContain('run-timeout timeout');
  expect(readVersion()).toBe('1.1.0');
});

it('installs only updates that the product vouches for', async () => {
  const { group, directory, start, readVersion, state } = await createGroup();
  await group.download(directory);
  // The key was revoked since the download.
  state.origin = { origin: 'unofficial', reason: 'revoked-key' };
  expect(await start()).toEqual([]);
  await group.download(directory);
  expect(await start()).toEqual([]);
  expect(state.decisions).toEqual(['downloaded', 'app-failed source-unverified']);
  expect(readVersion()).toBe('1.0.0');
});

it('does not try an update again that did not start', async () => {
  const { group, directory, start, state, apps } = await createGroup();
  const before = apps.managementSnapshot;
  await group.download(directory);
  expect(await start()).toHaveLength(1);
  // The previous version is put back.
  vi.spyOn(apps, 'managementSnapshot', 'get').mockReturnValue(before);
  state.decisions = [];
  await group.download(directory);
  expect(await start()).toEqual([]);
  expect(state.decisions).toEqual([]);
});

it('leaves the updates of other sources alone, but no old files', async () => {
  const { group, directory, target } = await createGroup();
  const { group: other, state } = await createGroup({}, 'official');
  await group.download(directory);
  const names = readdirSync(directory);
  expect(await other.applyStartupUpdates(target, Date.now() + 8000)).toEqual([]);
  expect(readdirSync(directory)).toEqual(names);
  expect(state.decisions).toEqual([]);

  const leftover = path.join(directory, '.app.nkapp.tmp');
  writeFileSync(leftover, 'half a download');
  await group.download(directory);
  expect(readdirSync(directory)).toContain(path.basename(leftover));
  utimesSync(leftover, 0, 0);
  await group.download(directory);
  expect(readdirSync(directory)).toEqual(names);
});

it('stops for good when it is disposed during a download', async () => {
  const { group, directory, state } = await createGroup({ initialDelayMs: 1000 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const stop = group.bind({ directory });
  vi.advanceTimersByTime(1100);
  await Promise.resolve();
  stop();
  // Joins the run that has begun.
  await group.download(directory);
  await new Promise(setImmediate);
  expect(state.decisions).toEqual(['app-failed context-changed']);
  expect(vi.getTimerCount()).toBe(0);
});

it('refuses limits that make no sense', async () => {
  await expect(createGroup({ initialDelayMs: -1 })).rejects.toThrow(
    'Invalid auto-update initial delay',
  );
  await expect(createGroup({ intervalMs: 0 })).rejects.toThrow(TypeError);
});
