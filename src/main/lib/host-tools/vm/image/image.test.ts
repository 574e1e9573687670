import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createTestMachine } from '../test/test-machine.ts';

test('an update downloads only the layer that differs, and an offline start uses what is there', async () => {
  const { updater, layout, server, publish } = await createTestMachine();
  const read = (name: string) => readFileSync(layout.getWorkspacePath(name), 'utf8');
  await Promise.all([updater.ensureImage(), updater.ensureImage()]);
  expect(server.requests.splice(0)).toEqual(['/manifest.json', '/boot.zip', '/disk.zst']);
  await publish('2');
  await updater.ensureImage();
  expect(server.requests).toEqual(['/manifest.json', '/boot.zip']);
  expect(['vmlinuz', 'disk.img', 'VERSION'].map(read)).toEqual(['2', 'disk', '2']);
  expect(readFileSync(path.join(layout.getBootServicesDir(), 'install.sh'), 'utf8')).toBe('2');
  server.files.clear();
  await expect(updater.ensureImage()).resolves.toBeUndefined();
});

test('a tampered layer is refused and leaves no usable image', async () => {
  const { updater, server, workspace } = await createTestMachine();
  server.files.set('/disk.zst', Buffer.from('other'));
  await expect(updater.ensureImage()).rejects.toThrow('SHA256 mismatch');
  expect(workspace.has('disk.img') || workspace.has('.ready')).toBe(false);
});

test('a full disk stops the download, but an unmeasurable one does not', async () => {
  const full = await createTestMachine({ statfs: async () => ({ bavail: 1, bsize: 1 }) });
  await expect(full.updater.ensureImage()).rejects.toMatchObject({
    errorKey: 'insufficient_disk_space',
  });
  const unknown = await createTestMachine({ statfs: () => Promise.reject(new Error('no')) });
  await expect(unknown.updater.ensureImage()).resolves.toBeUndefined();
});

test('lost records and boot services come back, unless the manifest is invalid', async () => {
  const { updater, boot, layout, workspace } = await createTestMachine();
  await updater.ensureImage();
  const services = layout.getBootServicesDir();
  rmSync(layout.getWorkspacePath('VERSION'));
  rmSync(path.join(services, 'root'), { recursive: true });
  writeFileSync(path.join(services, 'uninstall.sh'), 'old');
  await boot.seedBootFromBundled();
  expect(readdirSync(services).sort()).toEqual(['install.sh', 'root']);
  expect(workspace.has('VERSION')).toBe(true);

  rmSync(layout.getWorkspacePath('.ready'));
  const manifest = { version: '1', boot_md5: '1', disk_md5: 5 };
  writeFileSync(layout.getWorkspacePath('local-manifest.json'), JSON.stringify(manifest));
  await boot.seedBootFromBundled();
  expect(existsSync(layout.getWorkspacePath('.ready'))).toBe(false);
});

test('an interrupted update of the boot layer leaves the disk alone', async () => {
  const { updater, layout, server, publish } = await createTestMachine();
  await updater.ensureImage();
  const disk = layout.getWorkspacePath(layout.diskImageName);
  writeFileSync(disk, 'installed packages');
  await publish('2');
  server.files.delete('/boot.zip');
  await expect(updater.ensureImage()).rejects.toThrow('could not be installed');
  await publish('2');
  await updater.ensureImage();
  expect(readFileSync(layout.getWorkspacePath('vmlinuz'), 'utf8')).toBe('2');
  expect(readFileSync(disk, 'utf8')).toBe('installed packages');
});
