import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('reference-kits', async () => {
  await import('./journeys/reference-kits.ts');
});
describe('agent-reach', async () => {
  await import('./journeys/agent-reach.ts');
});
describe('own-model', async () => {
  await import('./journeys/own-model.ts');
});
describe('connector-tools', async () => {
  await import('./journeys/connector-tools.ts');
});
// The proxy that it sets is that of the whole device.
describe('network', async () => {
  await import('./journeys/network.ts');
});
