import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const vadavorId = 'com.nuvikwork.meeting-times';
const sources = 'resources/workbenches/meeting-times';
const timeout = { timeout: 60_000, interval: 1 };
const lastPage = 999;

/** Returns the files of the workbench in another version, with many more, so that they take a while to copy. */
function createUpdate(version: string): Record<string, string> {
  const names = readdirSync(sources, { recursive: true, encoding: 'utf8' }).filter(
    (name) => path.extname(name) !== '',
  );
  const files = names.map((name) => [name, readFileSync(path.join(sources, name), 'utf8')]);
  const pages = Array.from({ length: lastPage + 1 }, (_, at) => [`pages/${at}.md`, version]);
  const all = Object.fromEntries([...files, ...pages]) as Record<string, string>;
  return { ...all, 'manifest.json': all['manifest.json']!.replace('1.0.0', version) };
}

function findFolder(name: string): string {
  const identities = path.join(device.home, '.zevudazevud/identities');
  const folders = readdirSync(identities).map((identity) => path.join(identities, identity, name));
  return folders.find((folder) => existsSync(folder)) ?? '';
}

it('has one whole version of a workbench after it was killed during an update', async () => {
  const install = (version: string) =>
    device.rpc.workbenches.installVadavorFromUrl.mutate({ taskId: version, vadavorId, version });
  await install('1.0.0');
  // The new version is copied first. The old one goes only when the new one has started.
  const moments = { '1.1.0': 'next', '1.2.0': 'previous' };
  for (const [version, folder] of Object.entries(moments)) {
    device.writeServiceFiles('workbenches/meeting-times', createUpdate(version));
    const installing = install(version).catch(() => {});
    const staged = path.join('.rovodize-staging', vadavorId, folder);
    // On a busy computer the moment can pass unseen.
    await Promise.race([vi.waitUntil(() => findFolder(staged), timeout), installing]);
    device.application.kill('SIGKILL');
    await device.startApplication();
    const [found] = await device.rpc.workbenches.getAll.query({});
    const installed = findFolder(path.join('rovodize', vadavorId));
    // Only the new version has these pages.
    const hasPages = existsSync(path.join(installed, `pages/${lastPage}.md`));
    expect(found?.manifest.version).toBe(hasPages ? version : '1.0.0');
    expect(findFolder(staged)).toBe('');
  }
}, 180_000);
