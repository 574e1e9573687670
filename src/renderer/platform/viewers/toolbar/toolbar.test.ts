import { expect, it } from 'vitest';
import { ViewerToolbarHost, type ToolbarRequest } from '../../workbench/toolbar-host.ts';
import {
  parseToolbarActionResult,
  parseViewerToolbarState,
} from '../../workbench/toolbar-messages.ts';

const zoom = { value: 1, levels: [1, 2], enabled: true };
const toolbar = { version: 1, owner: 'host', openEnabled: true, revealEnabled: false, zoom };
const app = { identifier: 'writer', name: 'Writer' };
const operationId = crypto.randomUUID().toUpperCase();
const ready = {
  operationId,
  state: 'ready',
  preparationId: operationId,
  expiresAt: 1,
  diskHash: `sha256:${'a'.repeat(64)}`,
};

const answer = (fields: object) => ({
  registrationId: 'viewer',
  result: { operationId: 'o', documentKey: 'a', outcome: 'succeeded', ...fields },
});
const targets = (fields: object) => answer({ openTargets: { apps: [app], ...fields } });
const preparation = (fields: object) =>
  answer({ externalOpenPreparation: { ...ready, ...fields } });

it.each([
  [parseViewerToolbarState, { ...toolbar, saveAsBudgetMs: 660_000 }, { saveAsBudgetMs: 660_001 }],
  [parseViewerToolbarState, toolbar, { extra: 1 }],
  [parseViewerToolbarState, toolbar, { zoom: { ...zoom, levels: [1, 1] } }],
  [parseToolbarActionResult, targets({}), targets({ defaultAppIdentifier: 'other' })],
  [parseToolbarActionResult, targets({}), targets({ apps: [app, app] })],
  [parseToolbarActionResult, preparation({}), preparation({ diskHash: undefined })],
  [
    parseToolbarActionResult,
    preparation({}),
    preparation({ diskHash: `sha256:${'A'.repeat(64)}` }),
  ],
])('rejects a whole message for one fault (%#)', (parse, valid, fault) => {
  expect(parse(valid)).toEqual(valid);
  expect(parse({ ...valid, ...fault })).toBeUndefined();
});

function connectViewer(answer: (request: ToolbarRequest) => object): ViewerToolbarHost {
  const host = new ViewerToolbarHost();
  host.connect('channel');
  host.registerActions({
    registrationId: 'viewer',
    send: async (request) => ({
      registrationId: 'viewer',
      result: {
        operationId: request.operationId,
        documentKey: 'a',
        outcome: 'succeeded',
        ...answer(request),
      },
    }),
  });
  host.setState({ toolbar });
  return host;
}

it('enables only what the viewer offers, and loads failed targets again when forced', async () => {
  const answers = [{ outcome: 'failed' }, { openTargets: { apps: [app] } }];
  const host = connectViewer(() => answers.shift()!);
  const canZoom = (value: number | 'fit') =>
    host.isToolbarActionEnabled({ action: 'set-zoom', value });
  expect([canZoom(2), canZoom(3), canZoom('fit')]).toEqual([true, false, false]);
  await host.loadToolbarTargets();
  await host.loadToolbarTargets();
  expect(host.snapshot().toolbarTargets).toEqual({ status: 'failed' });
  await host.loadToolbarTargets(true);
  expect(host.isToolbarActionEnabled({ action: 'open-target', value: 'writer' })).toBe(true);
  expect(host.isToolbarActionEnabled({ action: 'open-target', value: 'shell' })).toBe(false);
});

it('stays blocked until an uncertain preparation is settled', async () => {
  const answers = [{ outcome: 'unknown' }, {}, { externalOpenPreparation: ready }];
  const host = connectViewer(() => answers.shift()!);
  await host.perform({ action: 'prepare-external-open' });
  const query = {
    action: 'query-external-open-preparation',
    value: host.snapshot().preparationOperationId!,
  } as const;
  await host.perform(query);
  expect(host.snapshot()).toMatchObject({ unknown: true, preparation: { state: 'unknown' } });
  await host.perform(query);
  expect(host.snapshot()).toMatchObject({ unknown: false, preparation: { state: 'ready' } });
});
