import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { updateAwarenessSettings } from '../awareness-settings.ts';
import { getNudgeLogs } from '../nudges/nudge-log.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { getTodayDate } from '../tools/daily-notes.ts';
import { handleMemoryWrite } from '../tools/memory-write.ts';
import { AwarenessSinkCoordinator } from './awareness-sink-coordinator.ts';
import { captureAwarenessContextSnapshot } from './review-snapshots.ts';
import { fileSuggestions } from './skill-review.ts';
import {
  checkSkillEvolutionOutcomes,
  dismissSkillSuggestion,
  getSkillSuggestion,
  getSkillSuggestions,
  getSkillSuggestionsBySubChat,
  MAX_PENDING_SUGGESTIONS_PER_SUBCHAT,
  updateSuggestionStatus,
} from './skill-suggestions.ts';

useMemoryHome();
beforeAll(() => AppProfile.bootstrap(profileDefinition));

let engines: TestEngines;
beforeEach(async () => {
  engines = await createTestEngines();
});

const review = { subChatId: 'sub-chat', reviewId: 'review' };

function suggest(skillName: string, more: object = {}): Promise<number> {
  const raw = { skillName, action: 'create', summary: 'Reports', confidence: 0.8, ...more };
  return engines.asUser(() => fileSuggestions([raw], review));
}

function skillFile(name: string): string {
  return path.join(engines.asUser(getPersonalSkillsDir), name, 'SKILL.md');
}

function writeSkill(name: string, text: string): void {
  mkdirSync(path.dirname(skillFile(name)), { recursive: true });
  writeFileSync(skillFile(name), text);
}

it('keeps the most confident suggestions and never repeats a dismissed one', async () => {
  for (const [index, name] of ['a', 'b', 'c', 'd', 'e'].entries()) {
    await suggest(name, { confidence: 0.65 + index / 100 });
  }
  const pending = engines.asUser(() => getSkillSuggestions({ status: ['pending'] }));
  expect(pending.total).toBe(MAX_PENDING_SUGGESTIONS_PER_SUBCHAT);
  expect(pending.suggestions.map(({ skillName }) => skillName).toSorted()).toEqual(['c', 'd', 'e']);
  const { id, skillName } = pending.suggestions[0]!;
  engines.asUser(() => dismissSkillSuggestion(id));
  expect(() => engines.asUser(() => dismissSkillSuggestion(id))).toThrow('already processed');
  expect(await suggest(skillName)).toBe(0);
  // Names become folders.
  expect(await suggest('../escape')).toBe(0);
});

it("follows a suggestion until the user's skill has been written", async () => {
  writeSkill('reports', 'One');
  expect(await suggest('reports')).toBe(0);
  expect(await suggest('reports', { action: 'update' })).toBe(1);
  await suggest('minutes');
  const { suggestions } = engines.asUser(() =>
    getSkillSuggestionsBySubChat({ subChatId: 'sub-chat', status: ['pending'] }),
  );
  const ids = suggestions.map(({ id }) => id);
  const update = suggestions.find(({ action }) => action === 'update')!;
  for (const id of ids) {
    engines.asUser(() =>
      updateSuggestionStatus({ id, status: 'evolving', evolutionChatId: 'chat' }),
    );
  }
  const check = () => engines.asUser(() => checkSkillEvolutionOutcomes(ids));
  expect(await check()).toEqual({ checked: 2, evolved: 0 });
  writeSkill('reports', 'Two');
  writeSkill('minutes', 'New');
  expect(await engines.asUser(() => getSkillSuggestion(update.id))).toMatchObject({
    hashValid: false,
    sourceChatId: 'chat',
  });
  expect(await check()).toEqual({ checked: 2, evolved: 2 });
  for (const name of ['reports', 'minutes']) rmSync(skillFile(name));
});

it('reviews a conversation once enough was said, and remembers what the model saves', async () => {
  const { utilityModels, account, asUser } = engines;
  const coordinator = new AwarenessSinkCoordinator({
    restMs: 0,
    models: {
      query: (query) => utilityModels.query(query),
      async resolveRouteLease(query) {
        const { route } = await utilityModels.resolveRouteLease(query);
        return { route: { ...route, modelId: 'real-model' } };
      },
    },
    listSkills: async () => [],
  });
  const say = (id: string, role: 'user' | 'assistant', text: string) =>
    asUser(() =>
      saveMessage({
        chatId: 'chat',
        subChatId: 'sub-chat',
        message: { id, role, parts: [{ type: 'text', text }], metadata: {} },
      }),
    );
  const turn = {
    chatId: 'chat',
    subChatId: 'sub-chat',
    source: 'desktop',
    sourceTurnId: 'a',
  } as const;
  say(
    'q',
    'user',
    `I am allergic to peanuts. My password is Hunter2-Blue! ${'Please plan my dinner. '.repeat(10)}`,
  );
  say('a', 'assistant', 'Here is a plan.');
  account.backend.models.arrange([
    {
      toolCalls: [
        {
          name: 'memory',
          input: { action: 'add', target: 'user', content: 'Allergic to peanuts' },
        },
      ],
    },
    { text: 'done' },
  ]);
  const finish = () => asUser(() => coordinator.noteTurnCompleted({ ...turn, inputIds: ['q'] }));
  const entries = () => asUser(() => MemoryStore.getInstance().getEntries('user'));
  const note = { action: 'add', target: 'daily', content: 'Chose an Italian dinner' };
  const writer = { writer: 'agent', subChatId: 'sub-chat', sourceChatId: 'chat' } as const;
  await asUser(() => handleMemoryWrite(note, writer));
  await finish();
  expect(entries()).toEqual([]);
  await finish();
  expect(entries()).toEqual(['I am allergic to peanuts.']);
  // A daily note replaces the earlier one, so the model has to know it.
  expect(JSON.stringify(account.backend.faultInjector.received)).toContain(
    'Chose an Italian dinner',
  );
  const read = (from = 0) => JSON.stringify(account.backend.faultInjector.received.slice(from));
  expect(read()).toContain(getTodayDate());
  expect(read()).not.toContain('Hunter2');
  say('next', 'user', 'Add a dessert. '.repeat(20));
  say('b', 'assistant', 'Done.');
  const earlier = account.backend.faultInjector.received.length;
  const next = { ...turn, sourceTurnId: 'b', inputIds: ['next'] };
  for (let round = 0; round < 2; round++) await asUser(() => coordinator.noteTurnCompleted(next));
  expect(read(earlier)).toContain('Add a dessert');
  expect(read(earlier)).not.toContain('plan my dinner');
  const types = asUser(() => getNudgeLogs()).logs.map(({ type }) => type);
  expect(types).toEqual(expect.arrayContaining(['memory_reviewed', 'memory_saved']));

  asUser(() => updateAwarenessSettings({ nudgeEnabled: false }));
  const requests = account.backend.faultInjector.received.length;
  await finish();
  await finish();
  expect(account.backend.faultInjector.received).toHaveLength(requests);
  expect(
    asUser(() =>
      captureAwarenessContextSnapshot({ subChatId: 'sub-chat', sourceTurnId: 'q', inputIds: [] }),
    ),
  ).toBeNull();
});

it('looks only at what the reviewed speaker and the window have said, not at what others have', () => {
  const { asUser } = engines;
  const ann = { source: 'channel', channelId: 'slack', senderId: 'ann' };
  const ben = { ...ann, senderId: 'ben' };
  const conversation = [
    ['window', {}],
    ['ann', ann],
    ['ben', ben],
  ] as const;
  for (const [id, metadata] of conversation) {
    const answer = { id: `${id}-answer`, role: 'assistant' as const, metadata: {} };
    for (const message of [{ id, role: 'user' as const, metadata }, answer]) {
      const parts = [{ type: 'text' as const, text: message.id }];
      const chat = { chatId: 'chat', subChatId: 'sub-chat' };
      asUser(() => saveMessage({ ...chat, message: { ...message, parts } }));
    }
  }
  const capture = (speaker: string) =>
    asUser(() =>
      captureAwarenessContextSnapshot({
        subChatId: 'sub-chat',
        sourceTurnId: 'ben-answer',
        inputIds: [speaker],
      }),
    )?.messages.map(({ text }) => text);
  expect(capture('ben')).toEqual(['window', 'window-answer', 'ben', 'ben-answer']);
  expect(capture('window')).toEqual(['window', 'window-answer']);
});
