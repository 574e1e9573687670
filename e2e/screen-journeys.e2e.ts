import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('screens-at-work', async () => {
  await import('./journeys/screens-at-work.ts');
});
describe('screens-channels', async () => {
  await import('./journeys/screens-channels.ts');
});
describe('account-connectors', async () => {
  await import('./journeys/account-connectors.ts');
});
