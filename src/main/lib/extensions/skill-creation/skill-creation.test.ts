import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import {
  parseSkillCreationRequestPart,
  prepareSkillCreationAdmission,
} from './creation-admission.ts';
import { SkillCreationService } from './skill-creation-service.ts';

const request = {
  type: 'skill-creation-request',
  version: 1,
  operation: 'create',
  skillId: 'host:create-skill',
  creationId: '7c9e6679-7425-40de-944b-e07fc1f90ae7',
  entrySource: 'skills_page',
} as const;
const prompt = 'Use @[skill:host:create-skill] for this';

test('a creation request is read only if it is the only one, and without foreign fields', () => {
  expect(parseSkillCreationRequestPart([{ type: 'text' }, null, { ...request, x: 1 }])).toEqual(
    request,
  );
  for (const parts of [
    undefined,
    [],
    [request, request],
    [{ ...request, version: 2 }],
    [{ ...request, creationId: '7' }],
    [{ ...request, entrySource: 'chat' }],
  ]) {
    expect(parseSkillCreationRequestPart(parts)).toBeNull();
  }
});

test('a turn is admitted if it mentions the enabled skill for it', async () => {
  const admit = async (input: object, isEnabled = async () => true) => {
    const turn = { prompt, userMessageParts: [], ...input };
    return (await prepareSkillCreationAdmission(turn, isEnabled)).skillCreationAdmission;
  };
  expect(await admit({ userMessageParts: [request] })).toBe('explicit');
  expect(await admit({})).toBe('official');
  expect(await admit({ controlAction: 'compact' })).toBeUndefined();
  expect(await admit({ userMessageParts: [{ ...request, entrySource: 'chat' }] })).toBeUndefined();
  expect(await admit({ userMessageParts: [request], prompt: 'Write a skill' })).toBeUndefined();
  expect(await admit({ prompt: '@[skill:create-skill]' })).toBeUndefined();
  expect(await admit({}, async () => false)).toBeUndefined();
  expect(await admit({}, () => Promise.reject(new Error('Unreadable')))).toBeUndefined();

  const hostSkill = { id: 'host:create-skill', runtimeName: 'create-skill', sourceName: '' };
  const restricted = { skillReferences: [hostSkill], mainSessionSkills: ['create-skill'] };
  expect(await admit({ ...restricted, prompt: '@[skill:create-skill]' })).toBe('official');
  expect(await admit({ ...restricted, mainSessionSkills: 'all' })).toBe('official');
  expect(await admit({ ...restricted, skillReferences: [] })).toBeUndefined();
});

test('a conversation creates a skill from the start of its turn to the end', async () => {
  const service = new SkillCreationService({
    isCreateSkillEnabled: async () => true,
    log: silentLogger,
  });
  const input = {
    chatId: 'c',
    subChatId: 's',
    userMessageId: 'm',
    cwd: '',
    mode: 'agent' as const,
  };
  const plain = { ...input, prompt: 'Hello' };
  expect(service.accept(plain)).toBe(plain);
  const asked = service.accept({ ...input, prompt, userMessageParts: [request] });
  expect(asked.userMessageMetadata).toEqual({
    skillCreation: { creationId: request.creationId, entrySource: 'skills_page' },
  });

  expect(await service.activate(plain)).toBeUndefined();
  const first = await service.activate(asked);
  expect(first).toBe(request.creationId);
  expect(service.getActiveId('c', 's')).toBe(first);
  expect(service.getActiveId('c', 'other')).toBeUndefined();

  const second = await service.activate({ ...input, prompt });
  service.finishTurn(input, first!, 'completed');
  expect(service.getActiveId('c', 's')).toBe(second);
  service.finishTurn(input, second!, 'failed');
  expect(service.getActiveId('c', 's')).toBeUndefined();
});
