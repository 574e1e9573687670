import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('agent-operates', async () => {
  await import('./journeys/agent-operates.ts');
});
describe('connector-gateway', async () => {
  await import('./journeys/connector-gateway.ts');
});
describe('desktop-control', async () => {
  await import('./journeys/desktop-control.ts');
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
describe('organisation-market', async () => {
  await import('./journeys/organisation-market.ts');
});
describe('requested-logs', async () => {
  await import('./journeys/requested-logs.ts');
});
describe('results', async () => {
  await import('./journeys/results.ts');
});
describe('sub-agents', async () => {
  await import('./journeys/sub-agents.ts');
});
describe('usage-data', async () => {
  await import('./journeys/usage-data.ts');
});
// The engine that it chooses is that of the whole device.
describe('engine-choice', async () => {
  await import('./journeys/engine-choice.ts');
});
