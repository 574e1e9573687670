import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { closedPort } from '#test/http-servers.ts';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { exitCode } from '../device.ts';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const patiently = { timeout: 90_000 };
const turn = ['agent.input', 'agent.llm', 'agent.turn', 'agent.turn.end', 'agent.turn.start'];
const storedSpan = /[0-9a-f]{32}-[0-9a-f]{16}\.json$/;

it('delivers a traced turn once, although the collector was away and the application was killed', async () => {
  const port = await closedPort();
  const directory = path.join(device.home, '.zevudazevud');
  mkdirSync(directory, { recursive: true });
  const endpoint = `http://127.0.0.1:${port}/v1/traces`;
  writeFileSync(path.join(directory, '.env'), `OTEL_EXPORTER_OTLP_TRACES_ENDPOINT=${endpoint}\n`);
  await person.startTask('Hello');
  await person.sees(/I am the practice model/);
  // The spans are stored in the background, a moment after the answer.
  const countStored = () => listFiles(device.home).filter((file) => storedSpan.test(file)).length;
  await expect.poll(countStored, patiently).toBe(turn.length);
  await person.startTask('run touch notes.txt');
  await person.button('Approve').waitFor(patiently);
  device.application.kill('SIGKILL');
  await exitCode(device.application);

  const collector = await startOtlpCollector(port);
  await device.startApplication();
  const countTurns = () => collector.spans.filter(({ name }) => name === 'agent.turn').length;
  await expect.poll(countTurns, patiently).toBe(1);
  const { traceId } = collector.spans.find(({ name }) => name === 'agent.turn')!;
  const listNames = () =>
    collector.spans
      .filter((span) => span.traceId === traceId)
      .map(({ name }) => name)
      .toSorted();
  await expect.poll(listNames, patiently).toEqual(turn);
  expect(collector.refusals).toEqual([]);
}, 240_000);
