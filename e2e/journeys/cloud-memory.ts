import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const { awareness } = device.rpc;

const service = '/api/memory/v1/memories';
const facts = Array.from({ length: 60 }, (_, index) => `Room ${index + 1} has a window`);
const timeout = { timeout: 60_000 };

const countRequests = async (address: string): Promise<number> =>
  ((await device.control('requests', { path: address })) as unknown[]).length;

/** Returns what the service has stored for the signed-in user. */
function readStoredMemories(): string[] {
  const directory = path.join(device.servicesFolder, 'memories');
  // The service writes to temporary files beside them.
  const names = readdirSync(directory).filter((name) => name.endsWith('.json'));
  return names.flatMap((name) => {
    const stored = JSON.parse(readFileSync(path.join(directory, name), 'utf8')) as {
      records: { memory: string }[];
    };
    return stored.records.map(({ memory }) => memory);
  });
}

it('moves the memory to the cloud with consent, although the application is killed meanwhile', async () => {
  const { revision } = await awareness.readFile.query({ name: 'MEMORY.md' });
  const content = facts.join('\n§\n');
  await awareness.saveFile.mutate({ name: 'MEMORY.md', content, revision });
  const gate = { namespace: 'feature', key: 'memory.cloud', value: { enabled: true } };
  await device.control('configuration', gate);
  await person.sees('Keep your memory in the cloud?');
  expect(await awareness.getCloudMemoryStatus.query()).toMatchObject({ status: 'waiting' });
  // The move takes long enough for the kill to come in its middle.
  await device.control('faults', [{ path: service, wait: 100, times: 30 }]);
  await person.button('Move to the cloud').click();
  await vi.waitUntil(async () => (await countRequests(service)) > 10, timeout);
  device.application.kill('SIGKILL');
  expect(readStoredMemories().length).toBeLessThan(facts.length);

  await device.startApplication();
  await expect
    .poll(() => awareness.getCloudMemoryStatus.query(), timeout)
    .toMatchObject({ status: 'completed', isActive: true });
  expect(readStoredMemories().toSorted()).toEqual(facts.toSorted());
}, 180_000);

it('carries the memory in turns while the service does not answer', async () => {
  await device.control(
    'faults',
    ['/state', '/core', '/config', ''].map((name) => ({
      path: service + name,
      status: 503,
      times: 1000,
    })),
  );
  await device.control('answers', [{ text: 'All rooms have one.' }]);
  await person.startTask('Which rooms have a window?');
  await person.sees('All rooms have one.');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as object[];
  expect(JSON.stringify(requests.at(-1))).toContain(facts.at(-1));
});
