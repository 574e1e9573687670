import { screen, waitFor, within } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  assistant,
  testMessage,
  testSpace,
} from '#renderer/platform/spaces/conversation/test-space.ts';
import type { ConversationMessage } from '#renderer/platform/spaces/watch/conversation-messages.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import type { OutgoingSpaceMessage, WatchNotice } from '#shared/spaces/watch.ts';
import { personalAssistantContribution } from './contribution.ts';
import PersonalAssistantPage from './personal-assistant-page.tsx';

const { id: space_id, conversation_id } = testSpace;
const ready: AssistantProfile = {
  status: 'READY',
  profile: { name: 'Robin', user_title: 'Ann' },
  assistant: { space_id, conversation_id, can_execute: true },
};
const contextId = 'context';
const connected = { contextId, phase: 'ready', isLive: true } as const;
const reply = (data: unknown, status = 200) => ({ ok: status < 300, status, data });

/** Stands in for the conversation in the main process. */
function createConversation(messages: ConversationMessage[] = []) {
  const notices = new Emitter<WatchNotice>();
  const outbox = new Emitter<OutgoingSpaceMessage[]>();
  const page = () => ({
    contextId,
    conversationId: conversation_id,
    revision: messages.length,
    messages: messages.map(({ answer, ...message }) => ({
      ...message,
      ...(answer && {
        answer: { parts: [...answer.parts], partIds: answer.parts.map(({ partId }) => partId) },
      }),
    })),
    hasMoreBefore: false,
    hasMoreAfter: false,
    assistant: { state: 'idle' as const, messageId: null, queuedMessageIds: [] },
  });
  const notice = { contextId, subscriptionId: 's', revision: 1, scopes: ['messages'] };
  const procedures: TestProcedures = {
    'collaboration.status': () => connected,
    'collaboration.onContextChanged': async function* () {
      yield connected;
      yield* eventStream(new Emitter<typeof connected>().on);
    },
    'collaboration.onInvalidated': () => eventStream(notices.on),
    'collaboration.onOutboxChanged': async function* () {
      yield [];
      yield* eventStream(outbox.on);
    },
    'collaboration.listMessages': page,
    'collaboration.restoreMessageWindow': page,
  };
  return {
    procedures,
    outbox,
    add(message: ConversationMessage): void {
      messages.push(message);
      notices.emit({ ...notice, fullRefresh: true });
    },
  };
}

async function open(procedures: TestProcedures) {
  localStorage.clear();
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  onTestFinished(() => void vi.restoreAllMocks());
  onTestFinished(contributionRegistry.register(personalAssistantContribution));
  return renderScreen(<PersonalAssistantPage />, {
    'settings.getFeatureFlags': () => ({ personalAssistantEnabled: true }) as object,
    'personalAssistant.track': () => {},
    'personalAssistant.recordProfileLoad': () => {},
    'personalAssistant.request': () => reply(ready),
    ...procedures,
  });
}

it('creates the assistant under a name, and greets the user', async () => {
  let profile: AssistantProfile = { status: 'NONE' };
  const initialize = vi.fn<(input: object) => void>();
  const { user } = await open({
    ...createConversation().procedures,
    'personalAssistant.request': (request) => {
      if (request.operation === 'initialize') {
        initialize(request.input);
        profile = ready;
      }
      return reply(profile);
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Get started' }));
  await screen.findByRole('heading', { name: 'Hello, I am Robin' });
  expect(initialize).toHaveBeenCalledWith({ name: 'Robin', userTitle: 'Ann' });
});

it('says where the assistant cannot work before it is created', async () => {
  const capabilities = {
    ready: true,
    scope: { runtimeId: 'r', generation: 1 },
    place: { kind: 'this-computer' },
    obstacle: 'no-sandbox',
    admission: { userId: 'ann', orgId: null, passed: true, contextKey: 'ann' },
  } as const;
  await open({
    'cloudTasks.contextChanges': async function* () {
      yield capabilities;
    },
    'personalAssistant.request': () => reply({ status: 'NONE' }),
  });
  await screen.findByText(/That needs Linux/);
  expect(screen.queryByRole('button', { name: 'Get started' })).toBeNull();
});

it('waits for an assistant that is being prepared', async () => {
  const request = vi.fn<(operation: string) => void>();
  await open({
    'personalAssistant.request': ({ operation }) => {
      request(operation);
      return reply({ status: 'INITIALIZING' });
    },
  });
  await screen.findByText(/^Your assistant is being prepared/);
  expect(screen.queryByRole('textbox')).toBeNull();
  expect(request).not.toHaveBeenCalledWith('initialize');
});

it('sends a message, and shows the answer with its file', async () => {
  const conversation = createConversation();
  const send = vi.fn<(input: object) => void>();
  const { user } = await open({
    ...conversation.procedures,
    'collaboration.sendMessage': ({ commandId, text, ...input }) => {
      send({ ...input, text });
      conversation.add(testMessage({ messageId: commandId, text }));
      return { commandId, status: 'SUCCEEDED', messageId: commandId };
    },
  });
  await screen.findByRole('heading', { name: 'Hello, I am Robin' });
  const box = screen.getByRole('textbox', { name: 'Message' });
  await user.type(box, 'Make a list{Enter}');
  const messages = await screen.findByRole('list', { name: 'Messages' });
  await within(messages).findByText('Make a list');
  expect(send).toHaveBeenCalledWith({
    contextId,
    spaceId: space_id,
    conversationId: conversation_id,
    text: 'Make a list',
    files: [],
    replyTo: null,
    isForAssistant: true,
  });

  const file = { entryId: 'f', collection: 'materials', name: 'list.txt', sizeBytes: 3 } as const;
  conversation.add(
    testMessage({
      sender: assistant,
      contentType: 'text/agent',
      messageStatus: 'final',
      outcome: 'completed',
      answer: { parts: [{ type: 'text', partId: 'p', text: 'Here it is.' }] },
      files: [file],
    }),
  );
  await screen.findByText('Here it is.');
  screen.getByRole('button', { name: 'Show list.txt' });
  await waitFor(() => expect(screen.queryByRole('heading', { name: /^Hello/ })).toBeNull());
});

it('asks again after the assistant has failed to answer', async () => {
  const failed = {
    sender: assistant,
    contentType: 'text/agent',
    messageStatus: 'final',
    outcome: 'failed',
    answer: { parts: [{ type: 'text', partId: 'p', text: 'I will' }] },
  } as const;
  const send = vi.fn<(text: string) => void>();
  const { user } = await open({
    ...createConversation([testMessage({ text: 'Make a list' }), testMessage(failed)]).procedures,
    'collaboration.sendMessage': ({ commandId, text }) => {
      send(text);
      return { commandId, status: 'SUCCEEDED', messageId: commandId };
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Try again' }));
  expect(send).toHaveBeenCalledWith('Make a list');
});

it('sends a message although the user leaves before the conversation has loaded', async () => {
  const { procedures } = createConversation();
  let finishLoading = (): void => {};
  const loaded = new Promise<void>((resolve) => (finishLoading = resolve));
  const send = vi.fn<(text: string) => void>();
  const { user, rerender } = await open({
    ...procedures,
    'collaboration.listMessages': async (...request) => {
      await loaded;
      return procedures['collaboration.listMessages']!(...request);
    },
    'collaboration.sendMessage': ({ commandId, text }) => {
      send(text);
      return { commandId, status: 'SUCCEEDED', messageId: commandId };
    },
  });
  await user.type(await screen.findByRole('textbox', { name: 'Message' }), 'Make a list{Enter}');
  rerender(null);
  finishLoading();
  await waitFor(() => expect(send).toHaveBeenCalledWith('Make a list'));
});

it('explains a profile that cannot be read, and reads it again', async () => {
  let isDown = true;
  const { user } = await open({
    ...createConversation().procedures,
    'personalAssistant.request': () => (isDown ? reply({ code: 'down' }, 503) : reply(ready)),
  });
  const alert = await screen.findByRole('alert');
  expect(alert.textContent).toContain('HTTP 503 · down');
  isDown = false;
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByRole('heading', { name: 'Hello, I am Robin' });
});
