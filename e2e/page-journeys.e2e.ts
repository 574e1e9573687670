import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('app-access', async () => {
  await import('./journeys/app-access.ts');
});
describe('business-pages', async () => {
  await import('./journeys/business-pages.ts');
});
describe('embedded-apps', async () => {
  await import('./journeys/embedded-apps.ts');
});
describe('pages', async () => {
  await import('./journeys/pages.ts');
});
describe('partner-pages', async () => {
  await import('./journeys/partner-pages.ts');
});
describe('web-sign-on', async () => {
  await import('./journeys/web-sign-on.ts');
});
describe('workbenches', async () => {
  await import('./journeys/workbenches.ts');
});
