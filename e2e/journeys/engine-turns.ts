import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { useOpenCode } from '../opencode.ts';

// A user whose tasks run on OpenCode.

const person = meetPerson();
const { device } = person;

const callTool = (name: string, input: object) => ({
  toolCalls: [{ name: `nk-builtin_${name}`, input }],
});

it('asks before OpenCode writes a file, presents it through the gateway, and leaves no process', async (context) => {
  await useOpenCode(person, context);

  const file = path.join(device.home, 'offer.md');
  await device.control('answers', [
    callTool('Write', { file_path: file, content: 'Our offer' }),
    callTool('Bash', { command: 'echo $((6 * 7))00', description: 'Add up the prices' }),
    callTool('nuvikwork_file_present_files', { files: [{ path: file }] }),
    { text: 'The offer is ready.' },
  ]);
  await person.startTask('Write the offer');
  await person.button('Approve').waitFor({ timeout: 90_000 });
  expect(existsSync(file)).toBe(false);
  await person.button('Approve').click();
  await person.page.getByRole('alertdialog', { name: 'Run a command on your computer' }).waitFor();
  await person.button('Approve').click();
  await person.sees('The offer is ready.');
  const requests = JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
  expect(requests).toContain('4200');
  expect(requests).toContain(`Shown: ${file}`);

  await device.quit();
  expect(device.processes().filter(({ command }) => command.includes('opencode'))).toEqual([]);
}, 180_000);
