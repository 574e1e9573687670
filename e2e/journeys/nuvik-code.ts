import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

it('runs a conversation on Nuvik Code, which comes with the application', async () => {
  const { device, page } = person;
  await device.rpc.engines.choose.mutate({ modelKey: 'standard', engine: 'vudivadaz' });
  await device.control('answers', [
    { match: 'mcp__nk-builtin__Bash', text: 'Greetings from the engine.' },
  ]);
  await person.startTask('Say hello');
  await page.getByText('Greetings from the engine.').first().waitFor({ timeout: 60_000 });

  const processes = String(execFileSync('ps', ['axeww'], { maxBuffer: 2 ** 26 })).split('\n');
  const engines = processes.filter(
    (line) => line.includes('nuvik-code.mjs') && line.includes(device.home),
  );
  expect(engines).toHaveLength(1);
  expect(engines[0]).not.toContain('NUVIKWORK_TOKEN');
}, 120_000);
