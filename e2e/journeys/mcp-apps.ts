import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { useOpenCode } from '../opencode.ts';

const person = meetPerson();
const { device } = person;
const server = path.resolve('src/main/lib/mcp/test/view-server.mjs');
const pictures = process.env.SCREENSHOTS;

it('shows the view of a connector in the conversation and lets it talk back', async () => {
  const { page } = person;
  const view = page.frameLocator('iframe[title="Fruit basket"]').frameLocator('iframe');
  const answerOf = () => view.getByRole('status').textContent();
  const useTheme = async (theme: 'light' | 'dark'): Promise<void> => {
    await page.emulateMedia({ colorScheme: theme });
    await view.getByText(`Shown in ${theme} en`).waitFor();
    if (pictures) await page.screenshot({ path: `${pictures}/mcp-app-${theme}.png` });
  };

  /** The test itself counts as a user in each frame that it looks into, so it waits for this first. */
  const untilRefusal = () =>
    page.waitForEvent('console', (entry) => entry.text().includes('Refused a message'));

  const config = { command: 'node', args: [server] };
  await device.rpc.mcp.createCustomMcpServer.mutate({ serverName: 'Fruit', config });

  const call = { name: 'mcp__nk-builtin__Fruit__show_basket', input: {} };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'Here is your basket' }]);
  await person.startTask('Show me the basket');
  const refusal = untilRefusal();
  await person.button('Approve').click();
  await person.sees('Here is your basket');
  // A view that nobody has touched cannot speak for the user.
  await refusal;
  expect(await person.composer.inputValue()).toBe('');
  await view.getByRole('heading', { name: 'A basket of plums' }).waitFor();
  await useTheme('light');
  await useTheme('dark');

  // The view cannot leave its frame, nor harm the conversation.
  await view.getByRole('button', { name: 'Reach the page' }).click();
  await expect.poll(answerOf).toContain('Refused: ');
  await view.getByRole('button', { name: 'Send far too much' }).click();
  await expect.poll(answerOf).toContain('resources exhausted');

  await view.getByRole('button', { name: 'Count the stock' }).click();
  await person.button('Approve').click();
  await expect.poll(answerOf).toContain('12 in stock');

  // It stays as the user has left it.
  await person.openView('Connectors');
  await view.getByRole('status').waitFor({ state: 'hidden' });
  await page.goBack();
  await view.getByText('12 in stock').waitFor();

  // If its script has failed, the user can begin anew.
  const refusalAfterReload = untilRefusal();
  await person.button('Reload').click();
  await refusalAfterReload;
  await view.getByRole('heading', { name: 'A basket of plums' }).waitFor();
  expect(await answerOf()).toBe('');

  await person.button('Fill the window').click();
  await view.getByText('Shown in dark en').waitFor();
  if (pictures) await page.screenshot({ path: `${pictures}/mcp-app-large.png` });
  await person.button('Back to the conversation').click();

  const nextRefusal = untilRefusal();
  await page.reload();
  await nextRefusal;
  await view.getByRole('heading', { name: 'A basket of plums' }).waitFor();

  // After a click it fills the message box, and the user sends.
  await device.control('answers', [{ text: 'Three plums are on their way' }]);
  await view.getByRole('button', { name: 'Order plums' }).click();
  await expect.poll(() => person.composer.inputValue()).toBe('Order three plums');
  await person.composer.press('Enter');
  await person.sees('Three plums are on their way');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as unknown[];
  const last = JSON.stringify(requests.at(-1));
  expect(last).toContain('Order three plums');
  expect(last).toMatch(/<connector-view connector=.*The basket holds 3 plums\./);
});

it('says so when a view cannot be loaded', async () => {
  const call = { name: 'mcp__nk-builtin__Fruit__show_broken', input: {} };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'This one is broken' }]);
  await person.startTask('Show me the broken one');
  await person.button('Approve').click();
  await person.sees('This view did not load.');
  await person.button('Try again').first().click();
  await person.sees('This view did not load.');
  expect(await person.page.locator('iframe[title="Broken basket"]').isVisible()).toBe(false);
});

it('shows the view whichever engine has called the tool', async (context) => {
  await useOpenCode(person, context);

  const call = { name: 'nk-builtin_Fruit__show_basket', input: {} };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'Here is another basket' }]);
  await person.startTask('Show me another basket');
  await person.button('Approve').click({ timeout: 90_000 });
  await person.sees('Here is another basket');
  const view = person.page.frameLocator('iframe[title="Fruit basket"]').frameLocator('iframe');
  await view.getByRole('heading', { name: 'A basket of plums' }).waitFor();
  expect(await view.getByText(/^Shown in/).textContent()).toMatch(/ en$/);
}, 180_000);
