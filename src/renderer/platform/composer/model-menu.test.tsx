import { act, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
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
