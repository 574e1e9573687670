import { beforeEach, describe, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { findMessageById } from '../messages/message-lookups.ts';
import { appendMessage } from '../messages/message-writes.ts';
import {
  findMissingSteerRuntimeCapability,
  getTurnInputSteeringBlockReason,
  type SteeringFacts,
} from './steering-admission.ts';
import {
  markSteerAccepted,
  markSteerHandedOff,
  markSteerHandled,
  rejectSteer,
  steerQueuedInput,
} from './steering.ts';
import {
  acknowledgeStoppedFirstTurn,
  getStoppedFirstTurn,
  getStoppedFirstTurnStatus,
  isStoppedFirstTurnRestorationBlocked,
  retainCancelledFirstTurn,
} from './stopped-first-turn.ts';
import { TurnInputRepository } from './turn-input-repository.ts';
import { replaceEditablePrompt, type TurnInputParams } from './turn-input.ts';

let queue: TurnInputRepository;
let subChatId: string;
let params: Omit<TurnInputParams, 'userMessageId'>;

beforeEach(() => {
  openTestDatabase();
  queue = new TurnInputRepository();
  const conversation = createTestConversation();
  ({ subChatId } = conversation);
  params = { ...conversation, prompt: '', cwd: '/work', mode: 'agent' };
});

function submit(...ids: string[]): void {
  for (const id of ids) {
    queue.submit({
      params: { ...params, userMessageId: id, prompt: `say ${id}` },
      requestDigest: `digest ${id}`,
      source: 'desktop',
    });
  }
}

const waiting = () => queue.getSnapshot(subChatId).items.map(({ id, state }) => `${id} ${state}`);
const claim = () => queue.claimNext(subChatId)?.id;

it('takes each input once and hands them out in order', () => {
  runWithTestIdentity(() => {
    submit('a', 'b', 'a');
    expect(() =>
      queue.submit({
        params: { ...params, userMessageId: 'a' },
        requestDigest: 'other',
        source: 'desktop',
      }),
    ).toThrow('IDEMPOTENCY_CONFLICT');
    expect(waiting()).toEqual(['a queued', 'b queued']);
    const before = queue.getSnapshot(subChatId).queueVersion;
    expect(claim()).toBe('a');
    expect(queue.markConsumed('a')).toBe(true);
    expect(queue.markConsumed('a')).toBe(false);
    expect(queue.getSnapshot(subChatId).queueVersion).toBeGreaterThan(before);

    submit('a');
    expect(waiting()).toEqual(['b queued']);
    expect(queue.getSubmission('a')).toMatchObject({
      state: 'consumed',
      requestDigest: 'digest a',
    });
    expect(queue.getParams('a')?.prompt).toBe('');
    expect([claim(), queue.releaseStarting('b'), claim()]).toEqual(['b', true, 'b']);
  });
});

it('belongs to one identity', () => {
  runWithTestIdentity(() => submit('a'));
  const attempts = [
    () => submit('b'),
    () => waiting(),
    () => claim(),
    () => queue.getParams('a'),
    () => queue.claimSpecific(subChatId, 'a'),
    () => queue.markConsumed('a'),
    () => queue.beginEdit(subChatId, 'a'),
    () => queue.clear(subChatId),
  ];
  for (const attempt of attempts) {
    expect(() => runWithTestIdentity(attempt, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
  }
});

describe('a pause', () => {
  it('holds what waited when the user stopped, until it really goes on', () => {
    runWithTestIdentity(() => {
      expect(queue.pauseForUserStop(subChatId)).toBe(false);
      submit('a', 'b');
      expect(queue.pauseForUserStop(subChatId)).toBe(true);
      expect(queue.getSnapshot(subChatId)).toMatchObject({
        paused: true,
        pauseReason: 'user_stop',
      });
      expect(claim()).toBeUndefined();

      // A restart forgets nothing of it.
      queue = new TurnInputRepository();
      submit('new');
      expect(claim()).toBe('new');
      queue.markConsumed('new');

      queue.requestResume(subChatId);
      expect(queue.claimHeadForResume(subChatId)?.id).toBe('a');
      expect(claim()).toBeUndefined();
      queue.markConsumed('a');
      expect(queue.getSnapshot(subChatId).paused).toBe(false);
      expect(claim()).toBe('b');
    });
  });

  it('follows a failed start and ends when nothing is held any more', () => {
    runWithTestIdentity(() => {
      submit('a', 'b');
      claim();
      queue.markStartFailed('a', 'No model');
      expect(waiting()).toEqual(['a start_failed', 'b queued']);
      expect(claim()).toBeUndefined();
      expect(queue.removeSessionInput(subChatId, 'a')).toBe(true);
      expect(queue.getSnapshot(subChatId).pauseReason).toBe('start_failed');
      expect([queue.clear(subChatId), queue.clear(subChatId)]).toEqual([1, 0]);
      expect(queue.getSnapshot(subChatId).paused).toBe(false);
    });
  });
});

it('waits for an edit, and for that of one page only', () => {
  runWithTestIdentity(() => {
    submit('a', 'b');
    expect(queue.beginEdit(subChatId, 'a', 'page')).toBe(true);
    expect(queue.beginEdit(subChatId, 'a', 'page')).toBe(true);
    expect(queue.beginEdit(subChatId, 'a', 'other page')).toBe(false);
    expect(queue.beginEdit(subChatId, 'b', 'page')).toBe(false);
    expect(queue.removeSessionInput(subChatId, 'a')).toBe(false);
    expect(claim()).toBeUndefined();
    expect(queue.update({ subChatId, id: 'a', prompt: 'changed' })).toMatchObject({
      prompt: 'changed',
      version: 2,
    });
    expect(claim()).toBe('a');
    expect(queue.beginEdit(subChatId, 'a')).toBe(false);
  });
});

it('changes the order only as the user saw it', () => {
  runWithTestIdentity(() => {
    submit('a', 'b', 'c', 'd');
    claim();
    const seen = queue.getSnapshot(subChatId).queueVersion;
    expect(queue.reorder(subChatId, ['d', 'c'], seen)).toBe(false);
    expect(queue.reorder(subChatId, ['d', 'b', 'c'], seen)).toBe(true);
    expect(queue.reorder(subChatId, ['b', 'c', 'd'], seen)).toBe(false);
    expect(waiting()).toEqual(['a starting', 'd queued', 'b queued', 'c queued']);
  });
});

it('keeps attachments and everything else when the text is edited', () => {
  const text = (value: string) => ({ type: 'text' as const, text: value });
  const image = { type: 'data-image' as const, data: { url: 'https://example.com/a.png' } };
  const link = { type: 'link' as const, text: 'x', href: 'https://example.com' };
  expect(replaceEditablePrompt([text('old'), image], 'new')).toEqual([text('new'), image]);
  expect(replaceEditablePrompt([text('a'), link, image, text('b')], 'new')).toEqual([
    text('new'),
    image,
  ]);
  expect(replaceEditablePrompt([image], 'new')).toEqual([image, text('new')]);
});

describe('steering', () => {
  const steer = (id: string, origin = 'default') =>
    steerQueuedInput(id, { targetTurnId: 'turn', origin });

  it('tells the message how far it got', () => {
    runWithTestIdentity(() => {
      submit('a');
      steer('a');
      const { sequence } = appendMessage({
        chatId: params.chatId,
        subChatId,
        message: {
          id: 'a',
          role: 'user',
          parts: [],
          metadata: { delivery: { targetTurnId: 'turn' } },
        },
      });
      markSteerAccepted('a', sequence);
      const delivery = () => findMessageById(subChatId, 'a')?.metadata.delivery;
      markSteerHandedOff('a');
      expect(delivery()).toMatchObject({ status: 'dispatched', revision: 4 });
      markSteerHandled('a');
      expect(delivery()).toMatchObject({ status: 'handled', presentationRevision: 2 });
      expect(queue.getSubmission('a')?.state).toBe('consumed');
    });
  });

  it('returns to the queue, or to the user, when the turn refuses', () => {
    runWithTestIdentity(() => {
      submit('a', 'b', 'c');
      for (const id of ['a', 'c']) steer(id);
      steer('b', 'send-now');
      rejectSteer('a', 'turn_ended', '');
      rejectSteer('b', 'turn_ended', '');
      expect(waiting()).toEqual(['a steer_failed', 'b queued', 'c steering']);
      rejectSteer('c', 'attachment_unsupported_format', '');
      expect(claim()).toBeUndefined();
    });
  });
});

it('says why a message may not join the running turn', () => {
  const free: SteeringFacts = {
    featureEnabled: true,
    source: 'desktop',
    deliveryPolicy: 'session-default',
    intent: 'steer',
    blockedByPause: false,
    runtimeReady: true,
    currentSource: 'desktop',
    remoteControlAttached: false,
    hasChannelBinding: false,
    hasPendingInteraction: false,
    hiddenControlCommand: false,
  };
  const reason = (facts: Partial<SteeringFacts>) =>
    getTurnInputSteeringBlockReason({ ...free, ...facts });
  expect(reason({})).toBeUndefined();
  expect(reason({ source: 'im', runtimeReady: false })).toBe('source_queue_only');
  expect(reason({ intent: 'default', hasPendingInteraction: true })).toBe('default_queue_mode');
  expect(reason({ currentSource: 'cron' })).toBe('cross_channel_turn');

  const offer = { pluginFolderNames: ['office'], skillNames: ['pdf'], mcpServerNames: [] };
  const missing = (text: string) => findMissingSteerRuntimeCapability(text, offer);
  expect(missing('Use @[skill:pdf] of @[plugin:office:market]')).toBeUndefined();
  expect(missing('@[skill:pdf] @[mcp-server:mail]')).toEqual({ kind: 'mcp-server', name: 'mail' });
});

it('starts nothing again that a crash interrupted', () => {
  runWithTestIdentity(() => {
    submit('a', 'b', 'c', 'd', 'e');
    claim();
    for (const id of ['b', 'd', 'e']) {
      steerQueuedInput(id, { targetTurnId: 'turn', origin: id === 'b' ? 'default' : 'now' });
    }
    appendMessage({
      chatId: params.chatId,
      subChatId,
      message: { id: 'e', role: 'user', parts: [] },
    });
    expect(queue.recoverInterruptedTurnInputs(subChatId)).toBe(true);
    expect(waiting()).toEqual(['a start_failed', 'b steer_failed', 'c queued', 'd queued']);
    expect(queue.getSubmission('a')?.errorCode).toBe('startup_interrupted');
    expect(queue.getSubmission('e')).toMatchObject({
      state: 'steer_unhandled',
      errorCode: 'runtime_lost',
    });
    expect(claim()).toBeUndefined();
    expect(queue.recoverInterruptedTurnInputs(subChatId)).toBe(false);
  });
});

it('gives the first message of a task back when it was stopped before it was shown', () => {
  runWithTestIdentity(() => {
    const { chatId } = params;
    const task = { chatId, subChatId };
    submit('a');
    expect(retainCancelledFirstTurn('a', task)).toBe(false);
    claim();
    expect(retainCancelledFirstTurn('a', task)).toBe(true);
    expect(waiting()).toEqual([]);
    const { prompt, version } = getStoppedFirstTurn(task)!;
    expect([prompt, isStoppedFirstTurnRestorationBlocked(task)]).toEqual(['say a', false]);

    const status = () => getStoppedFirstTurnStatus(task, 'a', version);
    expect(status()).toBe('pending');
    expect(acknowledgeStoppedFirstTurn(task, 'a', version + 1)).toBe(false);
    expect(acknowledgeStoppedFirstTurn(task, 'a', version)).toBe(true);
    expect(acknowledgeStoppedFirstTurn(task, 'a', version)).toBe(true);
    expect([status(), getStoppedFirstTurn(task)]).toEqual(['discarded', null]);

    params = { ...params, outputDirectory: '/results' };
    submit('b');
    claim();
    retainCancelledFirstTurn('b', task);
    expect(isStoppedFirstTurnRestorationBlocked(task)).toBe(true);
  });
});
