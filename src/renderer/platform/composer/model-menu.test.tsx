import { act, screen, waitFor } from '@testing-library/react';
import { Cpu } from 'lucide-react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import type { ModelCatalogRefreshed } from '#shared/desktop-api.ts';
import { ModelMenu } from './model-menu.tsx';

it('shows the models that there are now, whoever has asked for them', async () => {
  const refreshed = new Emitter<ModelCatalogRefreshed>();
  vi.stubGlobal('desktopApi', { onModelCatalogRefreshed: refreshed.on });
  onTestFinished(() => void vi.unstubAllGlobals());
  let displayName = 'Old model';
  const page = await renderScreen(<ModelMenu modelKey="standard" onChange={() => {}} />, {
    'settings.getModelPreference': () => ({ modelLevel: null, thinkingLevel: null }),
    'agent.listModels': () => ({ models: [{ key: 'standard', displayName }] }),
  });
  await screen.findByText('Old model');
  displayName = 'New model';
  act(() => refreshed.emit({ timestamp: 1, modelCount: 1 }));
  await screen.findByText('New model');
  page.unmount();
  expect(refreshed.hasListeners).toBe(false);
});

it('drops a model that was removed while the window was in the background', async () => {
  let models = [{ key: 'standard', displayName: 'My model' }];
  await renderScreen(<ModelMenu modelKey="standard" onChange={() => {}} />, {
    'agent.listModels': () => ({ models }),
    'settings.refreshModels': () => ({ models }),
  });
  await screen.findByText('My model');
  models = [{ key: 'standard', displayName: 'Practice model' }];
  window.dispatchEvent(new Event('focus'));
  await screen.findByText('Practice model');
  expect(screen.queryByText('My model')).toBeNull();
  expect(screen.queryByText('My model')).toBeNull();
});

it('names the default that another window has chosen', async () => {
  let modelLevel = 'standard';
  const models = ['standard', 'large'].map((key) => ({ key, displayName: `The ${key} one` }));
  await renderScreen(<ModelMenu modelKey={undefined} onChange={() => {}} />, {
    'settings.getModelPreference': () => ({ modelLevel, thinkingLevel: null }),
    'agent.listModels': () => ({ models }),
  });
  await screen.findByText('The standard one');
  modelLevel = 'large';
  window.dispatchEvent(new Event('focus'));
  await screen.findByText('The large one');
  expect(screen.queryByText('The standard one')).toBeNull();
});

it('asks for a model once the one of the conversation is removed', async () => {
  const choose = vi.fn<(modelKey: string) => void>();
  const { user } = await renderScreen(<ModelMenu modelKey="removed" onChange={choose} />, {
    'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
  });
  await user.click(await screen.findByText('Choose a model'));
  await user.click(await screen.findByText('Standard'));
  expect(choose).toHaveBeenCalledWith('standard');
});

it.each([
  [[], 1],
  [['models'], 0],
])('leads to the settings only if the organisation shows them: %j', async (settings, count) => {
  const page = { id: 'models', group: 'agent', title: 'settings.models', icon: Cpu } as const;
  const settingsPages = [{ ...page, component: () => null }];
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', settingsPages }));
  const { user } = await renderScreen(<ModelMenu modelKey="standard" onChange={() => {}} />, {
    'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'My model' }] }),
    'industryEditions.getWindowLayout': () => ({ hiddenEntries: { settings } }),
  });
  await user.click(await screen.findByText('My model'));
  await screen.findByRole('menu');
  await waitFor(() => expect(screen.queryAllByText('Model settings')).toHaveLength(count));
});
