import { cpSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Person } from './person.ts';

// Somebody brings their backup to a new computer, on which their home folder has another name.

async function start({ device }: Person): Promise<void> {
  await device.startServices();
  await device.startApplication();
}

it('goes on with a task, and opens its file, where the home folder has another name', async () => {
  const [earlier, person] = [new Person(), new Person()];
  onTestFinished(() => person.device.dispose());
  await start(earlier);
  await earlier.device.signIn();
  await earlier.device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  const write = { name: 'Write', input: { file_path: 'letter.md', content: 'Dear plum' } };
  await earlier.device.control('answers', [{ toolCalls: [write] }, { text: 'It is written.' }]);
  await earlier.startTask('Write a letter');
  await earlier.sees('It is written.');
  expect(await earlier.device.quit()).toBe(0);

  // These are the folders that docs/your-data.md names.
  for (const folder of ['.config/ZevudAzevUD', '.zevudazevud']) {
    const [from, to] = [earlier, person].map(({ device }) => path.join(device.home, folder));
    cpSync(from!, to!, { recursive: true });
  }
  cpSync(earlier.device.servicesFolder, person.device.servicesFolder, { recursive: true });
  await earlier.device.dispose();

  await start(person);
  await person.page
    .getByRole('navigation', { name: 'Sidebar' })
    .getByText(/letter/i)
    .first()
    .click();
  await person.sees('It is written.');
  const read = { name: 'Read', input: { file_path: 'letter.md' } };
  await person.device.control('answers', [
    { toolCalls: [read] },
    { text: 'It begins with a plum.' },
  ]);
  await person.say('How does it begin?');
  await person.sees('It begins with a plum.');
  const list = person.page.getByRole('list', { name: 'Messages' });
  expect(await list.innerText()).not.toContain('This file was moved or deleted.');
  // The agent remembers what was said on the other computer.
  const requests = JSON.stringify(
    await person.device.control('requests', { path: '/v1/messages' }),
  );
  expect(requests).toContain('It is written.');
});
