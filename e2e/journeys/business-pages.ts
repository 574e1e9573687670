import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const pictures = process.env.SCREENSHOTS;

const setLinkRules = (rules: { business: string; domains: string[] }[]) => {
  const value = { rules, revision: rules.length };
  return device.control('configuration', {
    namespace: 'feature',
    key: 'standard-web.link-rules',
    value,
  });
};
const panel = () => person.page.getByRole('region', { name: 'Panel' });
const storedPages = (): string =>
  readFileSync(path.join(device.servicesFolder, 'business-pages.json'), 'utf8');
const lastRequest = async (): Promise<string> => {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as unknown[];
  return JSON.stringify(requests.at(-1));
};

const setGate = (key: string, value: unknown) =>
  device.control('configuration', { namespace: 'feature', key, value });
const planUrl = 'https://docs.tamblo.test/i/nodes/plan';
const documents = [{ business: 'tamblo', domains: ['docs.tamblo.test'] }];
const documentTab = () => panel().getByRole('tab', { name: /^Notes of / });

async function openPlan(): Promise<void> {
  const text = `It is in [the plan](${planUrl}).`;
  await device.control('answers', [{ text }]);
  await person.startTask('Where is the plan?');
  await person.page.getByRole('link', { name: 'the plan' }).click();
  await documentTab().waitFor({ timeout: 60_000 });
}

/** Has the agent look for the open page, whose tools appear a moment after it. Returns the page's id. */
async function findPage(): Promise<string> {
  const toolCalls = [{ name: 'mcp__nk-builtin__list_page_tools', input: {} }];
  let page: string | undefined;
  for (let time = 1; page === undefined; time += 1) {
    await device.control('answers', [{ toolCalls }, { text: `Looked ${time} times` }]);
    await person.say('Look at the open page');
    await person.sees(`Looked ${time} times`);
    page = /\\"page\\+":\\+"([^"\\]+)/.exec(await lastRequest())?.[1];
  }
  return page;
}

/** Has the agent write into the open document, which only the signed-in user can. */
async function haveWritten(sentence: string): Promise<void> {
  const input = { page: await findPage(), tool: 'append_text', arguments: { text: sentence } };
  const toolCalls = [{ name: 'mcp__nk-builtin__call_page_tool', input }];
  await device.control('answers', [{ toolCalls }, { text: `Noted: ${sentence}` }]);
  await person.say(`Write down: ${sentence}`);
  await person.button('Approve').click();
  await person.sees(`Noted: ${sentence}`);
  expect(await lastRequest()).toContain('The paragraph has been added.');
  expect(storedPages()).toContain(sentence);
}

it('a link opens its business page signed in, the agent works there, and the page goes with its rule', async () => {
  await setLinkRules(documents);
  await openPlan();
  await haveWritten('The ship sails on Monday');
  if (pictures) await person.page.screenshot({ path: `${pictures}/business-page.png` });
  await setLinkRules([]);
  await expect.poll(() => documentTab().count()).toBe(0);
});

it('the in-app browser shows business pages too, and the agent works there', async () => {
  const { page } = person;
  await setLinkRules(documents);
  await setGate('standard-web.browser-container', true);
  await openPlan();
  await haveWritten('The crew comes at eight');

  // The same page, as the user opens it by its address.
  const text = 'Order them in [the shop](https://www.felto.test/supplies).';
  await device.control('answers', [{ text }]);
  await person.startTask('Where do I order pens?');
  await page.getByRole('link', { name: 'the shop' }).click();
  await panel().getByRole('textbox', { name: 'Web address' }).fill(planUrl);
  await page.keyboard.press('Enter');
  await documentTab().waitFor();
  await haveWritten('The cook comes at nine');
  expect(await documentTab().count()).toBe(1);
});
