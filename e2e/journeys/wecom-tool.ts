import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startStandInWecom } from '#main/lib/cli-connectors/wecom/test/stand-in-wecom.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { requireTestProgram } from '#test/programs.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

it('signs in to WeCom with a QR code, lets the agent work there, and changes to a bot', async (context) => {
  const program = requireTestProgram('@wecom/cli-linux-x64/bin/wecom-cli', context);
  const { service, proxyUrl, certificate } = await startStandInWecom();
  // As after an earlier installation, which would have downloaded it.
  const file = path.join(device.home, '.zevudazevud/bin/ext/wecom-cli-core-linux-amd64');
  mkdirSync(path.dirname(file), { recursive: true });
  copyFileSync(program, file);
  const record = { version: '1.3.4', sha256: await sha256OfFile(file) };
  writeFileSync(`${file}.json`, JSON.stringify(record));
  await device.quit();
  device.variables = { SSL_CERT_FILE: certificate };
  await device.startApplication();
  const { page } = person;
  await person.chooseProxy(proxyUrl);

  await person.openView('Connectors');
  await person.button('Install WeCom').click();
  await person.button('Sign in WeCom').click();
  await page.getByRole('img', { name: 'QR code for signing in to WeCom' }).waitFor();
  if (process.env.SCREENSHOTS) {
    await page.screenshot({ path: `${process.env.SCREENSHOTS}/wecom-sign-in.png` });
  }
  await expectAccessible(page, 'WeCom sign-in');
  service.isScanned = true;
  await person.sees(/Ready · ann-bot/);

  const bash = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] });
  const skill = { toolCalls: [{ name: 'Skill', input: { skill: 'wecom-unified' } }] };
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  const ask = async (): Promise<string> => {
    await device.control('answers', [skill, bash('wecom-cli --help'), { text: 'Finished' }]);
    await person.startTask('What can you do in WeCom?');
    await person.sees('Finished');
    const requests = await device.control('requests', { path: '/v1/messages' });
    return JSON.stringify((requests as unknown[]).at(-1));
  };
  const answer = await ask();
  expect(answer).toContain('works as the user’s WeCom bot');
  expect(answer).toContain('Dates and meetings');

  await person.openView('Connectors');
  await person.button('More options for WeCom').click();
  service.isScanned = false;
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  await person.button('Sign in WeCom').click();
  await person.button('Use a bot ID instead').click();
  await page.getByLabel('Bot ID').fill('office-bot');
  await page.getByLabel('Secret').fill('hush');
  if (process.env.SCREENSHOTS) {
    await page.screenshot({ path: `${process.env.SCREENSHOTS}/wecom-bot.png` });
  }
  await person.button('Sign in').click();
  await person.sees(/Ready · office-bot/);
  expect(JSON.stringify(device.processes())).not.toContain('hush');
  const logs = path.join(device.userData, 'logs');
  const files = readdirSync(logs, { recursive: true, encoding: 'utf8' });
  const logged = files
    .filter((name) => name.endsWith('.log'))
    .map((name) => readFileSync(path.join(logs, name), 'utf8'));
  expect(logged.join('')).toContain('Signed in to a command-line tool');
  expect(logged.join('')).not.toContain('hush');
});
