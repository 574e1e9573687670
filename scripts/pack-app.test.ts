import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createAppServerName } from '#main/lib/apps/constants.ts';
import { startTestHost } from '#main/lib/apps/host/test/installed-sample.ts';
import { AppPackageManager } from '#main/lib/apps/packages/store/package-manager.ts';
import { type PackageFiles, readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { packApp } from './pack-app.ts';

function writeFolder(files: PackageFiles): string {
  const folder = path.join(temporaryDirectory(), 'app');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
  return folder;
}

/** Returns the files that the guide shows, each after a line that begins with its name. */
function readGuideExample(): PackageFiles {
  const guide = readFileSync('docs/applications.md', 'utf8');
  const files = guide.matchAll(/^`([\w./-]+)`[^\n]*:\n\n```\w+\n([^]*?)```$/gm);
  return Object.fromEntries(Array.from(files, ([, name, content]) => [name!, content!]));
}

test('the same files always make the same package, without what is hidden', async () => {
  const files = await readSamplePackage();
  const folder = writeFolder({ ...files, '.env': 'KEY=1', 'node_modules/one/index.js': '' });
  const { file, manifest } = await packApp(folder);
  const archive = readFileSync(file);
  expect([path.basename(file), manifest.name]).toEqual([
    'com.nuvikwork.follow-ups-1.0.0.nkapp',
    'Follow-ups',
  ]);
  expect(archive.includes('KEY') || archive.includes('node_modules')).toBe(false);
  const again = await packApp(writeFolder(files));
  expect(readFileSync(again.file).equals(archive)).toBe(true);
});

const changeManifest = (change: object) => async (): Promise<PackageFiles> => {
  const manifest = JSON.parse(String((await readSamplePackage())['manifest.json'])) as object;
  return { 'manifest.json': JSON.stringify({ ...manifest, ...change }) };
};
const runtime = { minVersion: '1.0.0', main: { scope: 'installation' } };

test.each<[sentence: string, change: () => PackageFiles | Promise<PackageFiles>]>([
  ['manifest.json is not valid JSON.', () => ({ 'manifest.json': '{' })],
  ['manifest.json: “version” is missing.', changeManifest({ version: undefined })],
  ['manifest.json: “version” must be a version such as "1.0.0".', changeManifest({ version: '1' })],
  [
    'manifest.json: “runtime.memory” does not belong there or has a wrong value.',
    changeManifest({ runtime: { ...runtime, memory: 1 } }),
  ],
  [
    'The file logo.svg is missing. “icon” in manifest.json needs it.',
    changeManifest({ icon: 'logo.svg' }),
  ],
  [
    'manifest.json: Unsupported application permission: everything.',
    changeManifest({ permissions: ['everything'] }),
  ],
  [
    'tool-catalog.json: Tool Catalog tools must be an array of at most 256 entries.',
    () => ({ 'tool-catalog.json': '{}' }),
  ],
  [
    'manifest.json: “runtime.minVersion” is 9.0.0, but this program has 1.0.0.',
    changeManifest({ runtime: { ...runtime, minVersion: '9.0.0' } }),
  ],
  [
    'dist/main.mjs imports “zod”, which workers do not have. Bundle packages into the file, and use no modules of Node.',
    () => ({ 'dist/main.mjs': `import * as z from 'zod';` }),
  ],
  [
    'dist/main.mjs imports “./other.mjs”, which does not exist.',
    () => ({ 'dist/main.mjs': `export * from './other.mjs';` }),
  ],
  [
    'resources/skills/follow-ups/SKILL.md: SKILL.md requires YAML frontmatter.',
    () => ({ 'resources/skills/follow-ups/SKILL.md': '# Follow-ups' }),
  ],
])('the author reads: %s', async (sentence, change) => {
  const folder = writeFolder({ ...(await readSamplePackage()), ...(await change()) });
  await expect(packApp(folder)).rejects.toThrow(new Error(sentence));
});

test('a folder without a manifest, broken code and links are refused', async () => {
  const folder = writeFolder(await readSamplePackage());
  writeFileSync(path.join(folder, 'dist/main.mjs'), 'export const = 1');
  await expect(packApp(folder)).rejects.toThrow('dist/main.mjs is not valid JavaScript.');
  rmSync(path.join(folder, 'manifest.json'));
  await expect(packApp(folder)).rejects.toThrow('The folder has no manifest.json.');
  symlinkSync('/etc/hosts', path.join(folder, 'hosts'));
  await expect(packApp(folder)).rejects.toThrow('"hosts" is not an ordinary file');
});

test('the example of the guide fits the declarations of the SDK', async () => {
  const folder = writeFolder(readGuideExample());
  const compile = () => {
    const flags = '--noEmit --allowJs --checkJs --noImplicitAny false --target es2024 --types';
    const declarations = path.resolve('src/platform/app-runtime/nuvikwork.d.ts');
    const compiler = path.resolve('node_modules/typescript/bin/tsc');
    const files = [declarations, path.join(folder, 'dist/main.mjs')];
    const args = [compiler, '--ignoreConfig', ...flags.split(' '), '', ...files];
    return runProgram(process.execPath, args, { cwd: folder });
  };
  expect(await compile()).toMatchObject({ exitCode: 0, stdout: '' });
  writeFileSync(path.join(folder, 'dist/main.mjs'), 'nuvikwork.data.write("a", 1);');
  expect((await compile()).stdout).toContain(`Property 'write' does not exist`);
});

test.runIf((await findConfinementObstacle()) === undefined)(
  'the example of the guide can be packed, installed and used',
  async () => {
    const { file, manifest } = await packApp(writeFolder(readGuideExample()));
    const root = temporaryDirectory();
    const packages = new AppPackageManager({
      rootDir: path.join(root, 'store'),
      dataRoot: path.join(root, 'data'),
      logger: silentLogger,
    });
    const { record } = await packages.install(file);
    const events: unknown[] = [];
    const { host, callTool } = await startTestHost({
      takeViewEvent: (event) => events.push(event),
    });
    await host.discoverInstalled(record);
    const call = async (name: string, input = {}) =>
      (await callTool(createAppServerName(manifest.id), name, input)).structuredContent;
    const decision = { what: 'We take the blue logo', why: 'It prints better' };
    expect(await call('add_decision', decision)).toEqual({ count: 1 });
    expect(await call('list_decisions')).toEqual({ decisions: [decision] });
    await eventually(() => events).toMatchObject([{ event: 'changed', payload: [decision] }]);
    const { contract } = host.findComponent(manifest.id)!.description;
    expect(contract?.events.map(({ name }) => name)).toEqual(['changed']);
    const command = { name: 'load', input: {} };
    const load = host.invokeInstalled(
      manifest.id,
      { kind: 'main' },
      'runtime.command.invoke',
      command,
    );
    expect(await load).toEqual([decision]);
  },
);
