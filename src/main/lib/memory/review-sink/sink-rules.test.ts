import { afterEach, beforeAll, expect, it } from 'vitest';
import type { AwarenessSettings } from '#shared/memory/awareness-records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { describeConversation } from './review-context.ts';
import {
  applyRemoteConfig,
  buildAwarenessSinkRuntimeEnv,
  getAwarenessSinkConfig,
} from './sink-config.ts';
import { resolveAwarenessSinkGate } from './sink-gate.ts';
import {
  dedupSuggestionsInBatch,
  normalizeSuggestions,
  type RejectedSuggestion,
} from './suggestion-rules.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));
afterEach(() => applyRemoteConfig(null));

const on: AwarenessSettings = {
  awarenessEnabled: true,
  nudgeEnabled: true,
  memoryEnabled: true,
  skillEvolutionEnabled: true,
  memoryMaintenanceMode: 'auto',
};

it.for<[Partial<AwarenessSettings>, object, boolean, boolean]>([
  [{}, {}, true, true],
  [{ nudgeEnabled: false }, {}, false, false],
  [{ memoryMaintenanceMode: 'manual' }, {}, false, true],
  [{ skillEvolutionEnabled: false }, {}, true, false],
  [{}, { sinkEnabled: false }, false, false],
  [{}, { memoryEnabled: false }, false, true],
])(
  'with %o and the configuration %o, reviews are %s and %s',
  ([settings, config, memory, skill]) => {
    applyRemoteConfig({ overrideEnabled: true, ...config });
    expect(resolveAwarenessSinkGate(true, { ...on, ...settings })).toMatchObject({
      memoryReviewEnabled: memory,
      skillReviewEnabled: skill,
    });
  },
);

it('passes a remote configuration on to new engines only while it is switched on', () => {
  const build = () => buildAwarenessSinkRuntimeEnv({ HOME: '/h' }, { subChatId: 'sub-chat' });
  applyRemoteConfig('{"scoring":{"turnScore":7}}');
  expect(build()).toEqual({ HOME: '/h' });
  applyRemoteConfig('{"overrideEnabled":true,"scoring":{"turnScore":7}}');
  applyRemoteConfig('{"scoring":');
  expect(getAwarenessSinkConfig().scoring).toMatchObject({ turnScore: 7, reviewThreshold: 5 });
  expect(build()).toMatchObject({
    HOME: '/h',
    NUVIKWORK_AWARENESS_TURN_SCORE: '7',
    NUVIKWORK_AWARENESS_SINK_ENABLED: '0',
    NUVIKWORK_AWARENESS_SKILL_REVIEW_INTERVAL_MS: '150000',
  });
});

it('accepts only complete suggestions, and the most confident of equal ones', () => {
  const rejected: RejectedSuggestion[] = [];
  const raw = { skillName: ' reports ', action: 'update', summary: 'S' };
  const valid = normalizeSuggestions(
    [
      { ...raw, confidence: '0.7', rationale: ' ' },
      { ...raw, confidence: 0.7, rationale: 'Later' },
      { ...raw, action: 'create', confidence: 0.1 },
      { ...raw, action: 'delete', confidence: 1 },
      raw,
      'nonsense',
    ],
    rejected,
  );
  expect(rejected.map(({ reason }) => reason)).toEqual([
    'invalid_action',
    'missing_or_invalid_fields',
    'missing_or_invalid_fields',
  ]);
  expect(dedupSuggestionsInBatch(valid, 'sub-chat', 'review')).toEqual([
    { skillName: 'reports', action: 'update', summary: 'S', confidence: 0.7, rationale: 'Later' },
    { skillName: 'reports', action: 'create', summary: 'S', confidence: 0.1 },
  ]);
});

it('shows the conversation also after a turn with very many tool calls', () => {
  const toolSummaries = Array.from({ length: 500 }, (_, index) => `${index} ${'x'.repeat(190)}`);
  const messages = [
    { role: 'user', text: 'I live in Chengdu' },
    { role: 'assistant', text: 'Done', toolSummaries },
  ] as const;
  const snapshot = { version: '', sourceTurnId: '', hash: '', messages };
  expect(describeConversation(snapshot)).toMatch(/Chengdu.*Done.*499 x/s);
});
