import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

// Its shop belongs to the first user.
describe('shops', async () => {
  await import('./journeys/shops.ts');
});
describe('screens-at-work', async () => {
  await import('./journeys/screens-at-work.ts');
});
describe('screens-channels', async () => {
  await import('./journeys/screens-channels.ts');
});
describe('screens-spaces', async () => {
  await import('./journeys/screens-spaces.ts');
});
describe('account-connectors', async () => {
  await import('./journeys/account-connectors.ts');
});
