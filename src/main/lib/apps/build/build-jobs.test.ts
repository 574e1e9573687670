import { existsSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import { VzxLinuxBackend } from '#main/lib/host-tools/sandbox/linux/linux-backend.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { defaultPackageLimits } from '../constants.ts';
import { inspectSnapshot } from '../packages/inspect.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { packFiles } from '../test/packages.ts';
import { getAppBuildJobs } from './app-builds.ts';
import { createBuildCapability } from './build-capability.ts';
import { type AppBuildJob, AppBuildJobs } from './build-jobs.ts';
import { createInstallAppTool } from './install-app-tool.ts';
import type { InstalledPackage } from './installation-bridge.ts';

/** Copies the sources into the package, and lets each source file "try.mjs" run first. */
const toolchainProgram = `
  import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
  import path from 'node:path';
  const order = JSON.parse(process.argv[2]);
  const { sources, contents, sdk, appId, version } = order;
  const attempt = path.join(sources, 'try.mjs');
  if (existsSync(attempt)) await (await import(attempt)).default(order);
  if (!readFileSync(sdk, 'utf8').includes('NuvikWork')) throw new Error('No declarations');
  cpSync(path.join(sources, 'src'), path.join(contents, 'dist'), { recursive: true });
  const runtime = { minVersion: '1.0.0', main: { scope: 'installation' } };
  const manifest = { manifestVersion: 4, type: 'nuvikwork-app', id: appId, version, name: 'Notes', runtime };
  writeFileSync(path.join(contents, 'manifest.json'), JSON.stringify(manifest));`;

const main = { path: 'src/main.mjs', content: 'export const tools = {};' };
const notes = { appId: 'com.example.notes', version: '1.0.0' };
const backend = new VzxLinuxBackend();

async function createBuilder() {
  const archive = await packFiles({ 'build.mjs': toolchainProgram });
  const settingChanged = new Emitter<string>();
  const identityChanged = new Emitter();
  const catalogChanged = new Emitter();
  const owner = { appId: 'com.example.builder', installationId: 'one' };
  const entry = { ...owner, installationRevision: '1', enabled: true, available: true };
  const catalog = { status: 'ready', entries: [entry] };
  const services: Parameters<typeof getAppBuildJobs>[1] = {
    jobsDirectory: temporaryDirectory(),
    settings: { onChanged: settingChanged.on },
    onIdentityChanged: identityChanged.on,
    installedCatalog: { read: () => catalog, subscribe: catalogChanged.on },
    builder: {
      platform: 'linux',
      backend,
      probeSandbox: () => backend.prepareHost(),
      readToolchain: () => ({ url: 'https://example.com/tools.zip', sha256: sha256Hex(archive) }),
      fetch: async () => new Response(new Uint8Array(archive)),
      sdkDocument: path.resolve('src/platform/app-runtime/nuvikwork.d.ts'),
    },
  };
  const open = (installationId = 'one') => getAppBuildJobs({ ...owner, installationId }, services);
  onTestFinished(() => identityChanged.emit());
  return { services, catalog, entry, open, settingChanged, identityChanged, catalogChanged };
}

async function build(
  jobs: AppBuildJobs,
  files: { path: string; content: string }[] = [main],
  mode: AppBuildJob['mode'] = 'release',
): Promise<AppBuildJob> {
  const { jobId } = await jobs.start({ ...notes, files }, mode);
  return vi.waitFor(
    async () => {
      const job = await jobs.retrieve(jobId);
      expect(job?.state).not.toBe('running');
      return job!;
    },
    { timeout: 20_000 },
  );
}

describe.runIf(backend.isAvailable())('a local build', () => {
  test('makes a package of the sources, and another one for the preview', async () => {
    const { open } = await createBuilder();
    const jobs = open();
    for (const [mode, id] of [
      ['release', 'com.example.notes'],
      ['preview', 'com.example.notes.debug'],
    ] as const) {
      const job = await build(jobs, [main], mode);
      expect(job).toMatchObject({ state: 'succeeded', mode });
      const artifact = jobs.getArtifactPath(job);
      expect(sha256Hex(readFileSync(artifact))).toBe(job.artifactSha256);
      const { inspection } = await inspectSnapshot(artifact, defaultPackageLimits);
      expect(inspection.manifest).toMatchObject({ id, version: '1.0.0' });
      expect(await open('two').retrieve(job.jobId)).toBeUndefined();
    }
    expect(await jobs.retrieve('../one')).toBeUndefined();
  });

  test('is installed by the user, and its preview closes with the view that has opened it', async () => {
    const { services } = await createBuilder();
    const ownToolchain = path.resolve('resources/app-toolchain');
    const builder = { ...services.builder, readToolchain: () => undefined, ownToolchain };
    const scope = { appId: 'com.example.builder', installationId: 'own' };
    const owner = { ...scope, viewInstanceId: 'owner' };
    const place: { current?: { subChatId: string; owner: typeof owner } } = {};
    const lifecycle = new Emitter<{ kind: 'removed'; scope: typeof scope; mountId: string }>();
    const offered: string[][] = [];
    const installed: InstalledPackage[] = [];
    const closed: unknown[] = [];
    const serve = createBuildCapability({
      getJobs: (app) => getAppBuildJobs(app, { ...services, builder }),
      listInstalled: async () => installed,
      offerPackage: async (file, appId) => void offered.push([file, appId]),
      views: {
        registry: { subscribeLifecycle: lifecycle.on },
        mounts: { closeForHost: async (...[id, mountId]) => closed.push([id, mountId]) },
        findPlace: () => place.current,
        open: async ({ appId }, viewId) => ({ viewInstanceId: `${appId} ${viewId}` }),
      },
      logs: { read: async () => ({ entries: [], gap: false, cursor: '' }) },
      log: silentLogger,
    });
    const context = { signal: new AbortController().signal } as CapabilityContext;
    const call = (operation: string, request: object): Promise<unknown> =>
      serve(scope, operation, request, context);

    const manifest = {
      manifestVersion: 4,
      type: 'nuvikwork-app',
      id: notes.appId,
      name: 'Notes',
      runtime: { minVersion: '1.0.0', main: { scope: 'installation' } },
      capabilities: {
        views: [
          { id: 'list', title: 'Notes', resourceUri: `ui://nkapp.${notes.appId}/index.html` },
        ],
      },
      entrypoints: { primaryView: 'list' },
    };
    const files = [
      main,
      { path: 'manifest.json', content: JSON.stringify(manifest) },
      { path: 'ui/index.html', content: '<!doctype html>' },
    ];
    const job = (await call('start', { ...notes, files, mode: 'preview' })) as AppBuildJob;
    const { jobId } = job;
    await expect(call('install', { jobId })).rejects.toThrow('构建尚未完成');
    await vi.waitFor(
      async () => expect(await call('retrieve', { jobId })).toMatchObject({ state: 'succeeded' }),
      { timeout: 20_000 },
    );
    await expect(call('install', { jobId })).rejects.toThrow('only beside a conversation');
    place.current = { subChatId: 'sub', owner };
    await call('install', { jobId });
    const [[archive = '', offeredBy] = []] = offered;
    expect(offeredBy).toBe(scope.appId);
    const { inspection } = await inspectSnapshot(archive, defaultPackageLimits);
    const preview = { appId: inspection.manifest.id, installationId: 'preview' };
    expect(preview.appId).toBe('com.example.notes.debug');
    expect(await call('installation', { jobId })).toMatchObject({ state: 'notInstalled' });

    const archiveSha256 = sha256Hex(readFileSync(archive));
    installed.push({ ...preview, archiveSha256, manifest: inspection.manifest });
    expect(await call('installation', { jobId })).toMatchObject({ state: 'matches' });
    const opened = { viewInstanceId: 'com.example.notes.debug list' };
    expect(await call('openPreview', { jobId })).toEqual(opened);
    expect(await call('readPreviewLog', { jobId, ...opened })).toEqual([]);
    await expect(call('openInstalled', { jobId })).rejects.toThrow('使用版本与当前产物不匹配');
    lifecycle.emit({ kind: 'removed', scope, mountId: 'owner' });
    expect(closed).toEqual([['com.example.notes.debug', opened.viewInstanceId]]);
  });

  test('says why it has failed', async () => {
    const { open, services } = await createBuilder();
    const failing = {
      path: 'try.mjs',
      content: `export default () => { throw new Error('token=1 is bad'); }`,
    };
    const { state, failure } = await build(open(), [main, failing]);
    expect([state, failure]).toEqual([
      'failed',
      expect.stringContaining('token=[redacted] is bad'),
    ]);
    const withoutMain = await build(open(), [{ path: 'src/other.mjs', content: '' }]);
    expect(withoutMain).toMatchObject({ state: 'failed', failure: expect.any(String) as string });
    const builder = { ...services.builder, readToolchain: () => undefined };
    const unset = getAppBuildJobs(
      { appId: 'other', installationId: '1' },
      { ...services, builder },
    );
    await expect(build(unset)).rejects.toMatchObject({ code: 'APP_BUILD_UNAVAILABLE' });
  });

  test('reaches nothing but its own directory', async () => {
    vi.stubEnv('BUILD_SECRET', 'secret');
    onTestFinished(() => void vi.unstubAllEnvs());
    const { open } = await createBuilder();
    const victim = path.join(temporaryDirectory(), 'victim');
    writeFileSync(victim, 'untouched');
    const attempt = (body: string) => ({
      path: 'try.mjs',
      content: `import fs from 'node:fs'; import path from 'node:path';
        export default async ({ sources, contents }) => { ${body} };`,
    });
    const tell = (value: string) => `throw new Error('Seen: ' + ${value});`;
    const see = async (body: string) => (await build(open(), [main, attempt(body)])).failure;
    expect(await see(tell(`Object.keys(process.env).sort()`))).toContain(
      'Seen: HOME,LANG,PATH,TMPDIR',
    );
    expect(await see(tell(`fs.existsSync(${JSON.stringify(victim)})`))).toContain('Seen: false');
    const request = `await fetch('http://1.1.1.1/').then(() => 'answer', () => 'nobody')`;
    expect(await see(tell(request))).toContain('Seen: nobody');
    expect(await see(`fs.writeFileSync(path.join(sources, 'job.json'), '{}');`)).toMatch(
      /EROFS|EACCES/,
    );

    // The host packs what the build leaves behind, so links must not lead it elsewhere.
    const link = (
      target: string,
      at: string,
    ) => `fs.rmSync(${at}, { recursive: true, force: true });
      fs.symlinkSync(${JSON.stringify(target)}, ${at});`;
    const directory = path.dirname(victim);
    expect(await see(`${link(directory, 'contents')} process.exit(0);`)).toContain('replaced');
    expect(await see(link(victim, `path.join(contents, 'stolen')`))).toContain(
      'not an ordinary file',
    );
    const job = await build(open(), [
      main,
      attempt(link(victim, `path.join(contents, '../app.nkapp')`)),
    ]);
    expect([job.state, readFileSync(victim, 'utf8')]).toEqual(['succeeded', 'untouched']);
  });

  test.each<[string, (builder: Awaited<ReturnType<typeof createBuilder>>) => void]>([
    ['the toolchain', ({ settingChanged }) => settingChanged.emit('appBuilds')],
    ['the identity', ({ identityChanged }) => identityChanged.emit()],
    [
      'its application',
      ({ catalog, entry, catalogChanged }) => {
        catalog.entries = [{ ...entry, installationRevision: '2' }];
        catalogChanged.emit();
      },
    ],
  ])('ends when %s changes', async (_name, change) => {
    const builder = await createBuilder();
    const jobs = builder.open();
    builder.settingChanged.emit('theme');
    builder.catalogChanged.emit();
    expect(builder.open()).toBe(jobs);
    const endless = `import fs from 'node:fs';
      export default ({ contents }) => { fs.writeFileSync(contents + '/started', ''); for (;;); }`;
    const files = [main, { path: 'try.mjs', content: endless }];
    const { jobId } = await jobs.start({ ...notes, files }, 'release');
    const started = path.join(builder.services.jobsDirectory, jobId, 'build/package/started');
    await vi.waitUntil(() => existsSync(started), { timeout: 20_000 });
    change(builder);
    await jobs.dispose();
    expect(await jobs.retrieve(jobId)).toMatchObject({
      state: 'failed',
      failure: 'The build was stopped',
    });
    const next = builder.open();
    expect(next).not.toBe(jobs);
  });
});

test.runIf(backend.isAvailable())(
  "the user's agent offers an application that it has written, as the guide describes it",
  async () => {
    const cwd = temporaryDirectory();
    const guide = readFileSync('docs/applications.md', 'utf8');
    const example = Object.fromEntries(
      Array.from(
        guide.matchAll(/^`([\w./-]+)`[^\n]*:\n\n```\w+\n([^]*?)```$/gm),
        ([, name = '', content]) => [name, content],
      ),
    );
    const write = (name: string): void => {
      mkdirSync(path.dirname(path.join(cwd, 'decisions', name)), { recursive: true });
      writeFileSync(path.join(cwd, 'decisions', name), example[name]!);
    };
    write('manifest.json');
    write('tool-catalog.json');
    write('dist/main.mjs');
    const { services } = await createBuilder();
    const builder = {
      ...services.builder,
      readToolchain: () => undefined,
      ownToolchain: path.resolve('resources/app-toolchain'),
    };
    const owner = { appId: 'agent', installationId: 'agent' };
    const jobs = new AppBuildJobs(temporaryDirectory(), owner, builder);
    const offered: string[] = [];
    const tool = createInstallAppTool({
      getJobs: () => jobs,
      offerPackage: async (file) => void offered.push(file),
    });
    const run = async () =>
      firstText(await callTool(tool, { folder: 'decisions' }, { cwd } as HostToolCall));
    expect(await run()).toContain('ui/index.html is missing');
    write('ui/index.html');
    // A task's folder may hold anything else beside the sources.
    const video = path.join(cwd, 'decisions/talk.mp4');
    writeFileSync(video, '');
    truncateSync(video, 2 ** 30);
    expect(await run()).toContain('talk.mp4 is too large');
    rmSync(video);
    const picture = path.join(cwd, 'decisions/logo.png');
    writeFileSync(picture, Buffer.from([0x89, 0x50, 0x4e, 0x47]));
    expect(await run()).toContain('logo.png is not text');
    rmSync(picture);
    const page = path.join(cwd, 'decisions/ui/index.html');
    for (const [sent, fault] of [
      ["call('remove')", 'ui/index.html calls "remove"'],
      ["call('load', confirm('Sure?'))", 'ui/index.html calls confirm(), which shows nothing'],
    ]) {
      writeFileSync(page, example['ui/index.html']!.replace("call('load')", sent!));
      expect(await run()).toContain(fault);
    }
    write('ui/index.html');
    expect(await run()).toContain('com.example.decisions 1.0.0 is packed');
    const { inspection } = await inspectSnapshot(offered[0]!, defaultPackageLimits, {});
    expect(inspection.manifest).toMatchObject({ id: 'com.example.decisions' });
  },
);
