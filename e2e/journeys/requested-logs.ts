import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { unzipSync } from 'fflate';
import { expect, it } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

it('uploads its logs once for each request of the service, if the user agrees', async () => {
  const received = path.join(device.servicesFolder, 'feedback');
  const listArchives = (): string[] =>
    (existsSync(received) ? readdirSync(received) : [])
      .filter((id) =>
        readFileSync(path.join(received, id, 'feedback.json'), 'utf8').includes('receivedAt'),
      )
      .map((id) => path.join(received, id, 'diagnose.zip'));

  // The service asks the computers that it knows.
  await eventually(() => existsSync(path.join(device.servicesFolder, 'devices.json'))).toBe(true);
  await device.control('request-logs', { identity: 'local' });
  await person.button('Always send').click();
  await eventually(() => listArchives().length).toBe(1);
  const names = Object.keys(unzipSync(readFileSync(listArchives()[0]!)));
  expect(names).toContain('metadata.json');
  expect(names).toContainEqual(expect.stringMatching(/^devizovev\/runs\/.*\/main\.log$/));

  // Each start looks for requests that are not answered yet. The user has agreed to all.
  await device.quit();
  await device.startApplication();
  await device.control('request-logs', { identity: 'local' });
  await eventually(() => listArchives().length).toBe(2);
});
