import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('cloud-memory', async () => {
  await import('./journeys/cloud-memory.ts');
});
describe('feedback-delivery', async () => {
  await import('./journeys/feedback-delivery.ts');
});
describe('turn-traces', async () => {
  await import('./journeys/turn-traces.ts');
});
describe('workbench-updates', async () => {
  await import('./journeys/workbench-updates.ts');
});
// The damage concerns every user of the device.
describe('damaged-data', async () => {
  await import('./journeys/damaged-data.ts');
});
