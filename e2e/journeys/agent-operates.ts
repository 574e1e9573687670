import { expect, it } from 'vitest';
import { letAgentCall } from '../agent-calls.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const connectors = 'nuvikwork.settings.connector';

const call = (name: 'query' | 'action', input: object) => ({
  name: `mcp__nk-builtin__nk__${name}`,
  input,
});

/** Returns the results of the agent's calls as plain text. */
async function letAgent(answer: string, ...calls: object[]): Promise<string> {
  return (await letAgentCall(person, answer, ...calls)).replaceAll('\\', '');
}

it('the agent finds connectors, plugins, skills and tasks', async () => {
  const keys = [
    connectors,
    `${connectors}.market`,
    `${connectors}.custom`,
    `${connectors}.builtin.google`,
    `${connectors}.builtin.ms365`,
    `${connectors}.builtin.browser`,
    `${connectors}.builtin.computer_use`,
    'nuvikwork.plugins',
    'nuvikwork.skills',
    'nuvikwork.skill_market',
    'nuvikwork.tasks',
    'nuvikwork.cron',
  ];
  const read = await letAgent('Seen', ...keys.map((key) => call('query', { key })));
  for (const key of keys) expect(read).toContain(`{"ok":true,"key":"${key}"`);
  expect(read).toContain('"title":"Do it"');
});

it('the agent switches a connector off only if the user agrees', async () => {
  const key = `${connectors}.builtin.ms365`;
  const disable = call('action', { key, action: 'disable' });
  await person.device.control('answers', [{ toolCalls: [disable] }, { text: 'It stays on' }]);
  await person.startTask('Switch Microsoft 365 off');
  await person.sees('Switch off “Microsoft 365”?');
  await person.button('Deny').click();
  await person.sees('It stays on');
  expect(await letAgent('It is off', disable)).toContain('Microsoft 365 connector disabled');
});
