import { expect, onTestFinished, test } from 'vitest';
import { modelSelectionChanges } from '#main/lib/data/chats/session-changes.ts';
import { createTestChat } from '../test/test-chat.ts';
import { copyRoute } from './fork-source.ts';
import { setSessionModelLevel } from './session-model-level.ts';

test('only an automatic fallback may replace a model that does not exist', async () => {
  const { asUser, routes } = await createTestChat();
  const selected: string[] = [];
  onTestFinished(modelSelectionChanges.on(({ model }) => selected.push(model)));
  const select = (subChatId: string, origin?: string) =>
    asUser(() =>
      setSessionModelLevel({ subChatId, origin }, { routes, getModelLevel: () => 'retired' }),
    );
  expect(await select('missing')).toMatchObject({ status: 'not-found', subChat: null });
  await expect(select('sub-chat')).rejects.toHaveProperty('code');
  const { modelLevel, subChat } = await select('sub-chat', 'auto_fallback');
  expect(modelLevel).not.toBe('retired');
  expect([subChat?.modelLevel, ...selected]).toEqual([modelLevel, modelLevel]);
});

test('a fork starts on the model that is selected but not yet in force', async () => {
  const { routes } = await createTestChat();
  const route = await routes.resolveNewRoute(undefined);
  const selected = { ...route, modeKey: 'next' };
  const ext = JSON.stringify({
    modelExecutionRouteV2: route,
    pendingModelExecutionRouteV2: selected,
  });
  const copy = JSON.parse(copyRoute({ modelLevel: 'next', ext }).ext!);
  expect(copy.modelExecutionRouteV2).toEqual(selected);
  expect(copy).not.toHaveProperty('pendingModelExecutionRouteV2');
});
