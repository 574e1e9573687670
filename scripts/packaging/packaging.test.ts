import { execFile, spawnSync } from 'node:child_process';
import { createHash, createPublicKey, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { brotliCompressSync } from 'node:zlib';
import { build } from 'rolldown';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { requireSystemProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type ProcessMemorySnapshot,
  summarizeProcessMemory,
} from '#main/lib/diagnostics/health/process-memory.ts';
import { readUpdateCompletionMarker } from '#main/lib/updates/install/records/update-records.ts';
import { Updater } from '#main/lib/updates/install/updater/updater.ts';
import { silentLogger } from '#shared/logger.ts';
import { type Release, releaseDirectory } from '#shared/updates/release.ts';
import {
  type UpdaterConfiguration,
  UpdaterMode,
  type UpdaterReport,
} from '#shared/updates/updater-program.ts';
import { common, output } from '../build-options.ts';
import { publishRelease, signVersion } from './publish.ts';

const { platform, arch, execPath } = process;
const target = { releaseLine: 'test-line', platform, arch };
const { privateKey } = generateKeyPairSync('ed25519');
const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }).toString();
const signer = { privateKey, publicKey };
const interrupt = path.join(import.meta.dirname, 'test/interrupt.cjs');

/** Holds the updater, an installation of version 1.0.0 and an update source with 1.0.0 and 1.0.1. */
const shared = mkdtempSync(path.join(realpathSync(tmpdir()), 'updates-'));
const installation = path.join(shared, 'installation');
const source = path.join(shared, 'source');
const releases = path.join(source, `test-line/${platform}-${arch}`);
let release: Release;

beforeEach((context) => void requireSystemProgram('zstd', context));

beforeAll(async () => {
  if (spawnSync('zstd', ['--version']).error) return;
  symlinkSync(
    path.resolve(import.meta.dirname, '../../node_modules'),
    path.join(shared, 'node_modules'),
  );
  await build({
    ...common,
    external: [common.external, '@bokuweb/zstd-wasm'],
    transform: { target: 'node20', define: { __dirname: '""' } },
    input: {
      updater: path.join(import.meta.dirname, '../../src/main/lib/updates/install/updater/main.ts'),
    },
    output: { ...output, entryFileNames: '[name].mjs', sourcemap: false, dir: shared },
  });
  for (const [version, folder] of [
    ['1.0.0', installation],
    ['1.0.1', path.join(shared, 'next')],
  ] as const) {
    const directory = path.join(folder, version);
    writeVersion(directory, version);
    const signed = signVersion(directory, { ...target, version }, signer);
    release = await publishRelease(source, directory, signed, signer);
  }
  copyFileSync(path.join(import.meta.dirname, 'launcher.sh'), path.join(installation, 'nuvikwork'));
  chmodSync(path.join(installation, 'nuvikwork'), 0o755);
  writeFileSync(
    path.join(installation, 'updater.cfg'),
    JSON.stringify({ currentVersion: '1.0.0', other: 1 }, null, 2),
  );
});

afterAll(() => rmSync(shared, { recursive: true, force: true }));

const noise = randomBytes(50_000).toString('base64');

/**
 * A version that says whether all of its files are whole. Half of its data is the same in each version. Its programs are
 * shell scripts, because the tests start versions some hundred times.
 */
function writeVersion(directory: string, version: string): void {
  const files = {
    node: '#!/bin/sh\nexec /bin/sh "$@"\n',
    'lib/same': noise,
    'lib/deep/data': `${version} ${noise}`,
    'lib/empty': '',
    'scripts/run.mjs': `diff -r "\${0%/*}/../lib" '${directory}/lib' >&2 && state=whole || state=damaged
echo '${version}' "$state" "$@"`,
  };
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text, { mode: name === 'node' ? 0o755 : 0o644 });
  }
}

function install(): string {
  const root = path.join(temporaryDirectory(), 'root');
  cpSync(installation, root, { recursive: true });
  return root;
}

function configure(root: string, change: Partial<UpdaterConfiguration> = {}): UpdaterConfiguration {
  const [full, delta] = ['full', 'delta'].map((kind) =>
    release.packages.find((each) => each.kind === kind)!,
  ) as [Release['packages'][0], Release['packages'][0]];
  return {
    current_version: '1.0.0',
    is_overseas: false,
    install_root: root,
    mode: UpdaterMode.DirectInstall,
    direct_install_version: '1.0.1',
    direct_install_url: `file://${releases}/${full.file}`,
    direct_install_size: full.size,
    direct_install_sha512: full.sha512,
    delta_install_url: `file://${releases}/${delta.file}`,
    delta_install_sha512: delta.sha512,
    delta_from_version: '1.0.0',
    ...change,
  };
}

function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  return new Promise<string>((resolve) => {
    execFile(program, args, { env: { ...process.env, ...env } }, (_error, stdout) =>
      resolve(stdout.trim()),
    );
  });
}

const launch = (root: string, ...args: string[]): Promise<string> =>
  run(path.join(root, 'nuvikwork'), args);

/** Runs the updater, disturbed as `env` says, and returns what it reports. */
async function listReports(
  configuration: UpdaterConfiguration,
  env: NodeJS.ProcessEnv = {},
): Promise<UpdaterReport[]> {
  const program = path.join(shared, 'updater.mjs');
  const args = ['--require', interrupt, program, JSON.stringify(configuration)];
  const values = JSON.stringify({ updatePublicKey: publicKey });
  const output = await run(execPath, args, { NUVIKWORK_BUILD_VALUES: values, ...env });
  return output.split('\n').map((line) => JSON.parse(line) as UpdaterReport);
}

/** Returns what the updater reports last. */
async function update(...parameters: Parameters<typeof listReports>): Promise<UpdaterReport> {
  return (await listReports(...parameters)).at(-1)!;
}

/** Returns the installations that an interruption at each change to the disk would have left, in order. */
async function interruptEverywhere(
  configuration: UpdaterConfiguration,
  as: 'kill' | 'power',
): Promise<string[]> {
  const root = configuration.install_root;
  const copies = path.join(root, '../copies');
  const env = { INTERRUPT_AS: as, INTERRUPT_ROOT: root, INTERRUPT_COPIES: copies };
  expect(await update(configuration, env)).toMatchObject({ type: 'installed' });
  return [...readdirSync(copies).keys()].map((change) => path.join(copies, String(change)));
}

/** Updates without an interruption, in this process, because the start of the updater takes longer than its work. */
async function updateHere(configuration: UpdaterConfiguration): Promise<UpdaterReport | undefined> {
  const reports: UpdaterReport[] = [];
  const report = (each: UpdaterReport) => void reports.push(each);
  await new Updater(configuration, { publicKey, log: silentLogger, report }).run();
  return reports.at(-1);
}

const remains = (root: string): string[] =>
  readdirSync(root).filter(
    (name) => !/^(1\.0\.[01]|nuvikwork|updater\.cfg|\..*\.?lock)$/.test(name),
  );

it.each([
  ['power', UpdaterMode.DirectInstall, 1],
  // Both kinds of packages take the same steps, so fewer places show a difference.
  ['kill', UpdaterMode.DirectInstallDelta, 3],
] as const)(
  'after a %s failure at any change to the disk (%s), a whole version starts and the next update succeeds',
  async (as, mode, step) => {
    const outcomes = new Map<string, number[]>();
    const roots = await interruptEverywhere(configure(install(), { mode }), as);
    expect(roots.length).toBeGreaterThan(30);
    for (const [change, root] of roots.entries()) {
      if (change % step !== 0) continue;
      const started = await launch(root);
      const last = await updateHere(configure(root, { mode }));
      const outcome = `${started}, then ${last?.type}, ${await launch(root)}, left: ${remains(root).join()}`;
      outcomes.set(outcome, [...(outcomes.get(outcome) ?? []), change]);
    }
    expect([...outcomes.keys()].toSorted()).toEqual([
      '1.0.0 whole, then installed, 1.0.1 whole, left: ',
      '1.0.1 whole, then installed, 1.0.1 whole, left: ',
    ]);
  },
  300_000,
);

it('starts a whole version at any moment while it replaces a damaged one that was to start next', async () => {
  const root = install();
  await updateHere(configure(root));
  rmSync(path.join(root, '1.0.1/lib/deep/data'));
  const configuration = configure(root, { mode: UpdaterMode.DirectInstallFinalize });
  // The first changes only record the installation.
  const roots = (await interruptEverywhere(configuration, 'kill')).slice(5);
  const outcomes = new Set(await Promise.all(roots.map((each) => launch(each))));
  expect([...outcomes].toSorted()).toEqual(['1.0.0 whole', '1.0.1 whole']);
}, 120_000);

describe('an update that must not be installed', () => {
  const file = (root: string): string => path.join(root, '../package');
  const digestOf = (content: Buffer): string => createHash('sha512').update(content).digest('hex');

  /** Serves a package whose size and digest are right for its content. */
  function offer(root: string, content: Buffer): Partial<UpdaterConfiguration> {
    writeFileSync(file(root), content);
    return {
      direct_install_url: `file://${file(root)}`,
      direct_install_size: content.length,
      direct_install_sha512: digestOf(content),
    };
  }
  const read = (): Buffer => readFileSync(path.join(releases, release.packages[0]!.file));
  const change = (at: number): Buffer => {
    const content = read();
    content[at < 0 ? content.length + at : at]! ^= 1;
    return content;
  };
  /** Returns a signed package with one file, which it does not contain. */
  const createHugePackage = (): Buffer => {
    const files = [{ path: 'huge', size: 2 ** 52, sha256: '0'.repeat(44) }];
    const payload = JSON.stringify({ ...target, version: '1.0.1', files });
    const signature = sign(null, Buffer.from(payload), privateKey).toString('base64');
    const [record, contents] = [JSON.stringify({ payload, signature }), ''].map((text) =>
      brotliCompressSync(text),
    ) as [Buffer, Buffer];
    return Buffer.concat([Buffer.from(`${record.length}\n`), record, contents]);
  };

  it.each<[string, (root: string) => Partial<UpdaterConfiguration>, RegExp]>([
    [
      'a changed byte',
      (root) => ({ ...offer(root, change(-9)), direct_install_sha512: digestOf(read()) }),
      /checksum/,
    ],
    [
      'a changed byte under a new checksum',
      (root) => offer(root, change(-5000)),
      /checksum|decompress|Decompress|integrity/,
    ],
    ['a changed manifest', (root) => offer(root, change(300)), /signature|ecompress|end of file/],
    ['no checksum', () => ({ direct_install_sha512: '' }), /sha512/],
    ['another size', () => ({ direct_install_size: 5 }), /size/],
    [
      'an endless file',
      (root) => {
        symlinkSync('/dev/zero', file(root));
        return { direct_install_url: `file://${file(root)}` };
      },
      /size/,
    ],
    ['one that would fill the disk', (root) => offer(root, createHugePackage()), /ENOSPC/],
    ['an unencrypted connection', () => ({ direct_install_url: 'http://example.com/x' }), /https/],
    ['an older version', () => ({ current_version: '1.0.2' }), /older/],
    ['another release line', () => ({ release_line: 'other' }), /releaseLine/],
    ['a path as its version', () => ({ direct_install_version: '../x' }), /not a version/],
  ])('%s', async (_what, changeConfiguration, reason) => {
    const root = install();
    const marker = path.join(root, '../marker.json');
    const last = await updateHere(
      configure(root, {
        attempt_id: 'a',
        release_line: 'test-line',
        completion_marker_path: marker,
        ...changeConfiguration(root),
      }),
    );
    expect(last).toEqual({ type: 'failed', message: expect.stringMatching(reason) });
    expect(readUpdateCompletionMarker(marker)).toMatchObject({ attemptId: 'a', result: 'failure' });
    expect([await launch(root), existsSync(path.join(root, '1.0.1'))]).toEqual([
      '1.0.0 whole',
      false,
    ]);
  });

  it('one signed by somebody else', async () => {
    const root = install();
    const stranger = generateKeyPairSync('ed25519').privateKey;
    const directory = path.join(root, '../stranger');
    cpSync(path.join(shared, 'next/1.0.1'), directory, { recursive: true });
    const signed = signVersion(
      directory,
      { ...target, version: '1.0.1' },
      { privateKey: stranger, publicKey },
    );
    const folder = path.join(root, '../source');
    const { packages } = await publishRelease(folder, directory, signed, {
      privateKey: stranger,
      publicKey,
    });
    const content = readFileSync(
      path.join(folder, releaseDirectory('test-line'), packages[0]!.file),
    );
    const last = await updateHere(configure(root, offer(root, content)));
    expect(last).toMatchObject({ type: 'failed', message: expect.stringContaining('signature') });
    expect(await launch(root)).toBe('1.0.0 whole');
  });
});

it('publishes after a release that is damaged, and one with another key', async () => {
  const folder = temporaryDirectory();
  const directory = path.join(folder, '1.0.1');
  cpSync(path.join(shared, 'next/1.0.1'), directory, { recursive: true });
  const earlier = path.join(folder, releaseDirectory('test-line'));
  mkdirSync(earlier, { recursive: true });
  writeFileSync(path.join(earlier, '0.9.0.full'), 'half');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const stranger = generateKeyPairSync('ed25519');
  const lost = { ...signer, privateKey: stranger.privateKey };
  const publish = (version: string, by: typeof signer) =>
    publishRelease(folder, directory, signVersion(directory, { ...target, version }, by), by);
  await publish('0.9.1', lost);
  const { packages } = await publish('1.0.1', signer);
  expect(packages.map(({ kind }) => kind)).toEqual(['full']);
  expect(warn.mock.calls.flat()).toEqual([
    expect.stringContaining('0.9.0'),
    expect.stringContaining('0.9.1'),
    expect.stringContaining('0.9.0'),
  ]);
});

it.each([
  ['in the same run', [1], 1],
  ['in the next run', [], 2],
])(
  'continues a download that breaks off %s, though the delta is of no use',
  async (_when, retryDelaysMs, runs) => {
    const ranges: (string | undefined)[] = [];
    const port = await startServer(({ headers, url }, response) => {
      const content = readFileSync(path.join(releases, path.basename(url!)));
      if (url!.endsWith('.delta')) {
        response.writeHead(404).end();
        return;
      }
      ranges.push(headers.range);
      const start = Number(/\d+/.exec(headers.range ?? '0')![0]);
      const end = start === 0 ? content.length / 2 : content.length;
      response.writeHead(start > 0 ? 206 : 200, { 'content-length': content.length - start });
      response.write(content.subarray(start, end), () => {
        if (start === 0) setTimeout(() => response.destroy(), 50);
        else response.end();
      });
    });
    const root = install();
    const base = configure(root, { mode: UpdaterMode.DirectInstallDelta });
    const serve = (url?: string): string => `http://127.0.0.1:${port}/${path.basename(url!)}`;
    const configuration = {
      ...base,
      direct_install_url: serve(base.direct_install_url),
      delta_install_url: serve(base.delta_install_url),
    };
    const reports: UpdaterReport[] = [];
    const report = (each: UpdaterReport) => void reports.push(each);
    const updater = new Updater(configuration, {
      publicKey,
      log: silentLogger,
      report,
      retryDelaysMs,
    });
    const results: boolean[] = [];
    for (let run = 0; run < runs; run += 1) results.push(await updater.run());
    expect(results.at(-1)).toBe(true);
    expect(results.filter(Boolean)).toHaveLength(1);
    expect(reports.filter(({ type }) => type === 'fallback')).toHaveLength(runs);
    expect(ranges).toEqual([undefined, expect.stringMatching(/^bytes=[1-9]/)]);
    expect(await launch(root)).toBe('1.0.1 whole');
  },
);

it('keeps the old version on a full disk, and installs once for two updaters', async () => {
  const root = install();
  // Writing to this device fails as on a full disk.
  symlinkSync('/dev/full', path.join(root, 'updater.cfg.tmp'));
  const message: unknown = expect.stringContaining('ENOSPC');
  expect(await updateHere(configure(root))).toEqual({ type: 'failed', message });
  for (const mode of [UpdaterMode.DirectInstall, UpdaterMode.DirectInstallDelta]) {
    const env = { INTERRUPT_AS: 'full', INTERRUPT_AT: '15' };
    const reports = await listReports(configure(root, { mode }), env);
    const reason: unknown = expect.stringContaining('no space');
    expect(reports.at(-1)).toEqual({ type: 'failed', message: reason });
    expect(reports.map(({ type }) => type)).not.toContain('fallback');
    expect([await launch(root), remains(root)]).toEqual(['1.0.0 whole', ['.downloads']]);
  }
  const results = await Promise.all([update(configure(root)), update(configure(root))]);
  expect(results.map(({ type }) => type)).toEqual(['installed', 'installed']);
  expect([await launch(root), remains(root)]).toEqual(['1.0.1 whole', []]);
});

it('measures processes', async () => {
  const processes = [
    { pid: process.pid, role: 'main' },
    { pid: 2 ** 30, role: 'child' },
  ];
  const request = { mode: 'process_snapshot', oneshot: true, process_snapshot: { processes } };
  const stdout = await run(execPath, [path.join(shared, 'updater.mjs'), JSON.stringify(request)]);
  const snapshot = JSON.parse(stdout) as ProcessMemorySnapshot;
  expect(summarizeProcessMemory(snapshot)).toMatchObject({
    collection_status: 'partial',
    main_process_count: 1,
    child_process_count: 0,
  });
  expect(snapshot.groups.main.physical_bytes).toBeGreaterThan(10_000_000);
});

it('restarts with other arguments, and into the current version', async () => {
  const root = install();
  const restart = `printf %s "'--a b' 'it'\\\\''s'" >&3\necho restarts\nexit 75`;
  writeFileSync(path.join(root, '1.0.0/scripts/run.mjs'), restart);
  const started = launch(root, '--first');
  expect(await update(configure(root))).toMatchObject({ type: 'installed' });
  expect((await started).replaceAll(/(restarts\n)+/g, '')).toBe("1.0.1 whole --a b it's");
});

it('waits on macOS until the application has quit', async () => {
  const root = install();
  const directory = path.join(root, '../mac');
  const folder = path.join(root, '../source');
  cpSync(path.join(shared, 'next/1.0.1'), directory, { recursive: true });
  const mac = { version: '1.0.1', releaseLine: 'test-line', platform: 'darwin', arch: 'arm64' };
  const signed = signVersion(directory, mac, signer);
  const { packages } = await publishRelease(folder, directory, signed, signer);
  const file = path.join(
    folder,
    releaseDirectory('test-line', 'darwin', 'arm64'),
    packages[0]!.file,
  );
  const run = async (change: Partial<UpdaterConfiguration>): Promise<string> => {
    const reports: UpdaterReport[] = [];
    const configuration = configure(root, {
      direct_install_url: `file://${file}`,
      direct_install_size: packages[0]!.size,
      direct_install_sha512: packages[0]!.sha512,
      ...change,
    });
    await new Updater(configuration, {
      publicKey,
      platform: 'darwin',
      arch: 'arm64',
      log: silentLogger,
      report: (report) => reports.push(report),
    }).run();
    return `${reports.at(-1)?.type}, ${await launch(root)}`;
  };
  const mode = UpdaterMode.DirectInstallFinalizeStagedOnly;
  expect(await run({ mode })).toBe('failed, 1.0.0 whole');
  expect(await run({})).toBe('installed, 1.0.0 whole');
  expect(await run({ mode })).toBe('installed, 1.0.1 whole');
});
