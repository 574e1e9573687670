import { mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { requireTestProgram } from '#test/programs.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const apiKey = 'plum-0123456789-secret';

/** Returns the environment and the command line of each process that OpenCode's variables mark as this device's. */
function readEngineProcesses(home: string): string[] {
  const read = (pid: string): string => {
    try {
      return ['environ', 'cmdline']
        .map((name) => readFileSync(`/proc/${pid}/${name}`, 'utf8'))
        .join();
    } catch {
      return '';
    }
  };
  return readdirSync('/proc')
    .map(read)
    .filter((text) => text.includes('OPENCODE_CONFIG') && text.includes(home));
}

it("offers OpenCode once it is installed, and runs the user's own model on it without giving it the key", async (context) => {
  const openCode = requireTestProgram('opencode-linux-x64/bin/opencode', context);
  const { device, page } = person;
  const answer = ({ body }: { body: Record<string, unknown> }) => ({
    text: body.tools ? 'Greetings from my own server.' : 'OK',
  });
  const server = await startModelServer(
    Array.from({ length: 10 }, () => answer),
    { apiKey },
  );
  await device.rpc.customModels.save.mutate({
    address: server.baseUrl,
    apiKey,
    format: 'openai',
    model: 'served',
    contextWindow: 128_000,
    isVl: false,
    isReasoning: false,
  });
  await page.reload();

  await person.openSettings('For developers');
  const row = page
    .getByRole('list', { name: 'Agent programs' })
    .getByRole('listitem')
    .filter({ hasText: 'OpenCode' });
  await row.getByText('npm install -g opencode-ai').waitFor();
  const directory = path.join(device.home, '.opencode', 'bin');
  mkdirSync(directory, { recursive: true });
  symlinkSync(openCode, path.join(directory, 'opencode'));
  await person.button('Check again').click();
  await row.getByText('Ready').waitFor();

  await person.button('Models').click();
  const choice = page.getByRole('combobox', { name: 'Agent program' });
  await choice.click();
  await page.getByRole('option', { name: 'OpenCode' }).click();
  await choice.getByText('OpenCode').waitFor();
  await expectAccessible(page, 'engine settings');
  if (process.env.SCREENSHOTS)
    await page.screenshot({ path: path.join(process.env.SCREENSHOTS, 'engines.png') });

  await page.keyboard.press('Escape');
  await person.startTask('Say hello');
  await page.getByText('Greetings from my own server.').first().waitFor({ timeout: 90_000 });
  expect(server.received.findLast(({ body }) => body.tools)?.headers['user-agent']).toMatch(
    /opencode/i,
  );
  const processes = readEngineProcesses(device.home);
  expect(processes).not.toEqual([]);
  expect(
    processes.filter((text) => text.includes(apiKey) || text.includes('NUVIKWORK_TOKEN')),
  ).toEqual([]);
}, 180_000);
