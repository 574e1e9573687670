import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('agent-operates', async () => {
  await import('./journeys/agent-operates.ts');
});
describe('connector-gateway', async () => {
  await import('./journeys/connector-gateway.ts');
});
describe('extension-market', async () => {
  await import('./journeys/extension-market.ts');
});
describe('file-actions', async () => {
  await import('./journeys/file-actions.ts');
});
describe('media', async () => {
  await import('./journeys/media.ts');
});
describe('message-box', async () => {
  await import('./journeys/message-box.ts');
});
describe('results', async () => {
  await import('./journeys/results.ts');
});
describe('sub-agents', async () => {
  await import('./journeys/sub-agents.ts');
});
