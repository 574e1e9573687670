import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

/** The calls for the brand memory are not answered as a stream. */
const whole = (text: string): Answer => ({
  status: 200,
  body: JSON.stringify({ content: [{ type: 'text', text }], stop_reason: 'end_turn' }),
});

/** Connects a model that knows how to keep a brand memory. Returns the requests of tasks as they come. */
async function connectModel(answers: Answer[]): Promise<readonly string[]> {
  const requests: string[] = [];
  const answer = ({ body }: { body: Record<string, unknown> }): Answer => {
    const system = JSON.stringify(body.system);
    if (system.includes('You keep notes on the reference kits')) {
      return whole('{"records": [{"name": "lamp-style", "text": "Lamps in warm light"}]}');
    }
    if (system.includes('You keep the brand memory')) return whole('## Style\n\nWarm light only');
    if (!body.tools) return whole('Lamps');
    requests.push(JSON.stringify(body));
    return answers.shift() ?? { text: 'Hello.' };
  };
  const server = await startModelServer(Array.from({ length: 40 }, () => answer));
  mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
  writeFileSync(
    path.join(device.home, '.zevudazevud', '.env'),
    `NUVIKWORK_MODEL_URL=${server.baseUrl}\nNUVIKWORK_MODEL_NAME=served\n`,
  );
  await device.rpc.settings.refreshModels.mutate();
  await person.page.reload();
  return requests;
}

it('learns the brand from a reference kit and from the user, and tells the agent', async () => {
  await person.composer.waitFor();
  const entry = person.page.getByRole('button', { name: 'Brand memory', exact: true });
  expect(await entry.count()).toBe(0);
  await person.chooseEdition('E-commerce');
  await person.openView('Brand memory');
  await person.sees('Nothing is known yet');
  await expectScreen('brand-memory-empty');

  const kit = { name_display: 'Lamp style', description: 'Warm light', markdown: 'Warm light.' };
  const input = { action: 'create', ...kit, assets: [] };
  const requests = await connectModel([
    { calls: [{ name: 'mcp__nk-builtin__reference_kit_manage', input }] },
    { text: 'The kit is ready.' },
  ]);
  await person.startTask('Make a kit of my lamp style');
  await person.button('Approve').click();
  await person.sees('The kit is ready.');
  await person.openView('Brand memory');
  await person.button('Update from reference kits').click();
  await person.sees('Warm light only');
  await expectScreen('brand-memory');

  await person.button('Edit').click();
  const field = person.page.getByRole('textbox', { name: 'Text of the brand memory' });
  await field.fill('## Style\n\nWarm light, never blue');
  await expectScreen('brand-memory-edit');
  await person.button('Save').click();
  await person.sees('Warm light, never blue');
  await person.page.getByRole('tab', { name: 'Brand details' }).click();
  await person.page.getByLabel('Brand name in English').fill('Lumina');
  await expectScreen('brand-details');
  await person.button('Save').click();
  await person.page.getByText('Saved', { exact: true }).waitFor();

  await person.startTask('Write a slogan');
  await person.sees('Hello.');
  expect(requests.at(-1)).toContain('Warm light, never blue');
  expect(requests.at(-1)).toContain('- Brand: Lumina');
});
