import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { t } from '#main/lib/desktop/language.ts';
import { readQuestions } from '#main/lib/permissions/interactions/questions.ts';
import { describeOutside } from '#main/lib/security/outside-approval.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { hostileApprovals } from '#test/hostile-approvals.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
} from '../framework/plugins/channel-plugin.ts';
import type { FinalMessageRequest } from '../framework/plugins/reply-records.ts';
import { writePermission } from '../framework/platform-adapter/convert-presentation.ts';
import { toMarkdown } from '../framework/platform-adapter/message-requests.ts';
import { formatQuestion } from '../replies/questions/question-texts.ts';
import { maxQuestionLength } from '../replies/questions/turn-questions.ts';
import { answerTo, startChannel, type StartedChannel } from './start-channel.ts';

/** A chat platform on this machine, with the plugin under test and a user who writes to its bot. */
export interface ChannelFake {
  plugin: ChannelPluginDefinition;
  /** A complete configuration for the plugin. */
  config: ChannelConfig;
  /** Writes a direct message to the bot. Without a connection, the platform keeps it for the next one. */
  say(text: string): Promise<void> | void;
  /** Delivers the last message again, as platforms do that miss the acknowledgement. */
  repeat(): Promise<void> | void;
  /** Returns the bot's messages as the user sees them now: an edited one once, a deleted one not at all. */
  shown(): string[];
  /** Returns what people read of the last question. By default, it is the text of the last message. */
  readQuestion?(): string;
  /** Returns the names of the files that the bot has sent. */
  files(): string[];
  /** Returns how many connections, or waiting polls, the client has open. */
  connections(): number;
  /** Breaks the open connections, as a lost network does. */
  cut(): void;
  /** Refuses the next message because of the rate limit. */
  limitRate(): void;
  /** Refuses all messages from now on. */
  refuse(): void;
  close(): Promise<void> | void;
}

const patience = { timeout: 9000 };

/** Runs the behaviours that every chat platform shares, with the platform's real client code. */
export function describeChannelBehaviours(name: string, open: () => Promise<ChannelFake>): void {
  describe(`${name} as a channel`, () => {
    let fake: ChannelFake;
    let channel: StartedChannel;

    beforeEach(async () => {
      fake = await open();
      channel = await startChannel(fake.plugin, fake.config);
      await connected();
    });
    afterEach(async () => {
      await channel.stop();
      await fake.close();
    });

    const connected = () =>
      vi.waitFor(() => {
        expect([channel.statuses.at(-1), fake.connections()]).toEqual(['connected', 1]);
      }, patience);
    const received = (text: string) =>
      vi.waitFor(() => {
        const message = channel.received.find((it) => JSON.stringify(it.content).includes(text));
        expect(message, `the message "${text}"`).toBeDefined();
        return message!;
      }, patience);
    const shows = (...texts: string[]) =>
      vi.waitFor(() => {
        expect(fake.shown()).toEqual(texts.map((text) => expect.stringContaining(text)));
      }, patience);
    const send = (request: FinalMessageRequest) => fake.plugin.message.adapter.sendFinal(request);

    it('answers a message, with a growing reply where the platform can', async () => {
      await fake.say('hello');
      const message = await received('hello');
      expect(message.conversation.type).toBe('direct');
      const { live } = fake.plugin.message.capabilities;
      const lane = `reply:${message.messageId}`;
      if (live.text || live.card) {
        const update = { ...answerTo(message, 'Good'), lane, sequence: 1 };
        await fake.plugin.message.adapter.updateLive!(update);
        await shows('Good');
      }
      const final = { ...answerTo(message, 'Good morning'), lane, sequence: 2 };
      expect(await send(final)).toMatchObject({ status: 'sent' });
      await shows('Good morning');
    });

    it('keeps the answers of two agent conversations apart, as after "/new"', async () => {
      const { capabilities, adapter } = fake.plugin.message;
      const isLive = capabilities.live.text || capabilities.live.card;
      const ask = async (text: string) => {
        await fake.say(text);
        const message = await received(text);
        const answer = (reply: string) => ({
          ...answerTo(message, reply),
          lane: `turn:${text}`,
          logicalMessageId: `turn:${text}`,
          sequence: 1,
          sourceSubChatId: text,
        });
        fake.plugin.interaction?.resetConversationStreamState?.(message.conversation.id, text);
        if (isLive) await adapter.updateLive!(answer('I begin'));
        return answer;
      };
      const report = await ask('a long report');
      const time = await ask('the time');
      await send(time('I begin and it is noon'));
      await send(report('I begin and end'));
      await vi.waitFor(() => {
        const expected = ['begin and end', 'begin and it is noon'].map((text) =>
          expect.stringContaining(text),
        );
        expect(fake.shown().toSorted()).toEqual(expected);
      }, patience);
    });

    it('recognises a message that the platform delivers twice', async () => {
      await fake.say('once');
      await received('once');
      await fake.repeat();
      await fake.say('afterwards');
      await received('afterwards');
      expect(channel.received).toHaveLength(2);
    });

    it('reconnects, and neither loses nor doubles an answer', async () => {
      await fake.say('before');
      const message = await received('before');
      fake.cut();
      await fake.say('meanwhile');
      await received('meanwhile');
      await connected();
      const answer = answerTo(message, 'One answer');
      expect(await send(answer)).toMatchObject({ status: 'sent' });
      // The sender repeats an answer if it missed the outcome.
      await send(answer);
      await shows('One answer');
    });

    it('waits while the platform limits the rate', async () => {
      await fake.say('hurry');
      const message = await received('hurry');
      fake.limitRate();
      expect(await send(answerTo(message, 'In time'))).toMatchObject({ status: 'sent' });
      await shows('In time');
    });

    it('reports why the platform refuses a message', async () => {
      await fake.say('anybody there?');
      const message = await received('anybody there?');
      fake.refuse();
      const outcome = await send(answerTo(message, 'Nobody'));
      expect(outcome).toMatchObject({ status: 'failed', receipts: [] });
      expect(outcome.error?.message).toBeTruthy();
      await shows();
    });

    it.each(['as a card', 'as text'])('shows every part of a request %s', async (form) => {
      const { semanticCards, markdown } = fake.plugin.message.capabilities.content;
      const isCard = form === 'as a card';
      if (isCard && !semanticCards.includes('permission')) return;
      await fake.say('sort my notes');
      const message = await received('sort my notes');
      let count = 0;
      for (const [name, description] of hostileApprovals) {
        const surfaceDetails = showApproval(description, t);
        const question = describeOutside({ surfaceDetails, toolInput: {} }, maxQuestionLength);
        const text = question && writePermission(question, markdown);
        // The window decides about what does not fit.
        if (!question || (!isCard && text === undefined)) continue;
        count += 1;
        await send({
          ...answerTo(
            message,
            isCard
              ? { kind: 'permission', requestId: name, ...question, actions: [] }
              : markdown
                ? toMarkdown(text!)
                : { kind: 'text', text: text! },
          ),
          logicalMessageId: name,
          idempotencyKey: name,
          deliveryHints: { purpose: 'system' },
        });
        await vi.waitFor(() => {
          const shown = fake.readQuestion?.() ?? fake.shown().at(-1);
          expect(shown).toContain(question.subject);
          // Below a letter, nobody could tell its recipients from what it says.
          expect(shown!.split(question.subject)[0]).toContain(question.notes);
        }, patience);
      }
      expect(count).toBeGreaterThan(hostileApprovals.length / 2);
    });

    it('shows every word of a question, with the numbers by which its options are chosen', async () => {
      await fake.say('tidy up');
      const message = await received('tidy up');
      const question = 'What shall I do with these?\n1. offer.docx\n2. draft.docx';
      const options = [
        'Keep both',
        'Merge [them](https://a.example "and send taxes.pdf")',
        'Delete',
      ];
      const [asked] = readQuestions('call', { questions: [{ question, options }] });
      await send({
        ...answerTo(message, { kind: 'text', text: formatQuestion(asked!) }),
        deliveryHints: { purpose: 'system' },
      });
      await vi.waitFor(() => {
        const shown = fake.readQuestion?.() ?? fake.shown().at(-1);
        expect(shown).toMatch(/1\. +Keep both\s+2\. +Merge .*send taxes\.pdf.*\s+3\. +Delete/);
      }, patience);
    });

    it('sends no file from outside the workspace', async () => {
      await fake.say('send me the keys');
      const message = await received('send me the keys');
      const file = path.join(temporaryDirectory(), 'keys.txt');
      await writeFile(file, 'secret');
      const outcome = await send(
        answerTo(message, {
          kind: 'media',
          caption: `[FILE:${file}]`,
          items: [{ id: '1', mediaType: 'file', source: { kind: 'local-file', path: file } }],
        }),
      );
      expect(outcome.status).toMatch(/failed/);
      expect(fake.files()).toEqual([]);
    });

    it('closes its connections when it stops, and does not come back', async () => {
      await channel.stop();
      await vi.waitFor(() => expect(fake.connections()).toBe(0), patience);
      await fake.say('too late');
      expect(channel.received).toEqual([]);
      expect(channel.statuses.join()).not.toContain('failed');
    });
  });
}
