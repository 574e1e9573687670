// Measures how soon a message from a chat platform reaches the model, and whether many conversations keep their order.
import { setTimeout } from 'node:timers/promises';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { median, report } from './figures.ts';
import { withPerson } from './person.ts';

const messageCount = 20;
const conversationCount = 100;
const now = (): number => performance.timeOrigin + performance.now();

interface ModelRequest {
  piecesSentAt: number[];
  body: unknown;
}

const slack = await SlackStandIn.start();
try {
  await withPerson(async ({ device }) => {
    /** Returns when the model began to answer the text. */
    async function waitForModel(text: string): Promise<number> {
      for (;;) {
        await setTimeout(50);
        const requests = await device.control('requests', { path: '/v1/messages' });
        const request = (requests as ModelRequest[]).find(
          ({ body, piecesSentAt }) =>
            piecesSentAt.length > 0 && JSON.stringify(body).includes(text),
        );
        if (request) return request.piecesSentAt[0]!;
      }
    }

    /** Returns the median time from a message to the model. `send` returns when the message was on its way. */
    async function measure(topic: string, send: (text: string) => Promise<number>) {
      const delays: number[] = [];
      for (let index = 0; index <= messageCount; index++) {
        const text = `${topic}, message ${index}.`;
        const sentAt = await send(text);
        delays.push((await waitForModel(text)) - sentAt);
        // The turn is still ending.
        await setTimeout(300);
      }
      // The first message opens the conversation.
      return median(delays.slice(1));
    }

    await device.quit();
    device.variables = { NUVIKWORK_SLACK_ORIGIN: slack.origin };
    await device.startApplication();
    const { chats, agent, channels } = device.rpc;
    const tokens = { botToken: slack.botToken, appToken: slack.appToken };
    await channels.saveSlackConfig.mutate({ enabled: true, accessPolicy: 'open', ...tokens });
    while (slack.connections === 0) await setTimeout(20);

    const [task] = await chats.listRecent.query({ limit: 1 });
    const chatId = task!.id;
    const { subChats } = (await chats.get.query({ id: chatId }))!;
    const conversation = { chatId, subChatId: subChats[0]!.id, cwd: '', mode: 'agent' } as const;
    const value = await measure('Window', async (prompt) => {
      const sentAt = now();
      await agent.submitMessage.mutate({ ...conversation, prompt });
      return sentAt;
    });
    report({
      name: 'a message on Slack reaches the model, median',
      value: await measure('Slack', async (text) => {
        await slack.say('ann', text);
        // The stand-in delivers the message last.
        return now();
      }),
      unit: 'ms',
      baseline: { name: 'one from the window', value },
      aim: 50,
    });

    const place = { channel: 'general', mention: true };
    const startedAt = now();
    const threads = await Promise.all(
      Array.from({ length: conversationCount }, (_value, index) =>
        slack.say('bob', `Who are you, on topic ${index}?`, place),
      ),
    );
    await Promise.all(threads.map((thread) => slack.say('bob', 'And now?', { ...place, thread })));
    const listAnswers = (thread: string): string[] =>
      slack.shown().flatMap((message) => {
        const isAnswer = message.thread === thread && message.text.includes('practice model');
        return isAnswer ? [message.text] : [];
      });
    while (threads.some((thread) => listAnswers(thread).length < 2)) await setTimeout(100);
    // The practice model introduces itself only in its first answer.
    if (threads.some((thread) => !listAnswers(thread)[0]!.startsWith('Hello'))) {
      throw new Error('A conversation was answered in the wrong order');
    }
    report({
      name: `${conversationCount} conversations at once: two answers in each, in order`,
      value: (now() - startedAt) / 1000,
      unit: 's',
    });
  });
} finally {
  await slack.close();
}
