import type { Person } from './person.ts';
import { retry } from './retry.ts';

/** Lets the agent call connectors' tools in a new task, agrees to each call, and returns the results. */
export async function letAgentCall(
  person: Person,
  answer: string,
  ...toolCalls: object[]
): Promise<string> {
  const { device } = person;
  await device.control('answers', [{ toolCalls }, { text: answer }]);
  await person.startTask('Do it');
  const approve = person.button('Approve');
  const finish = async (): Promise<void> => {
    if (await approve.isVisible()) await approve.click({ timeout: 2000 });
    await person.page.getByText(answer).last().waitFor({ timeout: 500 });
  };
  await retry(finish);
  const requests = await device.control('requests', { path: '/v1/messages' });
  const { body } = (requests as { body: { messages: unknown[] } }[]).at(-1)!;
  return JSON.stringify(body.messages.at(-1));
}
