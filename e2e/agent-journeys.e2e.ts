import { describe } from 'vitest';
import { shareApplication } from './meet-person.ts';

shareApplication();

describe('approvals', async () => {
  await import('./journeys/approvals.ts');
});
describe('brand-memory', async () => {
  await import('./journeys/brand-memory.ts');
});
describe('dashboards', async () => {
  await import('./journeys/dashboards.ts');
});
describe('first-steps', async () => {
  await import('./journeys/first-steps.ts');
});
describe('nuvik-code', async () => {
  await import('./journeys/nuvik-code.ts');
});
describe('owner-rights', async () => {
  await import('./journeys/owner-rights.ts');
});
describe('security', async () => {
  await import('./journeys/security.ts');
});
describe('self-control', async () => {
  await import('./journeys/self-control.ts');
});
describe('turn-aids', async () => {
  await import('./journeys/turn-aids.ts');
});
