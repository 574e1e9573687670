import { afterAll, expect, it } from 'vitest';
import { FeishuStandIn } from '#main/lib/im-channels/feishu/test/feishu-stand-in.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who works with the agent from Feishu. A stand-in on this machine takes the platform's place.

const feishu = await FeishuStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_FEISHU_ORIGIN: feishu.origin });
afterAll(() => feishu.close());

const lastCard = () => feishu.shown().at(-1);

it('connects a bot by a scanned code and answers on a card that grows', async () => {
  await person.openSettings('Chat apps');
  await person.button('Set up Feishu').click();
  await person.page.getByLabel('Everybody who finds the agent').click();
  feishu.registration = { client_id: feishu.appId, client_secret: feishu.appSecret };
  await expect.poll(() => feishu.connections).toBe(1);

  const text = ['Good morning, ', 'Ann. ', 'What can I do ', 'for you?'];
  await device.control('answers', [{ text, pause: 700 }]);
  const seen = new Set<string>();
  feishu.say('hello');
  await expect
    .poll(() => {
      const card = lastCard() ?? '';
      seen.add(card);
      return card;
    })
    .toMatch(/Good morning, Ann\. What can I do for you\?\nFinished/);
  expect(seen.size).toBeGreaterThan(2);
  expect(feishu.shown()).toEqual([expect.stringContaining('You are a guest here'), lastCard()]);
});

it('writes a file only if the person who asked for it allows it', async () => {
  const input = { file_path: 'list.txt', content: 'Ann and Bob\n' };
  await device.control('answers', [
    { toolCalls: [{ name: 'Write', input }] },
    { text: 'The list is there.' },
  ]);
  feishu.say('Make a list', { isGroup: true });
  await expect.poll(lastCard).toContain('Stop the task');
  feishu.press('ou_bob', 'Allow');
  await expect.poll(() => feishu.toasts).toHaveLength(1);
  expect(lastCard()).toContain('Ann and Bob');
  feishu.press('ou_ann', 'Allow');
  await expect.poll(lastCard).toContain('The list is there.');
  expect(feishu.shown().at(-2)).toContain('Allowed');
});
