import { expect, it, onTestFinished } from 'vitest';
import { TurnControl } from '#renderer/platform/spaces/conversation/turn-control.ts';
import {
  openTestMessages,
  testAnswer,
  testSpace,
} from '#renderer/platform/spaces/conversation/test-space.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import { createAssistantActions } from './assistant-actions.ts';

function open({ stopMessage = () => Promise.resolve({ status: 'SUCCEEDED' }) } = {}) {
  const space = openTestMessages();
  onTestFinished(space.messages.open());
  const events: string[] = [];
  const stops: string[] = [];
  const client = {
    stopMessage({ commandId }: { commandId: string }) {
      stops.push(commandId);
      return stopMessage();
    },
  };
  const turn = new TurnControl({ client, messages: space.messages, space: testSpace } as never);
  const actions = createAssistantActions({
    messages: space.messages,
    turn,
    upload: () => Promise.resolve([]),
    track: (_event, fields) => events.push(Object.values(fields).join(' ')),
    isCurrent: () => true,
    canExecute: () => true,
  });
  return { ...space, actions, events, stops };
}

const message = {
  commandId: 'one',
  text: 'Hello',
  files: [],
  paths: [],
  replyTo: null,
  isForAssistant: true,
};
const outgoing: OutgoingSpaceMessage = {
  ...message,
  conversationId: 'talk',
  status: 'sending',
  createdAt: 0,
};

it('sends a message when the assistant is free, and records what becomes of it', async () => {
  const { actions, show, interrupt, outbox, deliver, events, sent } = open();
  show([]);
  interrupt();
  await expect(actions.send(message)).rejects.toThrow('COMPOSER_NOT_READY');
  const answer = testAnswer('…', { messageStatus: 'streaming' });
  show([answer], { state: 'running', messageId: answer.messageId });
  await expect(actions.send(message)).rejects.toThrow('COMPOSER_NOT_READY');
  show([]);
  outbox.emit([{ ...outgoing, commandId: 'earlier', status: 'unknown' }]);
  await expect(actions.send(message)).rejects.toThrow('COMPOSER_NOT_READY');
  outbox.emit([]);
  expect(events).toEqual([]);

  const sending = actions.send(message);
  await expect.poll(() => sent.length).toBe(1);
  outbox.emit([outgoing]);
  expect(await sending).toBe('queued');
  deliver({ status: 'SUCCEEDED', messageId: 'one' });
  await expect.poll(() => events).toEqual(['send conversation false', 'send succeeded']);
});

it('keeps a message that is sent right after the start until the conversation has loaded', async () => {
  const { actions, show, outbox, sent } = open();
  const sending = actions.send(message);
  show([]);
  await expect.poll(() => sent.length).toBe(1);
  outbox.emit([outgoing]);
  expect(await sending).toBe('queued');
});

it('repeats a stop that has failed under its id', async () => {
  const outcomes = ['FAILED', 'SUCCEEDED'];
  const { actions, show, events, stops } = open({
    stopMessage: () => Promise.resolve({ status: outcomes.shift()! }),
  });
  show([]);
  await actions.stop();
  expect(stops).toEqual([]);
  const answer = testAnswer('…', { messageStatus: 'streaming' });
  show([answer], { state: 'running', messageId: answer.messageId });
  await expect(actions.stop()).rejects.toThrow('STOP_FAILED');
  await actions.stop();
  expect(stops[1]).toBe(stops[0]);
  expect(events).toEqual([
    'stop conversation',
    'stop failed',
    'stop conversation',
    'stop accepted',
  ]);
});
