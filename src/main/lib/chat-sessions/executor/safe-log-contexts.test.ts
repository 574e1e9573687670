import { expect, it } from 'vitest';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import {
  buildSafeModelExecutionRouteLogContext,
  buildSafeTurnFirstOutputLogContext,
} from './safe-log-contexts.ts';

it('names no complete id in the log of a route', () => {
  const ids = {
    chatId: 'chat-0123456789',
    subChatId: 'sub-0123456789',
    turnId: 'turn-0123456789',
    sessionId: 'session-0123456789',
  };
  const route = { harness: 'dovri-cli', catalogScopeId: 'scope-0123456789' };
  const context = buildSafeModelExecutionRouteLogContext({
    ...ids,
    route: route as ModelExecutionRouteV2,
    hadPersistedExecutionRoute: false,
  });
  expect(context).toMatchObject({ sessionIdSuffix: '23456789', catalogScopeIdSuffix: '23456789' });
  expect(context.turnCorrelationKey).toMatch(/^sha256-v1:[\da-f]{64}$/);
  for (const id of [...Object.values(ids), route.catalogScopeId]) {
    expect(JSON.stringify(context)).not.toContain(id);
  }
});

it('splits the wait for the first word as far as its steps are known', () => {
  const facts = { turnId: 'turn', turnStartedAt: 1000, outputAt: 1900 };
  const known = { submittedAt: 1200, firstEventAt: 1500 };
  expect(buildSafeTurnFirstOutputLogContext({ ...facts, trace: known })).toMatchObject({
    ttftMs: 900,
    preSubmitMs: 200,
    postSubmitMs: 700,
    submitToFirstRuntimeEventMs: 300,
    firstRuntimeEventToOutputMs: 400,
  });
  const early = buildSafeTurnFirstOutputLogContext({ ...facts, outputAt: 900, trace: {} });
  expect(early).toMatchObject({ ttftMs: 0, attempt: 'initial', harness: 'unknown' });
  expect(early).not.toHaveProperty('preSubmitMs');
});
