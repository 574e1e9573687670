import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('channels', async () => {
  await import('./journeys/channels.ts');
});
describe('configuration', async () => {
  await import('./journeys/configuration.ts');
});
describe('sign-in', async () => {
  await import('./journeys/sign-in.ts');
});
// The limit of the user's tokens, which it uses up, would stop those after it.
describe('app-modes', async () => {
  await import('./journeys/app-modes.ts');
});
