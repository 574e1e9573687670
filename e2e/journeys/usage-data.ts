import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);
const moduleLog = path.join(device.temporary, 'modules');
Object.assign(device.variables, { NUVIKWORK_MODULE_LOG: moduleLog });

it('sends usage data only to the collector that the user names, and only while they want it', async () => {
  await person.page.setViewportSize(wide);
  const collector = await startOtlpCollector();
  const names = (): string[] => collector.logs.map(({ name }) => name);
  const poll = <Value>(read: () => Value) => expect.poll(read, { timeout: 60_000 });

  await person.openSettings('Privacy');
  const address = person.page.getByRole('textbox', { name: 'Collector' });
  await address.fill('http://collector.example');
  await person.button('Save').click();
  await person.sees('Enter an https address without a path.');
  const isLoaded = (): boolean =>
    readFileSync(moduleLog, 'utf8').includes('observability/usage/report-pipe');
  expect(isLoaded()).toBe(false);
  await address.fill(collector.url);
  await person.button('Save').click();
  await person.sees('Nothing has been sent yet.');
  await poll(isLoaded).toBe(true);
  await expectScreen('usage-data');

  await device.control('answers', [{ text: 'Here is the list.' }]);
  await person.startTask('Make a list of our secret customers');
  await person.sees('Here is the list.');
  await poll(names).toContain('chat_task_terminal');
  await poll(() => collector.received.some(({ path }) => path === '/v1/metrics')).toBe(true);
  expect(collector.refusals).toEqual([]);
  expect(JSON.stringify(collector.received)).not.toContain('secret customers');

  const isSending = person.page.getByRole('switch', { name: 'Send usage data' });
  const ended = (): number => names().filter((name) => name === 'chat_task_terminal').length;
  await person.openSettings('Privacy');
  await person.sees('Received at');
  await isSending.click();
  await address.waitFor({ state: 'hidden' });
  await device.control('answers', [{ text: 'Not reported.' }, { text: 'Reported.' }]);
  await person.startTask('Make another list');
  await person.sees('Not reported.');
  await person.openSettings('Privacy');
  await isSending.click();
  await address.waitFor();
  await person.startTask('Make a third list');
  await person.sees('Reported.');
  await poll(ended).toBe(2);
}, 240_000);
