import { expect } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import { CustomModelService } from '../custom-models/custom-model-service.ts';
import type { TestEngines } from './engines.ts';

export const ownApiKey = 'plum-0123456789-secret';

/** Starts a scripted server and saves its model through the service. The server's log starts empty. */
export async function addOwnModel(
  { asUser, customModelDeps }: TestEngines,
  format: ModelApiFormat,
  script: Parameters<typeof startModelServer>[0] = [],
  options: Parameters<typeof startModelServer>[1] = {},
) {
  const server = await startModelServer([{ text: 'OK' }, ...script], {
    apiKey: ownApiKey,
    ...options,
  });
  const saved = await asUser(() =>
    new CustomModelService(customModelDeps).save({
      address: server.baseUrl,
      apiKey: ownApiKey,
      format,
      model: 'served',
      contextWindow: 128_000,
      isVl: false,
      isReasoning: false,
    }),
  );
  expect(saved).toHaveProperty('key');
  server.received.length = 0;
  return { server, modelKey: (saved as { key: string }).key };
}
